#pragma once

#include "config/profile/IParser.h"
#include "config/profile/VProfileKey.h"

// One item of the configuration: a value under a name. It can be parsed from the text file, read from
// and written to a key of the key store, committed and reverted. Items that the file doesn't name keep
// their defaults.
class VProfileData {
 public:
  VProfileData() = default;
  explicit VProfileData(const wchar_t* name) : name_(name) {}
  virtual ~VProfileData() = default;

  // The key name, «Enable User Database». The configuration file writes it without blanks.
  const VUnicodeString& GetName() const { return name_; }
  void SetName(const wchar_t* name) { name_ = name; }

  // Dirty: the key store doesn't hold the value yet.
  bool IsDirty() const { return dirty_; }
  void SetDirty(bool dirty) { dirty_ = dirty; }
  // Off: a save of the whole configuration leaves the item out.
  virtual bool GetSaveFlag() const { return save_; }
  void SetSaveFlag(bool save) { save_ = save; }

  // False with the message in `report`; the value stays.
  virtual bool ParseConfigValue(const VString& value, IParser& parser,
                                IReportMessageParams& report) = 0;
  // False when the key holds no value of this name.
  virtual bool LoadFromKey(VProfileKey* key) = 0;
  // Writes nothing when the key already holds this very value.
  virtual void SaveToKey(VProfileKey& key) = 0;

  virtual bool IsModified() const = 0;  // since it was read, written or committed
  virtual void Commit() = 0;
  virtual void Revert() = 0;

 private:
  VUnicodeString name_;
  bool dirty_ = false;
  bool save_ = true;
};

// Items that can check what they hold.
class IProfileDataValidator {
 public:
  virtual ~IProfileDataValidator() = default;
  virtual bool Validate(IReportMessageParams& report) const = 0;
};
