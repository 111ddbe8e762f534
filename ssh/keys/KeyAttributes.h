#pragma once

#include <utility>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

namespace SSH2 {

// Named texts of a key or a key file («Comment», «X-Command»), looked up without regard to case.
class KeyAttributes {
 public:
  using Item = std::pair<VUnicodeString, VUnicodeString>;

  bool Get(const wchar_t* name, VUnicodeString& out) const;
  // Null removes it. Control characters become blanks: files keep one attribute to a line, and a
  // line feed would smuggle in another.
  void Set(const wchar_t* name, const wchar_t* value);
  void AddMissing(const KeyAttributes& other);

  size_t GetCount() const { return items_.size(); }
  const Item& operator[](size_t index) const { return items_[index]; }
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }

 private:
  std::vector<Item> items_;
};

}  // namespace SSH2
