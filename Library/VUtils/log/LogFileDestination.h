#pragma once

#include <optional>

#include "Library/VUtils/log/LineTime.h"
#include "Library/VUtils/log/VCircularStringCache.h"
#include "Library/VUtils/log/VReportMessageDestination.h"
#include "Library/VUtils/system/VCriticalSection.h"
#include "Library/VUtils/system/VFile.h"

// The owner of a log file.
class ILogFileDestinationSink : public IUnknown {
 public:
  // Called once a new file has its header; lines logged from here come right after it.
  virtual void OnLogFileCreated() = 0;
};

// What plain and W3C log files have in common: a file for each day in one folder, in UTF-8. Any
// thread may log, and forked processes write to the same files, a line at a time. Within a second
// after a file was moved or removed, a new one is begun.
//
// Lines that can't be written, because the folder is gone or the disk full, are buffered, up to
// the last hundred, and retried with each new line. The failure is reported once to the fallback,
// another destination such as syslog, and again only after a write has succeeded.
class LogFileDestination : public VReportMessageDestination {
 public:
  // Writes to <folder>/<prefix>20240131.log. False with the cause in the last error when today's
  // file can't be opened, unless the disk is full or read-only.
  bool SetLogFolder(const wchar_t* folder);
  // Writes to this file, which gets no header. No program calls this yet.
  bool OpenFile(const wchar_t* path);
  // Deletes older files of the folder now and whenever a day begins; 0 keeps them all.
  void SetDaysToKeep(int days);
  void ResetAfterFork() override;

 protected:
  // No reference to the owner is held. It and the fallback may be null.
  LogFileDestination(VReportMessageDestination* fallback, const wchar_t* name,
                     ILogFileDestinationSink* owner, const wchar_t* prefix);

  // `line` ends with '\n'. Switches to today's file when the date differs from the open file's.
  void WriteLine(VTime time, std::wstring line);
  bool IsDaily() const { return daily_; }

 private:
  virtual std::wstring GetHeader() const { return {}; }  // of daily files

  static VUnicodeString FormatDate(VTime time);  // as names of daily files have it
  VUnicodeString GetFilePath() const;
  bool StartWriting(const wchar_t* path, bool daily);
  bool Open();
  bool HasLostItsName() const;
  bool BeginFile();
  bool WriteUnwrittenLines();
  bool Append(std::wstring_view text);
  bool Fail(uint32_t id);
  void DeleteOldFiles() const;

  ILogFileDestinationSink* const owner_;
  const VUnicodeString prefix_;
  VCriticalSection lock_;  // guards what follows; the owner logs while it is held
  bool daily_ = false;
  VUnicodeString path_;  // of the folder or the fixed file
  VUnicodeString date_;  // of the daily file opened last
  LineTime<VUnicodeString> lineDates_{FormatDate};
  VFile file_;
  std::optional<VTime> lastLook_;  // at the name of the open file, once a second
  uid_t opener_ = 0;
  int daysToKeep_ = 0;
  VCircularStringCache unwritten_{100};
  bool failing_ = false;
};
