#include "Library/VUtils/log/LogFileDestination.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cwchar>
#include <map>
#include <utility>

#include "Library/VUtils/log/LogMessages.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VDirectoryIterator.h"
#include "Library/VUtils/text/Encoding.h"

VUnicodeString LogFileDestination::FormatDate(VTime time) {
  return time.Format(L"%Y%m%d");
}

LogFileDestination::LogFileDestination(VReportMessageDestination* fallback, const wchar_t* name,
                                       ILogFileDestinationSink* owner, const wchar_t* prefix)
    : VReportMessageDestination(name, fallback), owner_(owner), prefix_(prefix) {
  // If the folder has a default access list, it says who else may read the files. The mode's bits
  // for the group are that list's mask.
  file_.SetSecurityAttributes(VSecurityAttributes(0640));
  // Lost lines are reported as information.
  if (fallback && !fallback->HasTopic(topic::kInformation)) {
    fallback->AddTopic(topic::kInformation, L"Informational");
  }
}

// The folder may be one where users can put links and pipes.
static int OpenOwnFile(const char* path, int flags, mode_t mode) {
  return open(path, flags | O_NOFOLLOW | O_NONBLOCK, mode);
}

bool LogFileDestination::SetLogFolder(const wchar_t* folder) {
  file_.SetOpenFunction(OpenOwnFile);
  return StartWriting(folder, true);
}

bool LogFileDestination::OpenFile(const wchar_t* path) {
  return StartWriting(path, false);
}

// Such a disk doesn't keep the daemon from starting.
static bool IsDiskFullOrReadOnly(int error) {
  return error == ENOSPC || error == EDQUOT || error == EFBIG || error == EROFS;
}

bool LogFileDestination::StartWriting(const wchar_t* path, bool daily) {
  const VSynchLock lock(&lock_);
  daily_ = daily;
  path_ = path;
  failing_ = false;
  opener_ = geteuid();
  return Open() || IsDiskFullOrReadOnly(VGetLastError());
}

void LogFileDestination::SetDaysToKeep(int days) {
  const VSynchLock lock(&lock_);
  daysToKeep_ = days;
  DeleteOldFiles();
}

void LogFileDestination::ResetAfterFork() {
  const VSynchLock lock(&lock_);
  unwritten_.Clear();
}

void LogFileDestination::WriteLine(VTime time, std::wstring line) {
  // Bytes that were no text, and characters that UTF-8 has no form for, must not cost the line.
  std::replace_if(
      line.begin(), line.end(), [](wchar_t ch) { return ch >= 0xD800 && ch <= 0xDFFF; }, L'\xFFFD');
  const VSynchLock lock(&lock_);
  const bool isNewDay = daily_ && lineDates_.Get(time) != date_;
  // The process may be working as a user, who can't open the daemon's files.
  if (file_.IsOpen() && time != lastLook_ && geteuid() == opener_) {
    lastLook_ = time;
    if (isNewDay || HasLostItsName()) file_.Close();
  }
  if (!file_.IsOpen()) {
    Open();
    if (isNewDay) DeleteOldFiles();
  }
  if (file_.IsOpen() && Append(line)) {
    failing_ = false;
  } else {
    unwritten_.Push(std::move(line));
  }
}

VUnicodeString LogFileDestination::GetFilePath() const {
  return daily_ ? VCombinePath(path_, prefix_ + date_ + L".log") : path_;
}

bool LogFileDestination::HasLostItsName() const {
  std::string path;
  struct stat named, opened;
  if (!VFileNameToNative(GetFilePath(), path)) return false;
  const int lastError = VGetLastError();
  const int error = stat(path.c_str(), &named) == 0 ? 0 : errno;
  VSetLastError(lastError);
  if (error != 0) return error == ENOENT;
  return fstat(file_.GetDescriptor(), &opened) == 0 &&
         (named.st_ino != opened.st_ino || named.st_dev != opened.st_dev);
}

bool LogFileDestination::Open() {
  file_.Close();
  if (path_.IsEmpty()) return false;
  date_ = FormatDate(VTime::Now());
  const VUnicodeString path = GetFilePath();
  if (path.length() >= PATH_MAX) {
    VSetLastError(ENAMETOOLONG);
    return Fail(msg::LogPathTooLong);
  }
  if (!file_.Open(path.c_str(), kAppendData, FileDisposition::CreateNew)) {
    if (VGetLastError() != EEXIST) return Fail(msg::LogFileNotCreated);
    if (!file_.Open(path.c_str(), kAppendData, FileDisposition::OpenExisting)) {
      return Fail(msg::LogFileNotOpened);
    }
  }
  return (file_.GetSize() > 0 || BeginFile()) && WriteUnwrittenLines();
}

// At the start of a day several processes find the same file empty. The first to get the lock gives
// it its beginning. The others wait for that, but not for long, as any user who may read the file
// can lock it.
bool LogFileDestination::BeginFile() {
  constexpr int kLongestWaitMs = 100;
  const int descriptor = file_.GetDescriptor();
  for (int i = 0; i < kLongestWaitMs && flock(descriptor, LOCK_EX | LOCK_NB) != 0; ++i) {
    usleep(1000);
  }
  const bool isNew = file_.GetSize() == 0;
  const std::wstring mark = L"\xFEFF";
  if (isNew && !Append(daily_ ? mark + GetHeader() : mark)) return false;
  flock(descriptor, LOCK_UN);
  if (isNew && owner_) owner_->OnLogFileCreated();
  return true;
}

bool LogFileDestination::WriteUnwrittenLines() {
  while (!unwritten_.IsEmpty()) {
    if (!Append(unwritten_.GetOldest())) return false;
    unwritten_.RemoveOldest();
  }
  if (const uint64_t lost = unwritten_.GetLostCount()) {
    VReportMessageParams message(msg::LogLinesLost);
    message.AddFormattedInsert(L"%1!I64u!", lost);
    ReportToFallback(topic::kInformation, message);
  }
  unwritten_.Clear();
  return true;
}

// Writes all of the text or nothing.
bool LogFileDestination::Append(std::wstring_view text) {
  const VString bytes = VUnicodeToUTF8(text);
  size_t written = 0;
  for (size_t count; written < bytes.length(); written += count) {
    if (!file_.Write(bytes.c_str() + written, bytes.length() - written, &count)) break;
  }
  if (written == bytes.length()) return true;

  // A full disk may have taken the start of the line.
  const int error = VGetLastError();
  const int64_t end = file_.Tell();
  if (written > 0 && end == static_cast<int64_t>(file_.GetSize())) {
    [[maybe_unused]] const int result =
        ftruncate(file_.GetDescriptor(), end - static_cast<int64_t>(written));
  }
  VSetLastError(error);
  return Fail(msg::LogFileNotOpened);  // there is no other message for a failed write
}

// Leaves the file closed, so that the next line tries again. Keeps the last error.
bool LogFileDestination::Fail(uint32_t id) {
  const int error = VGetLastError();
  file_.Close();
  if (!std::exchange(failing_, true)) {
    VReportMessageParams message(id);
    message.With(GetFilePath()).AddMessageInsert(static_cast<uint32_t>(error));
    ReportToFallback(topic::kError, message);
  }
  VSetLastError(error);
  return false;
}

// Whether the name is that of a daily log file, and of which day.
static bool ParseFileName(std::wstring_view name, std::wstring_view prefix, VTime* day) {
  constexpr std::wstring_view kDate = L"YYYYMMDD", kExtension = L".log";
  if (name.size() != prefix.size() + kDate.size() + kExtension.size()) return false;
  if (!name.starts_with(prefix) || !name.ends_with(kExtension)) return false;
  const std::wstring date(name.substr(prefix.size(), kDate.size()));
  if (date.find_first_not_of(L"0123456789") != date.npos) return false;
  const long number = wcstol(date.c_str(), nullptr, 10);
  const int year = static_cast<int>(number / 10000);
  const int month = static_cast<int>(number / 100 % 100);
  const int dayOfMonth = static_cast<int>(number % 100);
  *day = VTime(year, month, dayOfMonth, 0, 0, 0);
  return year != 0 && month != 0 && dayOfMonth != 0;
}

// At least as many files stay as there are days to keep. Otherwise a clock that is far ahead for a
// moment would cost the whole log.
void LogFileDestination::DeleteOldFiles() const {
  if (!daily_ || daysToKeep_ <= 0) return;
  VDirectoryIterator entries;
  if (entries.Open(path_.c_str()) != 0) return;
  std::multimap<VTime, VUnicodeString> files;
  for (VUnicodeString name; entries.Next(name);) {
    VTime day;
    if (ParseFileName(name, prefix_, &day)) files.emplace(day, name);
  }
  const VTime oldest = VTime::Now() - VTimeSpan(daysToKeep_, 0, 0, 0);
  size_t left = files.size();
  for (const auto& [day, name] : files) {
    if (day >= oldest || left <= static_cast<size_t>(daysToKeep_)) return;
    VDeleteFile(VCombinePath(path_, name).c_str());
    --left;
  }
}
