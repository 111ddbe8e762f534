#pragma once

#include <map>

#include "Library/VUtils/text/VBasicString.h"

// Values by name, in the order of the names. Indexing adds an empty value where there is none.
template <class Key, class Value = Key>
class VBasicStringMap : public std::map<Key, Value> {
 public:
  using std::map<Key, Value>::map;

  // False, with `value` unchanged, when the key is absent.
  bool Lookup(const Key& key, Value& value) const {
    const auto found = this->find(key);
    if (found == this->end()) return false;
    value = found->second;
    return true;
  }
  void RemoveAll() { this->clear(); }
};

using VStringMap = VBasicStringMap<VUnicodeString>;
