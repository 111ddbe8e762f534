#include "Library/VUtils/system/VFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/ProcessGroups.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/NumberText.h"

static int GetOpenMode(uint32_t access) {
  if (access & kGenericWrite) access |= kWriteData | kAppendData;
  if (access & kGenericRead) access |= kReadData;
  if (!(access & (kWriteData | kAppendData))) return O_RDONLY;
  const int mode = access & kReadData ? O_RDWR : O_WRONLY;
  return access & kWriteData ? mode : mode | O_APPEND;
}

static int GetCreationFlags(FileDisposition disposition) {
  switch (disposition) {
    case FileDisposition::CreateNew:
    case FileDisposition::OpenAlways:
      return O_CREAT | O_EXCL;
    case FileDisposition::CreateAlways:
      return O_CREAT;
    default:
      return 0;
  }
}

// Keeps the last error, which may be the reason why the caller returns.
VFile::~VFile() {
  const int error = VGetLastError();
  Close();
  VSetLastError(error);
}

bool VFile::Open(const wchar_t* path, uint32_t access, FileDisposition disposition) {
  std::string native;
  return VFileNameToNative(path, native) && Open(native.c_str(), access, disposition);
}

bool VFile::Open(const char* nativePath, uint32_t access, FileDisposition disposition) {
  Close();
  nativePath_ = nativePath;
  const int lock = share_ == FileShare::Nothing ? LOCK_EX : share_ == FileShare::Read ? LOCK_SH : 0;
  const bool empties = disposition == FileDisposition::CreateAlways ||
                       disposition == FileDisposition::TruncateExisting;
  int flags = GetOpenMode(access) | GetCreationFlags(disposition) | O_CLOEXEC;
  // A file to be locked is emptied once the lock is held: until then it may be in use.
  if (empties && !lock) flags |= O_TRUNC;

  if (flags & O_CREAT) process_groups::RestoreOwn();
  const auto open = [&] {
    const auto mode = static_cast<mode_t>(attributes_.GetMode());
    return openFunction_ ? openFunction_(nativePath_.c_str(), flags, mode)
                         : ::open(nativePath_.c_str(), flags, mode);
  };
  descriptor_ = Retry(open);
  const int outcome = errno;
  if (outcome == EEXIST && disposition == FileDisposition::OpenAlways) {
    flags &= ~O_EXCL;
    descriptor_ = Retry(open);
  }
  if (descriptor_ == -1) return false;

  if (lock && !(LockWhole(lock) && (!empties || VFile::Truncate()))) {
    const int error = errno;
    Close();
    VSetLastError(error);
    return false;
  }
  VSetLastError(outcome);
  return true;
}

bool VFile::LockWhole(int lock) {
  const int request = lockWait_ ? lock : lock | LOCK_NB;
  if (Retry([&] { return flock(descriptor_, request); }, IsInterrupted) == 0) {
    return isLocked_ = true;
  }
  if (errno == ENOLCK) return true;  // the file system has no locks
  if (errno == EWOULDBLOCK) VSetLastError(msg::FileInUse);
  return false;
}

bool VFile::CreateTempFile(const wchar_t* directory, const wchar_t* prefix, uint32_t number,
                           VUnicodeString* path) {
  const VUnicodeString base =
      VCombinePath(directory ? VUnicodeString(directory) : VGetTempDirectory(), prefix);
  const uint32_t last = number ? number : UINT32_MAX;
  for (uint64_t i = number ? number : 1; i <= last; ++i) {
    *path = base;
    path->Append(VIntToString(i, 16).c_str());
    if (Open(path->c_str(), kGenericRead | kGenericWrite, FileDisposition::CreateNew)) return true;
    if (VGetLastError() != EEXIST) return false;
  }
  return false;
}

bool VFile::Close() {
  contents_ = {};
  if (descriptor_ == -1) return true;
  // Not left to close(): a child process may hold the descriptor, too.
  if (std::exchange(isLocked_, false)) Retry([&] { return flock(descriptor_, LOCK_UN); });
  return close(std::exchange(descriptor_, -1)) == 0;
}

int VFile::Detach() {
  contents_ = {};
  isLocked_ = false;
  return std::exchange(descriptor_, -1);
}

static bool TakeWritten(ssize_t written, size_t* count) {
  *count = written == -1 ? 0 : static_cast<size_t>(written);
  return written != -1;
}

static bool TakeRead(ssize_t read, size_t* count) {
  if (read == 0) VSetLastError(msg::EndOfFile);
  return TakeWritten(read, count);
}

bool VFile::Read(void* buffer, size_t size, size_t* count) {
  return TakeRead(RetryInterrupted([&] { return read(descriptor_, buffer, size); }), count);
}

bool VFile::Write(const void* data, size_t size, size_t* count) {
  return TakeWritten(RetryInterrupted([&] { return write(descriptor_, data, size); }), count);
}

bool VFile::WriteAll(const void* data, size_t size) {
  auto rest = static_cast<const uint8_t*>(data);
  for (size_t count = 0; size; rest += count, size -= count) {
    if (!Write(rest, size, &count)) return false;
  }
  return true;
}

bool VFile::ReadAt(void* buffer, size_t size, uint64_t offset, size_t* count) {
  const auto at = static_cast<off_t>(offset);
  return TakeRead(RetryInterrupted([&] { return pread(descriptor_, buffer, size, at); }), count);
}

bool VFile::WriteAt(const void* data, size_t size, uint64_t offset, size_t* count) {
  const auto at = static_cast<off_t>(offset);
  return TakeWritten(RetryInterrupted([&] { return pwrite(descriptor_, data, size, at); }), count);
}

bool VFile::ReadLine(VString& line) {
  line.Empty();
  char block[1024];
  // What was read beyond the line is given back by seeking, which a pipe can't do.
  const size_t step = Tell() == -1 ? 1 : sizeof block;
  for (;;) {
    size_t count;
    if (!Read(block, step, &count)) return false;
    if (count == 0) return !line.IsEmpty();
    const char* const begin = block;
    const char* const filled = begin + count;
    const char* const end = std::find(begin, filled, '\n');
    for (const char* from = begin; from < end;) {
      const char* const to = std::find(from, end, '\r');
      line.Append(from, static_cast<size_t>(to - from));
      from = to + 1;
    }
    if (end != filled) return end + 1 == filled || VFile::Seek(end + 1 - filled, SEEK_CUR);
  }
}

bool VFile::CopyTo(VFile& target) {
  uint8_t block[64 * 1024];
  for (;;) {
    size_t count;
    if (!Read(block, sizeof block, &count)) return false;
    if (count == 0) return true;
    if (!target.WriteAll(block, count)) return false;
  }
}

bool VFile::Seek(int64_t offset, int whence) {
  return lseek(descriptor_, offset, whence) != -1;
}

int64_t VFile::Tell() const {
  return lseek(descriptor_, 0, SEEK_CUR);
}

bool VFile::Truncate() {
  return Retry([&] { return ftruncate(descriptor_, 0); }) == 0;
}

static bool SetRecordLock(int descriptor, short type, uint64_t start, uint64_t length) {
  struct flock lock = {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = static_cast<off_t>(start);
  lock.l_len = static_cast<off_t>(length);
  return RetryInterrupted([&] { return fcntl(descriptor, F_SETLKW, &lock); }) == 0;
}

bool VFile::LockRegion(uint64_t start, uint64_t length, bool exclusive) {
  return SetRecordLock(descriptor_, exclusive ? F_WRLCK : F_RDLCK, start, length);
}

bool VFile::UnlockRegion(uint64_t start, uint64_t length) {
  return SetRecordLock(descriptor_, F_UNLCK, start, length);
}

VUnicodeString VFile::GetPath() const {
  return VFileNameFromNative(nativePath_);
}

bool VFile::GetStatus(struct stat* status) const {
  return Retry([&] { return fstat(descriptor_, status); }) == 0;
}

uint64_t VFile::GetSize() const {
  struct stat status;
  return GetStatus(&status) ? static_cast<uint64_t>(status.st_size) : 0;
}

bool VFile::SetMode(int mode) {
  return Retry([&] { return fchmod(descriptor_, static_cast<mode_t>(mode)); }) == 0;
}

bool VFile::SetTimes(const VFileTime* access, const VFileTime* modification) {
  const auto convert = [](const VFileTime* time) {
    return time ? timespec{VFileTimeToTime(*time), 0} : timespec{0, UTIME_OMIT};
  };
  const timespec times[] = {convert(access), convert(modification)};
  const auto setTimes = [&] {
    return descriptor_ != -1 ? futimens(descriptor_, times)
                             : utimensat(AT_FDCWD, nativePath_.c_str(), times, 0);
  };
  return Retry(setTimes) == 0;
}

bool VFile::LoadContents(const wchar_t* path) {
  if (!Open(path, kGenericRead, FileDisposition::OpenExisting)) return false;
  std::vector<uint8_t> contents(GetSize());
  for (size_t filled = 0, count = 0; filled < contents.size(); filled += count) {
    if (Read(&contents[filled], contents.size() - filled, &count) && count) continue;
    const int error = VGetLastError();
    Close();
    VSetLastError(error);
    return false;
  }
  contents_ = std::move(contents);
  return true;
}

bool VFile::SaveContents(VFile& target) {
  return contents_.empty() ? CopyTo(target) : target.WriteAll(contents_.data(), contents_.size());
}

bool VFile::SaveAs(const wchar_t* path, bool overwrite) {
  VFile target;
  if (!target.Open(path, kGenericRead | kGenericWrite,
                   overwrite ? FileDisposition::CreateAlways : FileDisposition::CreateNew)) {
    return false;
  }
  if (SaveContents(target)) return true;
  const int error = VGetLastError();
  target.Close();
  VDeleteFile(path);
  VSetLastError(error);
  return false;
}
