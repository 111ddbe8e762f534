#include "config/profile/VIniFileKey.h"

#include <unistd.h>

#include <iterator>
#include <optional>
#include <set>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VDirectoryIterator.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "config/profile/IniValues.h"
#include "config/profile/ProfileMessages.h"

static constexpr wchar_t kExtension[] = L".ini";
static constexpr size_t kExtensionLength = std::size(kExtension) - 1;
static constexpr uint64_t kLockedBytes = 4;  // the lock on them stands for the whole file

namespace {

class VIniFileKey final : public VProfileKey {
 public:
  using Failure = std::shared_ptr<VReportMessageParams>;

  VIniFileKey(VUnicodeString path, bool readOnly, Failure failure)
      : path_(std::move(path)), readOnly_(readOnly), failure_(std::move(failure)) {}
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
  std::vector<ProfileValueEntry> ListValues() override;

  std::unique_ptr<VProfileKey> OpenSubKey(const wchar_t* name) override;
  bool HasSubKey(const wchar_t* name) override;
  std::vector<VUnicodeString> GetSubKeys() override;
  bool DeleteSubKey(const wchar_t* name) override;
  bool RenameSubKey(const wchar_t* path, const wchar_t* newName) override;
  bool IsFolder() override;

  bool IsWhole(IReportMessageParams& report) override;
  bool IsWritable() const override { return !readOnly_; }
  bool Save() override;

 private:
  IniValues& GetValues();
  void Load();
  void SetIncomplete(const VReportMessageParams& reason);
  void SetFailure(const VReportMessageParams& reason) {
    if (failure_->GetMessageId() == 0) *failure_ = reason;
  }
  template <class T>
  bool Read(const wchar_t* name, T& out) {
    const IniValues& values = GetValues();
    const auto found = values.find(name);
    if (found == values.end()) return false;
    const T* value = std::get_if<T>(&found->second);
    if (value) {
      out = *value;
    } else {
      SetFailure(VReportMessageParams(msg::StoreValueOfOtherType).With(name).With(GetFilePath()));
    }
    return value;
  }
  bool Write(const wchar_t* name, IniValue value);

  VUnicodeString GetFilePath() const { return path_ + kExtension; }
  bool OpenLocked(VFile& file, uint32_t access, FileDisposition disposition) const;
  bool LockForWriting(VFile& file) const;
  bool ReplaceFile(const VFile& old) const;

  const VUnicodeString path_;
  const bool readOnly_;
  const Failure failure_;  // the first one, of all keys of the store
  std::optional<IniValues> values_;
  bool changed_ = false;
  bool incomplete_ = false;  // the file holds more than was read
};

}  // namespace

std::unique_ptr<VProfileKey> OpenIniFileStore(const wchar_t* folder, bool readOnly) {
  return std::make_unique<VIniFileKey>(folder, readOnly, std::make_shared<VReportMessageParams>());
}

static VReportMessageParams DescribeFileError(uint32_t id, const VUnicodeString& path) {
  VReportMessageParams message(id);
  message.AddInsert(path);
  message.AddMessageInsert(static_cast<uint32_t>(VGetLastError()));
  return message;
}

// ---- Values ----

IniValues& VIniFileKey::GetValues() {
  if (!values_) Load();
  return *values_;
}

void VIniFileKey::Load() {
  values_.emplace();
  VTextFile file;
  if (!OpenLocked(file, kGenericRead, FileDisposition::OpenExisting)) {
    if (VGetLastError() != ENOENT) {
      SetIncomplete(DescribeFileError(msg::StoreFileNotOpened, GetFilePath()));
    }
    return;
  }
  file.Seek(0, SEEK_SET);  // opening the file has read its first bytes, before it was locked
  const uint32_t badLine = ReadIniValues(file, *values_);
  if (badLine == 0) return;
  SetIncomplete(VReportMessageParams(msg::StoreFileNotValid)
                    .With(GetFilePath())
                    .With(std::to_string(badLine)));
}

void VIniFileKey::SetIncomplete(const VReportMessageParams& reason) {
  incomplete_ = true;
  SetFailure(reason);
}

bool VIniFileKey::IsWhole(IReportMessageParams& report) {
  GetValues();
  if (failure_->GetMessageId() == 0) return true;
  report.CopyFrom(failure_.get());
  return false;
}

bool VIniFileKey::Write(const wchar_t* name, IniValue value) {
  if (!IsIniStorable(name, value)) return false;
  GetValues()[name] = std::move(value);
  changed_ = true;
  return true;
}

void VIniFileKey::DeleteValue(const wchar_t* name) {
  if (GetValues().erase(name)) changed_ = true;
}

std::vector<ProfileValueEntry> VIniFileKey::ListValues() {
  std::vector<ProfileValueEntry> entries;
  for (const auto& [name, value] : GetValues()) {
    entries.push_back({name, static_cast<ProfileValueType>(value.index())});
  }
  return entries;
}

// ---- The file ----

// Another process may replace the file while this one waits for its lock: then the new file is
// locked.
bool VIniFileKey::OpenLocked(VFile& file, uint32_t access, FileDisposition disposition) const {
  for (;;) {
    if (!file.Open(GetFilePath().c_str(), access, disposition)) return false;
    struct stat opened;
    if (!file.LockRegion(0, kLockedBytes, access & kGenericWrite) || !file.GetStatus(&opened)) {
      return false;
    }
    if (IsSameFile(VFileStatus(GetFilePath().c_str()).GetStat(), opened)) return true;
  }
}

bool VIniFileKey::LockForWriting(VFile& file) const {
  const auto open = [&] { return OpenLocked(file, kGenericWrite, FileDisposition::OpenAlways); };
  if (open()) return true;
  return VGetLastError() == ENOENT && CreateDirectoryTree(VGetDirectoryPart(path_).c_str()) &&
         open();
}

bool VIniFileKey::Save() {
  if (!changed_) return true;
  if (readOnly_ || incomplete_) return false;
  VFile lock;
  if (!LockForWriting(lock) || !ReplaceFile(lock)) {
    ReportMessage(topic::kError, DescribeFileError(msg::StoreFileNotSaved, GetFilePath()));
    return false;
  }
  changed_ = false;
  return true;
}

// The new file has the owner and the mode of the old one, which is locked.
bool VIniFileKey::ReplaceFile(const VFile& old) const {
  const VUnicodeString temporary = path_ + L".tmp";
  struct stat status;
  VDeleteFile(temporary.c_str());  // left by a process that was killed
  VTextFile file;
  file.SetEncoding(TextEncoding::UTF8);
  file.SetSecurityAttributes(VSecurityAttributes(S_IRUSR | S_IWUSR));
  if (file.Open(temporary.c_str(), kGenericWrite, FileDisposition::CreateNew) &&
      file.Write(FormatIniValues(*values_)) && old.GetStatus(&status) &&
      fchown(file.GetDescriptor(), status.st_uid, status.st_gid) == 0 &&
      file.SetMode(status.st_mode & 07777) && fsync(file.GetDescriptor()) == 0 &&
      VMoveFile(temporary.c_str(), GetFilePath().c_str())) {
    return true;
  }
  const int error = VGetLastError();
  file.Close();
  VDeleteFile(temporary.c_str());
  VSetLastError(error);
  return false;
}

// ---- Sub-keys ----

std::unique_ptr<VProfileKey> VIniFileKey::OpenSubKey(const wchar_t* name) {
  return std::make_unique<VIniFileKey>(VCombinePath(path_, name), readOnly_, failure_);
}

bool VIniFileKey::HasSubKey(const wchar_t* name) {
  const VUnicodeString path = VCombinePath(path_, name);
  const VFileStatus file((path + kExtension).c_str());
  return (file.Exists() && !file.IsDirectory()) || VFileStatus(path.c_str()).IsDirectory();
}

std::vector<VUnicodeString> VIniFileKey::GetSubKeys() {
  std::set<VUnicodeString> names;
  VDirectoryIterator folder;
  if (folder.Open(path_.c_str()) != 0) return {};
  for (VUnicodeString name; folder.Next(name);) {
    if (name == L"." || name == L"..") continue;
    const std::wstring_view view = name;
    if (folder.IsDirectory()) {
      names.insert(name);
    } else if (view.size() > kExtensionLength && view.ends_with(kExtension)) {
      names.insert(name.Left(view.size() - kExtensionLength));
    }
  }
  return {names.begin(), names.end()};
}

static bool IsDoneOrMissing(bool isDone) {
  return isDone || VGetLastError() == ENOENT;
}

bool VIniFileKey::DeleteSubKey(const wchar_t* name) {
  const VUnicodeString path = VCombinePath(path_, name);
  return IsDoneOrMissing(RemoveDirectoryTree(path.c_str())) &&
         IsDoneOrMissing(VDeleteFile((path + kExtension).c_str()));
}

// A key may have a folder, a file or both, and all of it moves.
bool VIniFileKey::RenameSubKey(const wchar_t* path, const wchar_t* newName) {
  const VUnicodeString newPath = VCombinePath(VGetDirectoryPart(path), newName);
  if (!HasSubKey(path) || HasSubKey(newPath.c_str())) {
    VSetLastError(HasSubKey(path) ? EEXIST : ENOENT);
    return false;
  }
  const VUnicodeString from = VCombinePath(path_, path), to = VCombinePath(path_, newPath);
  const bool hasFolder = VFileStatus(from.c_str()).IsDirectory();
  if (hasFolder && !VMoveFile(from.c_str(), to.c_str())) return false;
  if (IsDoneOrMissing(VMoveFile((from + kExtension).c_str(), (to + kExtension).c_str())))
    return true;
  const int error = VGetLastError();
  if (hasFolder) VMoveFile(to.c_str(), from.c_str());
  VSetLastError(error);
  return false;
}

bool VIniFileKey::IsFolder() {
  const VFileStatus file(GetFilePath().c_str());
  // A key with a file is usually a record, so the file isn't read only to find that out.
  if (!values_ && file.Exists()) return file.IsDirectory();
  uint32_t isEntry = 0;
  ReadDword(L"Is Entry", isEntry);
  return isEntry == 0;
}
