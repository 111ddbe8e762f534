#pragma once

#include "config/profile/IParser.h"
#include "config/profile/VProfileKey.h"

// One item of the configuration: a value under a name. It can be parsed from the text file, read
// from and written to a key of the key store, committed and reverted. Items that the file doesn't
// name keep their defaults.
//
// A copy has the same name. To take only the value of another item: SetValue(other).
class VProfileData {
 public:
  virtual ~VProfileData() = default;
  VProfileData& operator=(const VProfileData&) = delete;

  // The name in the key store, «Enable User Database».
  const wchar_t* GetName() const { return name_; }
  // The name in the configuration file, «EnableUserDatabase»; there its case doesn't matter.
  VUnicodeString GetOptionName() const;
  bool HasOptionName(const VUnicodeString& name) const;  // with or without its hyphens

  // Dirty: the next save writes the value whatever the key holds.
  bool IsDirty() const { return dirty_; }
  void SetDirty(bool dirty) { dirty_ = dirty; }

  // False with the message in `report`; the value stays.
  virtual bool ParseConfigValue(const VString& value, IParser& parser,
                                IReportMessageParams& report) = 0;
  // False when the key holds no such value; the item keeps what it has.
  virtual bool LoadFromKey(VProfileKey& key) = 0;
  // Writes nothing when the key holds the item and it hasn't changed. False for a value that the
  // key can't represent; the item stays dirty.
  virtual bool SaveToKey(VProfileKey& key) = 0;

  virtual bool IsModified() const = 0;  // since it was read, written or committed
  virtual void Commit() = 0;
  virtual void Revert() = 0;

 protected:
  explicit VProfileData(const wchar_t* name) : name_(name) {}  // a literal
  VProfileData(const VProfileData&) = default;

 private:
  const wchar_t* name_;
  bool dirty_ = true;
};

// Items that can check what they hold.
class IProfileDataValidator {
 public:
  virtual ~IProfileDataValidator() = default;
  virtual bool Validate(IReportMessageParams& report) const = 0;
};
