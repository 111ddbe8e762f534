#include "config/filters/BlockWords.h"

#include <algorithm>

#include "Library/VUtils/text/Tokenize.h"
#include "config/profile/VProfileForms.h"

bool BlockWords::Read(const VUnicodeString& block) {
  VUnicodeString text = block;
  text.Replace(L'\n', L',');
  VArray<VUnicodeString> parts;
  VSplitString(text.c_str(), parts, L',');
  for (VUnicodeString& part : parts) {
    part.Trim();
    if (part.IsEmpty()) continue;
    const size_t blank = part.find_first_of(L" \t");
    if (blank == VUnicodeString::npos) return false;
    Word word{part.Left(blank), part.Mid(blank)};
    word.value.Trim();
    word.value = Unquote(word.value);
    words_.push_back(std::move(word));
  }
  return true;
}

bool BlockWords::Take(const wchar_t* name, VUnicodeString& value) {
  const auto found = std::find_if(words_.rbegin(), words_.rend(), [name](const Word& word) {
    return word.name.CompareNoCase(name) == 0;
  });
  if (found == words_.rend()) return false;
  value = found->value;
  words_.erase(std::next(found).base());
  return true;
}

VStringArray BlockWords::GetRest() const {
  VStringArray rest;
  for (const Word& word : words_) rest.Add(word.name);
  return rest;
}
