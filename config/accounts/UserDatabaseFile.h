#pragma once

#include <sys/stat.h>

#include <chrono>
#include <functional>
#include <memory>
#include <optional>

#include "Library/VUtils/text/VStringArray.h"
#include "config/accounts/UserDatabase.h"

class ReplacementFile;
class VTextFile;

// chmod 0600 and owner root. 0 or an errno.
int SetRootOnlyFilePermissions(const wchar_t* path);

// Functions that the owner of a database may replace. No program does so yet.
struct UserDatabaseSink {
  std::function<int(const wchar_t* path)> setFilePermissions = SetRootOnlyFilePermissions;
  std::function<VSecurityIdentifier()> newSecurityIdentifier = VSecurityIdentifier::NewUnique;
};

// The internal user database and its file. Daemons read the file, and again when it has changed;
// `userloom` edits it. The file is UTF-8 text with a byte-order mark:
//
//   :Version 3
//   name:password hash:identifier:u:full name:identifiers of groups, with commas between them:
//   name::identifier:g:description::
//
// Other lines, such as comments and those with a field too many, are ignored and kept.
//
// A copy of this object is a database of its own: changes in one don't affect the other.
class UserDatabaseFile : public UserDatabase {
 public:
  static constexpr std::chrono::seconds kLongestWait{10};  // for another process to end its edit

  explicit UserDatabaseFile(const UserDatabaseSink& sink = {});

  void SetPath(const VUnicodeString& path);
  const VUnicodeString& GetPath() const { return path_; }

  // While it is off, the database is empty and reads nothing. To read a changed file again, daemons
  // switch it off and on.
  void SetEnabled(bool enabled);
  bool IsEnabled() const { return isEnabled_; }

  // Reads the file. Later calls only repeat the answer, without the error, until the path changes
  // or the database is switched off and on. After a failure the database is empty; `error` is 0 if
  // the database is off or there is no file.
  bool Load(IReportMessageParams& error);
  void Reload();                // no program calls this yet
  bool HasFileChanged() const;  // since it was read or saved

  // Replaces the file as a whole, or leaves it as it was. After UseTemporaryFile, the new content
  // waits in that file until CommitTemporaryFile.
  bool Save(IReportMessageParams& error);
  // Creates an empty file, and sets the path to it. No program calls this yet.
  bool CreateEmptyFile(const VUnicodeString& path);

  // For editing beside other processes: creates the temporary file, which keeps them from editing,
  // then switches the database on and reads it anew. Waits while another process has the temporary
  // file. It is deleted with this object if nothing is committed; one that a killed process has
  // left is taken over.
  bool UseTemporaryFile(IReportMessageParams& error,
                        std::chrono::milliseconds longestWait = kLongestWait);
  VUnicodeString GetTemporaryPath() const;
  bool TemporaryFileExists() const;
  // Replaces the database's file with what Save has written, and lets other processes edit.
  bool CommitTemporaryFile(IReportMessageParams& error);

 private:
  bool Read(IReportMessageParams& error);
  bool ReadEntity(const VArray<VUnicodeString>& fields);
  bool WriteLines(VTextFile& file) const;
  VUnicodeString GetTarget() const;
  bool CreateTemporaryFile(std::chrono::milliseconds longestWait, IReportMessageParams& error);
  bool WriteTemporaryFile(IReportMessageParams& error);

  std::function<int(const wchar_t* path)> setFilePermissions_;
  VUnicodeString path_;
  bool isEnabled_ = true;
  VStringArray otherLines_;            // of the file: what is no user or group
  std::optional<bool> loaded_;         // what Load answered
  std::optional<struct stat> status_;  // of the file that was read or written
  std::shared_ptr<ReplacementFile> temporary_;
  bool isWritten_ = false;  // the temporary file is complete
};
