#include "config/profile/ProfileExtensionList.h"

#include <algorithm>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"
#include "config/profile/ValidateExtension.h"

ExtensionList::ExtensionList(VStringArray entries) : entries_(std::move(entries)) {
  VArray<VUnicodeString> invalid;
  for (VUnicodeString entry : entries_) {
    const bool isValid = ValidateExtension(entry, nullptr);
    if (isValid) extensions_.Add(VUnicodeToUTF8(entry[0] == L'.' ? entry.Mid(1) : entry));
    const bool isOdd = entry.find_first_of(L" \t,;|:/\"'{}") != VUnicodeString::npos;
    if (!isValid || isOdd) invalid.Add(entry);
  }
  invalid_ = VJoinStrings(invalid, L", ", nullptr, nullptr, JoinEmpty::Keep);
}

bool ExtensionList::Contains(std::string_view extension) const {
  return std::ranges::any_of(extensions_, [extension](const VString& entry) {
    return entry.CompareNoCase(extension) == 0;
  });
}

VString ExtensionList::Join() const {
  return VJoinStrings(extensions_, ", ");
}
