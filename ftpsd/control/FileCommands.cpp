// The commands that work on files and directories without a data connection.

#include "ftpsd/control/FtpCommandProcessor.h"
#include "ftpsd/data/FileTransfers.h"
#include "ftpsd/data/TemporaryFailure.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "ftpsd/protocol/Words.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/FolderWait.h"

using namespace SSH2;

// Doubles the path's quotes, for a reply that has the path in quotes (RFC 959).
VString FtpCommandProcessor::QuotePath(const VString& path) const {
  // The conversion comes first, so the quotes are doubled in the text that the client gets: a"b is
  // shown as a""b.
  VString shown = encoding_.PathToUserLocale(path);
  shown.Replace("\"", "\"\"");
  return shown;
}

// ---- Directories. ----

void FtpCommandProcessor::ProcessPwd() {
  VString path;
  if (!GetFiles().GetDefaultDirectory(path)) return Reply(msg::FtpNoCurrentDirectory);
  Reply(msg::FtpCurrentDirectory, QuotePath(path));
}

void FtpCommandProcessor::ProcessCwd() {
  if (argument_.IsEmpty()) return Reply(msg::FtpDirectoryMissing, verb_);
  ChangeDirectory(argument_);
}

void FtpCommandProcessor::ProcessCdup() {
  ChangeDirectory("..");
}

void FtpCommandProcessor::ChangeDirectory(const VString& given) {
  VirtualFileSystem& files = GetFiles();
  VString path = given;
  Status found = files.MakeAbsoluteClientPath(path);
  // Only a path longer than one character is trimmed, so "/pub/" becomes "/pub" but the root "/"
  // doesn't become empty.
  if (path.length() > 1) path.TrimRight('/');
  if (found) found = files.SetDefaultDirectory(path, /*isVirtual=*/true);
  if (IsTemporary(found)) return ReplyFailure(found, msg::FtpDirectoryNotFound);
  // On success the directory is read back, so the reply shows what the file system has set; a
  // refusal shows what the client gave.
  if (!found || !files.GetDefaultDirectory(path)) {
    return Reply(msg::FtpDirectoryNotFound, verb_, encoding_.PathToUserLocale(given));
  }
  Reply(msg::FtpDirectoryChanged, verb_, QuotePath(path));
}

void FtpCommandProcessor::ProcessMkd() {
  // ENAMETOOLONG stands for an invalid name, as in ClientSyntax.h.
  if (argument_.IsEmpty()) return Reply(msg::FtpDirectoryNotMade, Status(ENAMETOOLONG));
  // No other command may run during the wait, since it would overwrite argument_, which
  // MakeDirectory reads afterwards.
  control_->Pause();
  // The client may still be creating the parent folder on another connection.
  AwaitParentFolder(GetFiles(), argument_, [this, control = control_] {
    // The lambda holds its own reference to the connection, so this test works without touching
    // the processor.
    if (control->IsClosing()) return;  // and this object may be gone
    MakeDirectory();
    // Needed after a failure too, or the connection would hand over no further command.
    control->Resume();
  });
}

void FtpCommandProcessor::MakeDirectory() {
  const SftpAttrib attributes;
  const Status status = file_calls::CreateDirectory(GetFiles(), argument_, attributes);
  if (!status) return ReplyFailure(status, msg::FtpDirectoryNotMade);
  // MakeAbsoluteClientPath changes the path it is given, so it gets a copy, and argument_ stays as
  // the client sent it for the reply's log record.
  VString path = argument_;
  // This can't fail, as CreateDirectory has just done it with the same path.
  (void)GetFiles().MakeAbsoluteClientPath(path);
  Reply(msg::FtpDirectoryMade, QuotePath(path));
}

void FtpCommandProcessor::ProcessRmd() {
  if (argument_.IsEmpty()) return Reply(msg::FtpDirectoryNotRemoved, Status(ENOENT));
  ReplyOutcome(file_calls::DeleteDirectory(GetFiles(), argument_), msg::FtpDirectoryRemoved,
               msg::FtpDirectoryNotRemoved);
}

// ---- Names. ----

void FtpCommandProcessor::ProcessDele() {
  if (argument_.IsEmpty()) return Reply(msg::FtpFileNotDeleted, Status(ENOENT));
  std::wstring cause;
  const Status status = file_calls::DeleteFile(GetFiles(), argument_, cause);
  if (status || cause.empty()) {
    return ReplyOutcome(status, msg::FtpFileDeleted, msg::FtpFileNotDeleted);
  }
  // Only the log has the cause: whether the virtual root or the file system refused.
  VReportMessageParams reply(msg::FtpFileNotDeleted);
  AddInsert(reply, status);
  control_->Send(encoding_.FormatReply(reply));
  // The reply has been formatted and sent by now, so the new id and the added cause affect only
  // the log record, which keeps the status as its first insert.
  reply.SetMessageId(msg::FtpFileNotDeletedBecause);
  LogReply(reply.With(cause));
}

void FtpCommandProcessor::ProcessRnfr() {
  SftpAttrib attributes;
  const Status found =
      argument_.IsEmpty() ? Status(ENOENT) : file_calls::Stat(GetFiles(), argument_, attributes);
  if (!found) {
    currentCommand_ = {};  // so that RNTO is refused
    // A lasting failure of whatever kind is reported as ENOENT; a temporary one keeps its status,
    // and ReplyFailure answers it with FtpFileUnavailableNow.
    return ReplyFailure(IsTemporary(found) ? found : Status(ENOENT), msg::FtpNothingToRename);
  }
  renameFrom_ = argument_;
  Reply(msg::FtpRenamePending);
}

void FtpCommandProcessor::ProcessRnto() {
  // OnCommand has moved the last accepted verb here. A second RNTO in a row finds "RNTO" and is
  // refused, while a command that FindRefusal turned down in between doesn't break the pair.
  if (previousCommand_ != "RNFR") return Reply(msg::FtpRenameFromFirst);
  if (argument_.IsEmpty()) return Reply(msg::FtpNotRenamed, Status(ENAMETOOLONG));
  ReplyOutcome(file_calls::Rename(GetFiles(), renameFrom_, argument_, 0), msg::FtpRenamed,
               msg::FtpNotRenamed);
}

// ---- Facts. ----

void FtpCommandProcessor::ProcessSize() {
  SftpAttrib attributes;
  Status status =
      argument_.IsEmpty() ? Status(ENOENT) : file_calls::Stat(GetFiles(), argument_, attributes);
  if (IsDirectory(attributes)) status = Status(ENOENT);
  if (!status) return ReplyFailure(status, msg::FtpSizeFailed);
  uint64_t size = attributes.size;
  // In text mode, GetTextSize replaces the stored size. isText_ starts as true, so this is the
  // case until a command changes it.
  if (isText_) status = GetTextSize(GetFiles(), argument_, size);
  if (!status) return ReplyFailure(status, msg::FtpTextSizeFailed);
  Reply(msg::FtpSize, std::to_string(size));
}

void FtpCommandProcessor::ProcessMdtm() {
  if (argument_.IsEmpty()) return Reply(msg::FtpMdtmInvalid);
  SftpAttrib attributes;
  Status status = file_calls::Stat(GetFiles(), argument_, attributes);
  if (IsDirectory(attributes)) status = Status(ENOENT);  // some clients recognise folders by this
  // Stat can succeed without supplying a time. That counts as a failure here, so an unset
  // modifyTime isn't sent as if it were real.
  if (status && !attributes.Has(sftp_attr::kModifyTime)) status = Status(EOPNOTSUPP);
  if (!status) return ReplyFailure(status, msg::FtpMdtmFailed);
  const std::string time = FormatFactTime(attributes.modifyTime);
  Reply(time.empty() ? msg::FtpMdtmInvalid : msg::FtpModifyTime, time);
}

void FtpCommandProcessor::ProcessMlst() {
  const VString path = argument_.IsEmpty() ? "." : argument_;
  SftpAttrib attributes;
  const Status status = file_calls::Stat(GetFiles(), path, attributes);
  if (!status) return ReplyFailure(status, msg::FtpMlstFailed);
  VString name = path;
  // Without an argument, the entry describes the current directory under its canonical path; a
  // path other than "." is named as the client gave it.
  if (path == ".") (void)file_calls::FindCanonicalPath(GetFiles(), name);
  const VString entry = FormatFactEntry(facts_, attributes, name);
  ReplyLines(msg::FtpFacts, {VString(" ") + encoding_.PathToUserLocale(entry)});
}

void FtpCommandProcessor::ProcessMff() {
  const auto facts = ParseFacts(argument_);
  if (!facts) return Reply(msg::FtpFactsInvalid);
  ModifyFacts(*facts);
}

void FtpCommandProcessor::ProcessMfmt() {
  std::string_view path = argument_;
  // Takes the time off the front and leaves the rest as the path, which may itself have spaces:
  // "20240102030405 my file.txt" leaves "my file.txt". Without a space, an empty text is parsed as
  // the time.
  const auto time = ParseFactTime(TakeUpTo(path, ' ').value_or(""));
  if (!time) return Reply(msg::FtpFactsInvalid);
  ParsedFacts facts;
  facts.given = fact::kModify;
  facts.modifyTime = *time;
  facts.path = VString(path);
  ModifyFacts(facts);
}

void FtpCommandProcessor::ModifyFacts(const ParsedFacts& facts) {
  SftpAttrib attributes;
  if (facts.given & fact::kModify) attributes.SetModifyTime(facts.modifyTime);
  if (facts.modifyTime.nanoseconds != 0) attributes.flags |= sftp_attr::kSubsecondTimes;
  if (facts.given & fact::kUnixMode) attributes.SetPermissions(facts.mode);

  VirtualFileSystem& files = GetFiles();
  VString path = facts.path;
  Status status = files.MakeAbsoluteClientPath(path);
  if (status) status = file_calls::SetStat(files, path, attributes);
  // Reads the attributes back into the same object, so the reply shows what the file system now
  // reports, not what the client asked for. Each step runs only if the one before succeeded.
  if (status) status = file_calls::Stat(files, path, attributes);
  if (!status) return ReplyFailure(status, msg::FtpFactsNotModified);
  path = encoding_.PathToUserLocale(path);
  Reply(msg::FtpFactsModified, FormatFactEntry(facts.given, attributes, path));
}
