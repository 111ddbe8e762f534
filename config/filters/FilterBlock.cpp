#include "config/filters/FilterBlock.h"

#include "Library/VUtils/text/NumberText.h"
#include "Library/VUtils/text/Tokenize.h"
#include "config/filters/ConnectionFilterListEntry.h"
#include "config/filters/FilterMessages.h"

bool ReadKeywords(const VUnicodeString& block, VStringMap& keywords) {
  VArray<VUnicodeString> parts;
  VSplitString(block.c_str(), parts, L',');
  for (VUnicodeString& part : parts) {
    part.Trim();
    const size_t blank = part.find_first_of(L" \t");
    if (blank == VUnicodeString::npos) return false;
    VUnicodeString keyword = part.Left(blank);
    keyword.MakeLower();
    VUnicodeString& value = keywords[keyword];
    value = part.Mid(blank);
    value.Trim();
  }
  return true;
}

template <class... Inserts>
static bool Refuse(IReportMessageParams& report, uint32_t id, const Inserts&... inserts) {
  report.Reset(id);
  (report.AddInsert(inserts.c_str()), ...);
  return false;
}

bool ParseFilterBlock(VUnicodeString& out, const VUnicodeString& block, bool hasPort,
                      IReportMessageParams& report) {
  VStringMap keywords;
  if (!ReadKeywords(block, keywords)) return Refuse(report, msg::FilterParameterMissing, block);

  static constexpr struct {
    const wchar_t* keyword;
    const wchar_t* kind;
  } kKinds[] = {{L"host", L"H"}, {L"ip", L"I"}, {L"netmask", L"N"}, {L"domain", L"D"}};
  VUnicodeString kind, address;
  for (const auto& candidate : kKinds) {
    if (!keywords.Lookup(candidate.keyword, address)) continue;
    kind = candidate.kind;
    break;
  }
  if (address.IsEmpty()) return Refuse(report, msg::FilterAddressNotValid, block);

  VUnicodeString access = L"deny";
  keywords.Lookup(L"access", access);
  access.MakeLower();
  if (access != L"allow" && access != L"deny") {
    return Refuse(report, msg::FilterAccessNotValid, access, block);
  }

  VUnicodeString port = L"0";
  if (hasPort) keywords.Lookup(L"port", port);
  if (!VIsNumber(port.c_str())) return Refuse(report, msg::FilterPortNotValid, port, block);

  if (!ConnectionFilterListEntry::Create(FormatFilterEntry(kind, access, address, L"0", L""))) {
    return Refuse(report, msg::FilterAddressNotValid, block);
  }
  out = FormatFilterEntry(kind, access, address, port, keywords[L"comment"]);
  return true;
}

bool ParseWhiteListBlock(VUnicodeString& out, const VUnicodeString& block,
                         IReportMessageParams& report) {
  VStringMap keywords;
  if (!ReadKeywords(block, keywords)) return Refuse(report, msg::WhiteListParameterMissing, block);

  VUnicodeString kind = L"I";
  VUnicodeString address;
  if (!keywords.Lookup(L"ip", address)) {
    kind = L"N";
    if (!keywords.Lookup(L"netmask", address)) {
      return Refuse(report, msg::WhiteListTypeMissing, block);
    }
  }
  out = kind + L"," + address + L"," + keywords[L"comment"];
  return true;
}
