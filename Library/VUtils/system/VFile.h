#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/VSecurityAttributes.h"
#include "Library/VUtils/system/VTime.h"

// What a file is opened for; bits may be combined.
enum FileAccess : uint32_t {
  kReadData = 1,
  kWriteData = 2,
  kAppendData = 4,  // without kWriteData every write goes to the end
  kGenericWrite = 0x40000000,
  kGenericRead = 0x80000000,
};

enum class FileDisposition {
  CreateNew = 1,
  CreateAlways,  // a file that is there is emptied
  OpenExisting,
  OpenAlways,  // a file that is missing is created
  TruncateExisting
};

// What other processes may do while the file is open. Nothing and Read take an advisory lock on the
// whole file.
enum class FileShare { Nothing = 0, Read = 1, Write = 2, ReadWrite = 3 };

// A file opened by access rights, disposition and share mode. Failures leave their cause in the
// last error. Paths are wide text (file names: see Encoding.h); the narrow forms take the system's
// bytes.
class VFile {
 public:
  VFile() = default;
  virtual ~VFile();
  VFile(const VFile&) = delete;
  VFile& operator=(const VFile&) = delete;

  // Settings for the next Open.
  void SetShareMode(FileShare share) { share_ = share; }
  // Called in place of open(2), with the same arguments.
  using OpenFunction = int (*)(const char* nativePath, int flags, mode_t mode);
  void SetOpenFunction(OpenFunction open) { openFunction_ = open; }
  void SetSecurityAttributes(const VSecurityAttributes& attributes) { attributes_ = attributes; }
  // Without it, opening a file that is locked fails with msg::FileInUse. No program calls this yet.
  void SetLockWait(bool wait) { lockWait_ = wait; }

  // OpenAlways leaves EEXIST as the last error when the file was there.
  bool Open(const wchar_t* path, uint32_t access, FileDisposition disposition);
  virtual bool Open(const char* nativePath, uint32_t access, FileDisposition disposition);
  // Creates <directory>/<prefix><hexadecimal number>, the first free one when the number is 0;
  // "/tmp" when the directory is null.
  bool CreateTempFile(const wchar_t* directory, const wchar_t* prefix, uint32_t number,
                      VUnicodeString* path);
  bool IsOpen() const { return descriptor_ != -1 || !contents_.empty(); }
  // False when close() reports a write error. The descriptor is closed in any case.
  bool Close();
  int GetDescriptor() const { return descriptor_; }
  // Hand a descriptor's ownership to the caller, or take it over from the caller.
  int Detach();
  void AttachDescriptor(int descriptor) { descriptor_ = descriptor; }

  // One read or write; `count` may be less than `size`. At the end of the file Read answers true
  // with count 0 and the last error msg::EndOfFile.
  bool Read(void* buffer, size_t size, size_t* count);
  bool Write(const void* data, size_t size, size_t* count);
  bool WriteAll(const void* data, size_t size);
  bool ReadAt(void* buffer, size_t size, uint64_t offset, size_t* count);
  bool WriteAt(const void* data, size_t size, uint64_t offset, size_t* count);
  bool ReadLine(VString& line);
  bool CopyTo(VFile& target);  // from the position to the end

  virtual bool Seek(int64_t offset, int whence);
  int64_t Tell() const;
  virtual bool Truncate();  // to nothing

  // Record locks of the system, waited for.
  bool LockRegion(uint64_t start, uint64_t length, bool exclusive);
  bool UnlockRegion(uint64_t start, uint64_t length);

  VUnicodeString GetPath() const;
  bool GetStatus(struct stat* status) const;
  uint64_t GetSize() const;
  bool SetMode(int mode);
  // In whole seconds; null keeps a time; also works once closed. No program calls this yet.
  bool SetTimes(const VFileTime* access, const VFileTime* modification);

  // The whole file in memory.
  bool LoadContents(const wchar_t* path);
  bool SaveContents(VFile& target);
  bool SaveAs(const wchar_t* path, bool overwrite);  // a failure leaves no file behind

 private:
  bool LockWhole(int lock);

  int descriptor_ = -1;
  std::string nativePath_;
  FileShare share_ = FileShare::ReadWrite;
  OpenFunction openFunction_ = nullptr;
  bool lockWait_ = false;
  bool isLocked_ = false;
  VSecurityAttributes attributes_;
  std::vector<uint8_t> contents_;
};
