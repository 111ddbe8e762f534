#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/text/VStringArray.h"

enum class ProfileValueType { Number, String, Bytes, StringList };

struct ProfileValueEntry {
  VUnicodeString name;
  ProfileValueType type;
};

// A key of the settings store (ProfileStore.h): named, typed values and named sub-keys. A key that
// doesn't exist yet is an empty one; it comes into being when it is saved with a value. Names are
// case-sensitive.
//
// Reads answer false, and leave the caller's output alone, when the name has no value of that type.
// Writes answer false, and keep the old value, for what the store can't represent. A write replaces
// a value of any type and reaches the store when the key is saved.
class VProfileKey {
 public:
  virtual ~VProfileKey() = default;  // saves what was changed

  virtual bool HasValue(const wchar_t* name) = 0;
  virtual bool ReadDword(const wchar_t* name, uint32_t& out) = 0;
  virtual bool ReadString(const wchar_t* name, VUnicodeString& out) = 0;
  virtual bool ReadBinary(const wchar_t* name, std::vector<uint8_t>& out) = 0;
  virtual bool ReadMultiString(const wchar_t* name, VStringArray& out) = 0;
  virtual bool WriteDword(const wchar_t* name, uint32_t value) = 0;
  virtual bool WriteString(const wchar_t* name, const wchar_t* value) = 0;
  virtual bool WriteBinary(const wchar_t* name, const std::vector<uint8_t>& value) = 0;
  virtual bool WriteMultiString(const wchar_t* name, const VStringArray& value) = 0;
  virtual void DeleteValue(const wchar_t* name) = 0;
  virtual std::vector<ProfileValueEntry> ListValues() = 0;  // in name order

  virtual std::unique_ptr<VProfileKey> OpenSubKey(const wchar_t* name) = 0;
  virtual bool HasSubKey(const wchar_t* name) = 0;
  virtual std::vector<VUnicodeString> GetSubKeys() = 0;  // in name order
  // Deletes the sub-key with all that it holds. True also if there is none. Failures set the last
  // error.
  virtual bool DeleteSubKey(const wchar_t* name) = 0;
  // Gives the last part of `path` a new name, which no key beside it may have. Failures set the
  // last error. No program calls this yet.
  virtual bool RenameSubKey(const wchar_t* path, const wchar_t* newName) = 0;
  // Whether the key only groups others, and is no record itself.
  virtual bool IsFolder() = 0;  // no program calls this yet

  // False, with the reason in `report`, if something couldn't be read in this key, or before in
  // another one of the same store: a file, a line (all values behind it are missing, too), or a
  // value that has another type than was asked for.
  virtual bool IsWhole(IReportMessageParams& report) = 0;

  virtual bool IsWritable() const = 0;
  // Writes the changes now. False, with the store as it was, if that fails, which is logged.
  // Changes to a key that is read-only or couldn't be read as a whole are refused without a log
  // line.
  virtual bool Save() = 0;
};
