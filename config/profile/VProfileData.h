#pragma once

#include "config/profile/IParser.h"
#include "config/profile/VProfileKey.h"

// One item of the configuration: a value under a name. It is parsed from the configuration file, or
// read from a key of the settings store and written to it. An item that the file doesn't name keeps
// its default.
//
// Items can't be assigned, as that would change the name, too. VProfile2::SetValue changes only the
// value.
class VProfileData {
 public:
  virtual ~VProfileData() = default;
  VProfileData& operator=(const VProfileData&) = delete;

  // The name in the settings store, «Enable User Database».
  const wchar_t* GetName() const { return name_; }
  // The name in the configuration file, «EnableUserDatabase»; there its case doesn't matter.
  VUnicodeString GetOptionName() const;
  bool HasOptionName(const VUnicodeString& name) const;  // a hyphen in it may be left out

  // Whether SaveToKey writes the value even if the key holds one. True until the value was read
  // from a file or a key, or written to a key.
  bool MustBeWritten() const { return mustBeWritten_; }
  void SetMustBeWritten(bool mustBeWritten) { mustBeWritten_ = mustBeWritten; }

  // False with the message in `report`; the value stays.
  virtual bool ParseConfigValue(const VString& value, IParser& parser,
                                IReportMessageParams& report) = 0;
  // False when the key holds no such value; the item keeps what it has.
  virtual bool LoadFromKey(VProfileKey& key) = 0;
  // Writes nothing when the key holds the item and it hasn't changed. False for a value that the
  // key can't represent; the next save then tries again.
  virtual bool SaveToKey(VProfileKey& key) = 0;

  // Whether the value has changed since it was read, written or committed.
  virtual bool IsModified() const = 0;
  // Commit keeps the present value, to which Revert returns. No program calls these yet.
  virtual void Commit() = 0;
  virtual void Revert() = 0;

 protected:
  explicit VProfileData(const wchar_t* name) : name_(name) {}  // a literal
  VProfileData(const VProfileData&) = default;

 private:
  const wchar_t* name_;
  bool mustBeWritten_ = true;
};

// Items that can check what they hold.
class IProfileDataValidator {
 public:
  virtual ~IProfileDataValidator() = default;
  virtual bool Validate(IReportMessageParams& report) const = 0;
};
