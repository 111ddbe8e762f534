/*
 * Keeps attributes in a plain list in the order they were added, and searches it from the front.
 * Set cleans the texts it stores; AddMissing copies items as they are.
 */
#include "ssh/keys/KeyAttributes.h"

#include <algorithm>

#include "ssh/packet/ControlCharacters.h"

namespace SSH2 {

// Holds only a view, so the name must outlive the predicate.
static auto Named(const wchar_t* name) {
  return [name = std::wstring_view(name)](const KeyAttributes::Item& item) {
    return item.first.CompareNoCase(name) == 0;
  };
}

static bool IsUnwanted(wchar_t c) {
  return IsControl(c) && c != L'\t';
}

static VUnicodeString OnOneLine(const wchar_t* text) {
  VUnicodeString line(text);
  wchar_t* characters = line.Unshare();
  std::replace_if(characters, characters + line.length(), IsUnwanted, L' ');
  return line;
}

bool KeyAttributes::Get(const wchar_t* name, VUnicodeString& out) const {
  const auto found = std::ranges::find_if(items_, Named(name));
  if (found == items_.end()) return false;
  out = found->second;
  return true;
}

void KeyAttributes::Set(const wchar_t* name, const wchar_t* value) {
  const auto found = std::ranges::find_if(items_, Named(name));
  if (!value) {
    if (found != items_.end()) items_.erase(found);
  } else if (found != items_.end()) {
    // The name keeps its first spelling and its place.
    found->second = OnOneLine(value);
  } else {
    items_.emplace_back(OnOneLine(name), OnOneLine(value));
  }
}

void KeyAttributes::AddMissing(const KeyAttributes& other) {
  // Adding a list to itself changes nothing: every name is found, so items_ doesn't grow during
  // the loop.
  for (const Item& item : other) {
    if (std::ranges::none_of(items_, Named(item.first.c_str()))) items_.push_back(item);
  }
}

}  // namespace SSH2
