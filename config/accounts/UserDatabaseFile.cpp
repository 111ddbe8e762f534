/*
 * Stores a UserDatabase in a text file with one colon-separated line for each user or group,
 * behind a version line. Load reads the file once and remembers the result in loaded_; lines that
 * Read can't use wait in otherLines_ and are written back. Saving fills a temporary file beside
 * the target, which then replaces it. Save does all of that alone, unless UseTemporaryFile came
 * first: then Save only writes, and CommitTemporaryFile must follow. status_ describes the file as
 * last read or written, and HasFileChanged compares the present one with it.
 */
#include "config/accounts/UserDatabaseFile.h"

#include <unistd.h>

#include <filesystem>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/system/VTextFile.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/NumberText.h"
#include "Library/VUtils/text/Tokenize.h"
#include "config/accounts/AccountMessages.h"
#include "config/accounts/ReplacementFile.h"

static constexpr int kVersion = 3;
// Name, hash, identifier, type, text, groups, and an empty field after the last colon. Both
// FormatLine functions must produce exactly this many, or Read won't take the line for an entity.
static constexpr size_t kFields = 7;

// Returns 0, or the error of the first step that failed. Giving a file to user 0 normally takes
// root's rights, so for other callers this fails.
int SetRootOnlyFilePermissions(const wchar_t* path) {
  if (const int error = RestrictFileAccess(path)) return error;
  std::string native;
  const bool isOwnedByRoot =
      VFileNameToNative(path, native) &&
      Retry([&] { return chown(native.c_str(), 0, VSecurityAttributes::kKeepGroup); }) == 0;
  return isOwnedByRoot ? 0 : VGetLastError();
}

UserDatabaseFile::UserDatabaseFile(const UserDatabaseSink& sink)
    : UserDatabase(sink.newSecurityIdentifier), setFilePermissions_(sink.setFilePermissions) {}

// Only a different path makes the next Load read again. Until then the old content stays in
// memory.
void UserDatabaseFile::SetPath(const VUnicodeString& path) {
  if (path != path_) loaded_.reset();
  path_ = path;
}

// Enabling reads nothing by itself. Disabling drops the content and the remembered result, so the
// first Load after enabling reads the file afresh.
void UserDatabaseFile::SetEnabled(bool enabled) {
  isEnabled_ = enabled;
  if (enabled) return;
  Clear();
  loaded_.reset();
  status_.reset();  // the file counts as changed from now on
}

// ---- Reading ----

bool UserDatabaseFile::Load(IReportMessageParams& error) {
  error.Reset(0);
  if (!isEnabled_) return false;
  // A failure is remembered as well: later calls return false without reading, and with message 0
  // instead of the reason, until something resets loaded_.
  if (!loaded_) loaded_ = Read(error);
  return *loaded_;
}

void UserDatabaseFile::Reload() {
  loaded_.reset();
  VReportMessageParams ignored;
  Load(ignored);
}

static bool Fail(IReportMessageParams& error, uint32_t id) {
  error.Reset(id);
  return false;
}

// Files of the oldest kind have no version line.
static bool IsVersionSupported(const VArray<VUnicodeString>& firstLine,
                               IReportMessageParams& error) {
  // «:Version 3» splits into an empty field and «Version 3», which makes two. Any other count
  // means that the file begins with an entity.
  if (firstLine.GetCount() != 2) return true;
  VArray<VUnicodeString> words;
  VSplitString(firstLine[1].c_str(), words, L' ');
  uint32_t version = 0;
  if (words.GetCount() == 2 && words[0].CompareNoCase(L"Version") == 0 &&
      VParseUInt32(words[1].c_str(), &version) && (version == 2 || version == kVersion)) {
    return true;
  }
  error.Reset(msg::UserDatabaseVersionUnsupported);
  error.AddInsert(firstLine[1].c_str());
  return false;
}

bool UserDatabaseFile::Read(IReportMessageParams& error) {
  Clear();
  otherLines_.RemoveAll();
  // Must come after Clear, which sets it.
  isModified_ = false;
  status_.reset();
  if (path_.IsEmpty()) return false;

  VTextFile file;
  if (!file.Open(path_.c_str(), kGenericRead, FileDisposition::OpenExisting)) {
    const int cause = VGetLastError();
    // A file that doesn't exist gives false with message 0. UseTemporaryFile tells by this that it
    // may start a new database.
    return Fail(error, cause == ENOENT || cause == ENOTDIR ? 0 : cause);
  }
  // The status of the open file, as another file may replace it at any time.
  struct stat status;
  if (file.GetStatus(&status)) status_ = status;

  VUnicodeString line;
  for (bool isFirst = true; file.ReadLine(line); isFirst = false) {
    // Only the copy is trimmed and split. `line` stays untouched, so that a line that can't be
    // used is written back exactly as it was read.
    VUnicodeString text = line;
    text.TrimLeft();
    VArray<VUnicodeString> fields;
    VSplitString(text.c_str(), fields, L':');
    // status_ is kept here, unlike after a read error below: the file counts as unchanged until
    // someone replaces or edits it.
    if (isFirst && !IsVersionSupported(fields, error)) return false;
    const bool isVersion = isFirst && fields.GetCount() == 2;
    if (isVersion || text.IsEmpty()) continue;
    // ReadEntity indexes the fields without checking, so the count has to be tested first.
    if (fields.GetCount() != kFields || !ReadEntity(fields)) otherLines_.Add(line);
  }
  // ReadLine returns false at the end and on an error alike, and only the last error tells them
  // apart. After a real error the part already read is dropped, so that it isn't taken for the
  // whole database.
  if (const int cause = VGetLastError(); cause != static_cast<int>(msg::EndOfFile)) {
    Clear();
    isModified_ = false;
    status_.reset();  // so the file counts as changed, and is read again
    return Fail(error, cause);
  }
  // One of the lines that can't be read may be a group, whose members must stay in it.
  if (otherLines_.IsEmpty()) RemoveUnknownGroups();
  return true;
}

// False for an invalid line, which Read keeps.
bool UserDatabaseFile::ReadEntity(const VArray<VUnicodeString>& fields) {
  // «bob:H:I:u:Bob:G1,G2:» gives name «bob», hash «H», identifier «I», type «u», text «Bob», and
  // «G1,G2» in fields[5].
  const VUnicodeString &name = fields[0], &hash = fields[1], &type = fields[3], &text = fields[4];
  const VSecurityIdentifier identifier(fields[2]);
  // Refusing the built-in name keeps a file from replacing that group through Enter. Of two other
  // lines with the same name, the later one wins.
  if (identifier.IsAbsent() || IsAllUsersGroupName(name)) return false;

  VReportMessageParams ignored;
  if (type.CompareNoCase(L"g") == 0) {
    UserDatabaseGroup group;
    if (!group.SetName(name, ignored, TextRules::Existing)) return false;
    // Can't be refused: existing texts may hold anything but a colon, and the line was split at
    // the colons.
    group.SetDescription(text, ignored, TextRules::Existing);
    group.SetSecurityIdentifier(identifier);
    Enter(group);
    return true;
  }
  // An empty type means a user. A user without a hash is not accepted, and its line is kept as it
  // is.
  if ((!type.IsEmpty() && type.CompareNoCase(L"u") != 0) || hash.IsEmpty()) return false;
  UserDatabaseUser user;
  if (!user.SetName(name, ignored, TextRules::Existing)) return false;
  user.SetFullName(text, ignored, TextRules::Existing);
  user.SetPasswordHash(hash);
  user.SetSecurityIdentifier(identifier);
  // The file leaves this membership out, so it is restored here for each user.
  user.AddGroup(GetAllUsersGroup().GetSecurityIdentifier());
  VArray<VUnicodeString> groups;
  VSplitString(fields[5].c_str(), groups, L',');
  for (const VUnicodeString& group : groups) user.AddGroup(VSecurityIdentifier(group));
  Enter(user);
  return true;
}

bool UserDatabaseFile::HasFileChanged() const {
  const VFileStatus present(path_.c_str());
  // If the file or status_ is missing, only one of them being there is a change: a file that has
  // gone or newly appeared counts, one that was absent then and now doesn't.
  if (!present.Exists() || !status_) return present.Exists() != status_.has_value();
  return !IsSameVersion(present.GetStat(), *status_);
}

// ---- Writing ----

static VUnicodeString FormatLine(const UserDatabaseUser& user, const VSecurityIdentifier& builtIn) {
  VArray<VUnicodeString> groups;
  for (const VSecurityIdentifier& group : user.GetGroups()) {
    // ReadEntity adds the built-in group by itself.
    if (group != builtIn) groups.Add(group.GetText());
  }
  // The line holds the password hash, so it gets the same string mode as the hash has in
  // UserDatabaseUser.
  VUnicodeString line(L"", StringMode::Secure);
  line.FormatMessage(L"%1:%2:%3:u:%4:%5:", user.GetName(), user.GetPasswordHash(),
                     user.GetSecurityIdentifier().GetText(), user.GetFullName(),
                     VJoinStrings(groups, L","));
  return line;
}

// Groups have no hash and no groups of their own. Those fields stay empty but keep their colons,
// as in «ops::I:g:Text::», to make up kFields.
static VUnicodeString FormatLine(const UserDatabaseGroup& group) {
  VUnicodeString line;
  line.FormatMessage(L"%1::%2:g:%3::", group.GetName(), group.GetSecurityIdentifier().GetText(),
                     group.GetDescription());
  return line;
}

bool UserDatabaseFile::WriteLines(VTextFile& file) const {
  const UserDatabaseGroup& builtIn = GetAllUsersGroup();
  if (!file.WriteLineFormat(L":Version %1!d!", kVersion)) return false;
  for (const UserDatabaseEntity* entity : GetEntities()) {
    // Comparing addresses works because both pointers lead to the same entry of the map.
    if (entity == &builtIn) continue;
    const VUnicodeString line = entity->IsUser()
                                    ? FormatLine(static_cast<const UserDatabaseUser&>(*entity),
                                                 builtIn.GetSecurityIdentifier())
                                    : FormatLine(static_cast<const UserDatabaseGroup&>(*entity));
    if (!file.WriteLine(line)) return false;
  }
  for (const VUnicodeString& line : otherLines_) {
    if (!file.WriteLine(line)) return false;
  }
  // The content must be on the disk before the file takes the target's name. Otherwise a crash
  // soon after could leave an incomplete database there.
  return fsync(file.GetDescriptor()) == 0;
}

bool UserDatabaseFile::Save(IReportMessageParams& error) {
  error.Reset(0);
  const bool isHeld = temporary_ != nullptr;  // since UseTemporaryFile
  if (!isHeld && !CreateTemporaryFile(kLongestWait, error)) return false;
  const bool isSaved = WriteTemporaryFile(error) && (isHeld || CommitTemporaryFile(error));
  // Also after a failure, which deletes the temporary file and lets other processes go on.
  if (!isHeld) temporary_.reset();
  if (isSaved) isModified_ = false;
  return isSaved;
}

bool UserDatabaseFile::CreateTemporaryFile(std::chrono::milliseconds longestWait,
                                           IReportMessageParams& error) {
  if (path_.IsEmpty()) return Fail(error, msg::UserDatabaseUnnamed);
  auto file = std::make_shared<ReplacementFile>(GetTemporaryPath());
  if (!file->Create(longestWait)) {
    error.Reset(msg::FileNotWritable);
    error.AddInsert(file->GetPath().c_str());
    error.AddInsert(L"User Database");
    return false;
  }
  // Done while the file is still empty, so no hash is ever in it under other permissions. On
  // failure the local pointer deletes the file, and temporary_ stays unset.
  if (const int cause = setFilePermissions_(file->GetPath().c_str())) return Fail(error, cause);
  temporary_ = std::move(file);
  isWritten_ = false;
  return true;
}

// Needs temporary_. isWritten_ is false until the end, so that CommitTemporaryFile refuses a file
// that was written only in part.
bool UserDatabaseFile::WriteTemporaryFile(IReportMessageParams& error) {
  isWritten_ = false;
  VTextFile file;
  file.SetEncoding(TextEncoding::UTF8);
  file.SetLineEnd(LineEnd::Lf);
  struct stat status;
  file.AttachDescriptor(temporary_->Reopen());
  // While the file is held, Save may run more than once. Without Truncate, a shorter content would
  // leave the tail of the longer one behind it.
  if (!file.IsOpen() || !file.Truncate() || !WriteLines(file) || !file.GetStatus(&status)) {
    return Fail(error, VGetLastError());
  }
  // The moved file is still this one, so our own saving doesn't look like a change by others.
  // Between Save and CommitTemporaryFile, however, HasFileChanged compares it with the old target
  // and returns true.
  status_ = status;
  isWritten_ = true;
  return true;
}

// Takes the temporary file before reading, so no other process that uses it can change the target
// between this reading and the commit. Changes in memory that weren't saved are lost, because the
// content is read anew.
bool UserDatabaseFile::UseTemporaryFile(IReportMessageParams& error,
                                        std::chrono::milliseconds longestWait) {
  if (!CreateTemporaryFile(longestWait, error)) return false;
  isEnabled_ = true;
  loaded_.reset();
  if (Load(error) || error.GetMessageId() == 0) return true;
  temporary_.reset();  // saving would lose all that couldn't be read
  return false;
}

// If the path is a link, the file that it leads to is replaced, and the link stays. The temporary
// file lies beside that file, so that a process that edits it by another path waits, too.
VUnicodeString UserDatabaseFile::GetTarget() const {
  std::string native;
  if (!VFileNameToNative(path_.c_str(), native)) return path_;
  std::filesystem::path target(native);
  std::error_code error;
  // The limit ends the loop when links lead in a circle.
  for (int i = 0; i < kMostLinks; ++i) {
    const std::filesystem::path next = std::filesystem::read_symlink(target, error);
    if (error) break;
    // A relative link counts from the folder of the link: «/a/users» leading to «../b/users» gives
    // «/a/../b/users». An absolute one replaces the whole path, which is how the operator works.
    target = target.parent_path() / next;
  }
  return VFileNameFromNative(target.string());
}

// All processes must arrive at the same name, since they wait for each other on this file.
VUnicodeString UserDatabaseFile::GetTemporaryPath() const {
  return GetTarget() + L".tx_temp";
}

// Also true for a file left behind by a killed process, so it doesn't prove that someone is
// writing.
bool UserDatabaseFile::TemporaryFileExists() const {
  return VFileStatus(GetTemporaryPath().c_str()).Exists();
}

bool UserDatabaseFile::CommitTemporaryFile(IReportMessageParams& error) {
  error.Reset(0);
  if (!temporary_) return true;  // without UseTemporaryFile, Save has replaced the file
  if (isWritten_ && temporary_->MoveTo(GetTarget())) {
    temporary_.reset();
    return true;
  }
  // ECANCELED means that no successful Save came before. temporary_ is kept after a failure, so
  // the caller can save or commit again.
  const int cause = isWritten_ ? VGetLastError() : ECANCELED;
  error.Reset(msg::UserDatabaseNotMoved);
  error.AddInsert(VReportMessageParams(cause).GetSingleLineTextTrimmed());
  return false;
}

// Writes to the path directly, without a temporary file, and empties a file that is already there.
// The mode 0600 applies only to a newly created file, hence RestrictFileAccess for an existing
// one. Entities in memory stay until the next Load, which accepts an empty file as a database
// without accounts.
bool UserDatabaseFile::CreateEmptyFile(const VUnicodeString& path) {
  SetPath(path);
  VFile file;
  file.SetSecurityAttributes(VSecurityAttributes(0600));
  struct stat status;
  if (!file.Open(path.c_str(), kGenericWrite, FileDisposition::CreateAlways) ||
      RestrictFileAccess(path.c_str()) != 0 || !file.GetStatus(&status)) {
    return false;
  }
  status_ = status;
  return true;
}
