#include "config/filters/DenyFilterListBase.h"

#include <sstream>
#include <utility>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/system/VFile.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "config/filters/FilterMessages.h"

static bool ReadAll(VFile& file, std::string& contents) {
  contents.reserve(file.GetSize());
  char block[0x10000];
  for (size_t count; file.Read(block, sizeof block, &count); contents.append(block, count)) {
    if (count == 0) return true;
  }
  return false;
}

static bool CanOthersWrite(const struct stat& status) {
  return status.st_uid != 0 || (status.st_mode & (S_IWGRP | S_IWOTH)) != 0;
}

bool DenyFilterListBase::Load(const wchar_t* path) {
  if (!path || !*path) {
    Replace(L"", {}, "");
    Report(topic::kDebug, msg::DenyFileNotEnabled, kind_.name);
    return true;
  }

  VFile file;
  struct stat status;
  if (!file.Open(path, kReadData, FileDisposition::OpenExisting) || !file.GetStatus(&status)) {
    const bool isMissing = VGetLastError() == ENOENT;
    if (isMissing) Replace(L"", {}, "");
    if (!isMissing || std::exchange(missingPath_, path) != path) {
      Report(topic::kWarning, msg::DenyFileNotReadable, kind_.name, path);
    }
    return false;
  }
  missingPath_.Empty();
  const bool isInForce = path_ == path;
  if (isInForce && IsSameVersion(status_, status)) return true;
  if (isInForce && CanOthersWrite(status)) {
    Report(topic::kError, kind_.unsafeFileMessage, path);
    return false;
  }

  std::string contents;
  if (!ReadAll(file, contents)) {
    Report(topic::kWarning, msg::DenyFileNotReadable, kind_.name, path);
    return false;
  }
  for (const int line : Replace(path, status, contents)) {
    Report(topic::kWarning, msg::DenyFileLineNotValid, kind_.name, std::to_string(line));
  }
  if (!IsRootOnly(status)) {
    Report(topic::kWarning, msg::DenyFileOpenToOthers, kind_.capitalizedName, path);
  }
  Report(topic::kDebug, msg::DenyFileLoaded, kind_.name, path);
  return true;
}

// Answers the numbers of the invalid lines.
std::vector<int> DenyFilterListBase::Replace(const wchar_t* path, const struct stat& status,
                                             const std::string& contents) {
  path_ = path;
  status_ = status;
  Clear();

  std::vector<int> invalid;
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  std::istringstream lines(contents);
  if (contents.starts_with(kByteOrderMark)) lines.ignore(kByteOrderMark.size());
  int number = 0;
  for (std::string line; std::getline(lines, line);) {
    ++number;
    if (!ParseLine(line)) invalid.push_back(number);
  }
  return invalid;
}

bool DenyFilterListBase::ParseLine(std::string line) {
  std::erase(line, '\r');
  if (kind_.hasComments) line = line.substr(0, line.find('#'));
  VString entry(line);
  entry.Trim();
  return entry.IsEmpty() || AddEntry(entry);
}

static bool EndsInsideLine(VFile& file) {
  const uint64_t size = file.GetSize();
  char last;
  size_t count;
  return size > 0 && file.ReadAt(&last, 1, size - 1, &count) && count == 1 && last != '\n';
}

bool DenyFilterListBase::AppendBanLine(const VString& entry, const wchar_t* path,
                                       uint32_t failureCount) const {
  if (!VFileStatus(path).Exists()) {
    Report(topic::kInformation, msg::DenyFileMissing, kind_.capitalizedName, path);
  }

  VFile file;
  struct stat status = {};
  file.SetSecurityAttributes(VSecurityAttributes(0600));
  bool isWritten = file.Open(path, kReadData | kAppendData, FileDisposition::OpenAlways);
  if (isWritten) {
    VString line;
    line.FormatMessage("%1%2 # Failure Count: %3!u!, Time: %4\r\n",
                       EndsInsideLine(file) ? "\r\n" : "", entry, failureCount,
                       VTime::Now().Format(L"%m-%d-%Y/%H:%M:%S"));
    isWritten = file.WriteAll(line.c_str(), line.length());
  }
  if (!isWritten) {
    Report(topic::kInformation, msg::FileNotWritable, path,
           std::wstring(L"Deny ") + kind_.capitalizedName);
    return false;
  }
  if (file.GetStatus(&status) && !CanOthersWrite(status)) return true;
  Report(topic::kError, kind_.unsafeFileMessage, path);
  return false;
}
