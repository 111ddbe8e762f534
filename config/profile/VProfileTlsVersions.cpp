#include "config/profile/VProfileTlsVersions.h"

#include <algorithm>

#include "Library/VUtils/text/Tokenize.h"

static constexpr struct {
  const wchar_t* name;
  uint32_t bit;
} kVersions[] = {{L"1.0", kTls10}, {L"1.1", kTls11}, {L"1.2", kTls12}, {L"1.3", kTls13}};

static constexpr uint32_t kProtocolBits = 0x10 | kTls10 | kTls11 | kTls12 | kTls13;  // 0x10: SSL 3

bool VProfileTlsVersions::GetVersionMask(uint32_t& flags) const {
  VArray<VUnicodeString> items;
  VSplitString(GetValue().c_str(), items, L',');
  uint32_t mask = kDefaultTlsVersions;
  for (const VUnicodeString& item : items) {
    const size_t equals = item.find(L'=');
    if (equals == VUnicodeString::npos) return false;
    for (const auto& version : kVersions) {
      if (item.Left(equals) != version.name) continue;
      mask = item.Mid(equals + 1) == L"1" ? mask | version.bit : mask & ~version.bit;
    }
  }
  flags = (flags & ~kProtocolBits) | mask;
  return true;
}

VUnicodeString VProfileTlsVersions::GetInvalidEntries() const {
  VArray<VUnicodeString> items, invalid;
  VSplitString(GetValue().c_str(), items, L',');
  for (const VUnicodeString& item : items) {
    const bool isValid = std::ranges::any_of(kVersions, [&item](const auto& version) {
      return item == VUnicodeString(version.name) + L"=0" ||
             item == VUnicodeString(version.name) + L"=1";
    });
    if (!isValid) invalid.Add(item);
  }
  return VJoinStrings(invalid, L", ", L"\"", L" ", JoinEmpty::Quote);
}

VUnicodeString VProfileTlsVersions::FormatVersions(uint32_t mask) {
  VUnicodeString text;
  for (const auto& version : kVersions) {
    if (!text.IsEmpty()) text += L',';
    text += version.name;
    text += mask & version.bit ? L"=1" : L"=0";
  }
  return text;
}

bool VProfileTlsVersions::VersionAt(size_t index, VUnicodeString& text, uint32_t& bit) {
  if (index >= std::size(kVersions)) return false;
  text = kVersions[index].name;
  bit = kVersions[index].bit;
  return true;
}
