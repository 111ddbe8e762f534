#include "config/filters/FilterBlock.h"

#include "Library/VUtils/text/NumberText.h"
#include "config/filters/ConnectionFilterListEntry.h"
#include "config/filters/FilterMessages.h"

template <class... Inserts>
static bool Refuse(IReportMessageParams& report, uint32_t id, const Inserts&... inserts) {
  report.Reset(id);
  (report.AddInsert(inserts.c_str()), ...);
  return false;
}

static bool IsValid(const VUnicodeString& kind, const VUnicodeString& address) {
  return ConnectionFilterListEntry::Create(FormatFilterEntry(kind, L"deny", address, L"0", L""))
      .has_value();
}

// Returns the kind of entry for the value of «host». If the value is an address, a network or a
// domain, that is its kind, as no peer has such a name. Returns an empty text if the value can't be
// a name either.
static VUnicodeString GetHostKind(const VUnicodeString& host) {
  for (const wchar_t* kind : {L"I", L"N", L"D"}) {
    if (IsValid(kind, host)) return kind;
  }
  // No host name ends in a number: this is a range of addresses, or a typing error.
  constexpr std::wstring_view digits = L"0123456789";
  std::wstring_view name = host;
  if (name.ends_with(L'.')) name.remove_suffix(1);
  const std::wstring_view last = name.substr(name.rfind(L'.') + 1);
  const bool isName = !HasStrayCharacters(name) && last.find_first_not_of(digits) != last.npos;
  return isName ? L"H" : L"";
}

bool ParseFilterBlock(VUnicodeString& out, BlockWords& words, const VUnicodeString& block,
                      bool hasPort, IReportMessageParams& report) {
  if (!words.Read(block)) return Refuse(report, msg::FilterParameterMissing, block);

  static constexpr struct {
    const wchar_t* word;
    const wchar_t* kind;
  } kKinds[] = {{L"host", L"H"}, {L"ip", L"I"}, {L"netmask", L"N"}, {L"domain", L"D"}};
  VUnicodeString kind, address;
  for (const auto& candidate : kKinds) {
    if (!words.Take(candidate.word, address)) continue;
    kind = candidate.kind;
    break;
  }
  if (address.IsEmpty()) return Refuse(report, msg::FilterAddressNotValid, block);
  if (kind == L"H") kind = GetHostKind(address);
  if (!IsValid(kind, address)) return Refuse(report, msg::FilterAddressNotValid, block);

  VUnicodeString access = L"deny";
  words.Take(L"access", access);
  access.MakeLower();
  if (access != L"allow" && access != L"deny") {
    return Refuse(report, msg::FilterAccessNotValid, access, block);
  }

  VUnicodeString port = L"0";
  uint16_t number;
  if (hasPort) words.Take(L"port", port);
  if (!VParseUInt16(port.c_str(), &number)) {
    return Refuse(report, msg::FilterPortNotValid, port, block);
  }
  VUnicodeString comment;
  words.Take(L"comment", comment);
  out = FormatFilterEntry(kind, access, address, port, comment);
  return true;
}

bool ParseWhiteListBlock(VUnicodeString& out, BlockWords& words, const VUnicodeString& block,
                         IReportMessageParams& report) {
  if (!words.Read(block)) return Refuse(report, msg::WhiteListParameterMissing, block);

  VUnicodeString kind = L"I";
  VUnicodeString address, comment;
  if (!words.Take(L"ip", address)) {
    kind = L"N";
    if (!words.Take(L"netmask", address)) {
      return Refuse(report, msg::WhiteListTypeMissing, block);
    }
  }
  words.Take(L"comment", comment);
  out = kind + L"," + address + L"," + comment;
  return true;
}
