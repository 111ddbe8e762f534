#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "config/profile/VProfileKey.h"

// How the settings store keeps a list of records: a key with a sub-key for each, «Action [0]»,
// «Action [1]» and so on. Each record remembers the name of its sub-key, so that it is saved there
// again. The container of the records has an object of this class as a member.
class NumberedSubkeys {
 public:
  explicit NumberedSubkeys(const wchar_t* prefix) : prefix_(prefix) {}  // «Action»

  // Calls `load` for every record in the order of the names. `name` is for the record to keep; it
  // is empty for a sub-key of an older form («Action1»), whose record gets a new one when it is
  // saved. Where `load` answers false the sub-key is left alone, now and when the list is saved.
  using LoadRecord = std::function<bool(VProfileKey& key, const VUnicodeString& name)>;
  void Load(VProfileKey& list, const LoadRecord& load);

  // Calls `save` for every record. `names` points to the names that the records keep; new records
  // get theirs here. Then deletes the sub-keys that were loaded and whose records are gone or have
  // new names. False, with nothing deleted, when a record could not be saved.
  using SaveRecord = std::function<bool(VProfileKey& key, size_t index)>;
  bool Save(VProfileKey& list, std::span<VUnicodeString* const> names, const SaveRecord& save);

 private:
  const wchar_t* prefix_;
  std::vector<VUnicodeString> loaded_;
};

// The number in the brackets of a sub-key's name, if there is one.
std::optional<uint32_t> ParseSubkeyIndex(const VUnicodeString& name);
