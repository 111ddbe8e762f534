#pragma once

#include <optional>

#include "config/profile/IniValues.h"
#include "config/profile/VProfileKey.h"

// A key whose values stand in the file <path>.ini and whose sub-keys lie in the folder <path>. Values
// are read when the first one is asked for.
//
// Processes share the files. One that has changed is replaced as a whole, so readers and a crash see
// the old or the new one; of two writers the later one counts. A file with an entry that can't be
// read is never replaced: it would lose the rest.
class VIniFileKey final : public VProfileKey {
 public:
  VIniFileKey(VUnicodeString path, bool readOnly) : path_(std::move(path)), readOnly_(readOnly) {}
  ~VIniFileKey() override { Save(); }
  VIniFileKey(const VIniFileKey&) = delete;
  VIniFileKey& operator=(const VIniFileKey&) = delete;

  bool HasValue(const wchar_t* name) override { return GetValues().contains(name); }
  bool ReadDword(const wchar_t* name, uint32_t& out) override { return Read(name, out); }
  bool ReadString(const wchar_t* name, VUnicodeString& out) override { return Read(name, out); }
  bool ReadBinary(const wchar_t* name, std::vector<uint8_t>& out) override {
    return Read(name, out);
  }
  bool ReadMultiString(const wchar_t* name, VStringArray& out) override { return Read(name, out); }
  bool WriteDword(const wchar_t* name, uint32_t value) override { return Write(name, value); }
  bool WriteString(const wchar_t* name, const wchar_t* value) override {
    return Write(name, VUnicodeString(value));
  }
  bool WriteBinary(const wchar_t* name, const std::vector<uint8_t>& value) override {
    return Write(name, value);
  }
  bool WriteMultiString(const wchar_t* name, const VStringArray& value) override {
    return Write(name, value);
  }
  void DeleteValue(const wchar_t* name) override;

  std::unique_ptr<VProfileKey> OpenSubKey(const wchar_t* name) override;
  bool HasSubKey(const wchar_t* name) override;
  std::vector<VUnicodeString> GetSubKeys() override;
  bool DeleteSubKey(const wchar_t* name) override;

  bool IsWritable() const override { return !readOnly_; }
  bool Save() override;

 private:
  IniValues& GetValues();
  void Load();
  template <class T>
  bool Read(const wchar_t* name, T& out);
  bool Write(const wchar_t* name, IniValue value);

  VUnicodeString GetFilePath() const { return path_ + VUnicodeString(L".ini"); }
  bool OpenLocked(VFile& file, uint32_t access, FileDisposition disposition) const;
  bool LockForWriting(VFile& file) const;
  bool ReplaceFile(const VFile& old) const;

  const VUnicodeString path_;
  const bool readOnly_;
  std::optional<IniValues> values_;
  bool changed_ = false;
  bool incomplete_ = false;  // the file holds more than was read
};

// The root key of the store in a folder.
std::unique_ptr<VProfileKey> OpenIniFileStore(const wchar_t* folder, bool readOnly);
