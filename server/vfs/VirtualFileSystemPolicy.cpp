#include <cerrno>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "server/interfaces/SessionLog.h"
#include "server/vfs/PathWalk.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// Which names may be created, whatever the user's rights are. Without a rule, all that the system
// takes. Rules for every name are in CheckCharacters, rules for files in CheckExtension.
// HasNameRules tells whether there are any.
//
// A rule about the data itself has to be checked in IFileHandle::Write, in SetStat of an open file
// (FileSystemHandle) and of a path (VirtualFileSystem), which may change the size, and in
// CopyOpenFile. If a file is opened to append, the offset given to Write says nothing: clients send
// what they like, and the data goes to the end.

static VReportMessageParams MakeRefusal(const IClientSession& session, uint32_t id,
                                        uint32_t operation) {
  VReportMessageParams refusal = MakeSessionMessage(session, id);
  refusal.AddMessageInsert(operation);
  return refusal;
}

Status VirtualFileSystem::CheckExtension(const VString& path, uint32_t operation) const {
  const auto config = session_.GetConfig();
  const ExtensionList& denied = config->FileExtensionsDenied;
  const ExtensionList& allowed = config->FileExtensionsAllowed;
  if (denied.IsEmpty() && allowed.IsEmpty()) return {};

  VString name;
  VSplitPath(path, name);
  const std::string_view extension = VGetExtension(name, /*withDot=*/false);
  // If there is a list of denied extensions, the list of allowed ones doesn't count.
  const bool isRefused =
      denied.IsEmpty() ? !allowed.Contains(extension) : denied.Contains(extension);
  if (!isRefused) return {};

  LogForSession(
      session_, topic::kDebug,
      MakeRefusal(session_, denied.IsEmpty() ? msg::ExtensionNotAllowed : msg::ExtensionDenied,
                  operation)
          .With(PathToText(VString(extension)))
          .With(PathToText(denied.IsEmpty() ? allowed.Join() : denied.Join())));
  return Status(EACCES);
}

Status VirtualFileSystem::CheckCharacters(const VString& path, uint32_t operation) const {
  const auto config = session_.GetConfig();
  const EncodedCharacterList& restricted = config->InvalidFilepathCharacters;
  VString name;
  VSplitPath(path, name);
  VUnicodeString character;
  // The list holds bytes as clients send them, so the name is searched in that form.
  if (!restricted.FindFirstIn(ToPeerPath(name), character)) return {};

  LogForSession(session_, topic::kDebug,
                MakeRefusal(session_, msg::CharacterRejected, operation)
                    .With(character)
                    .With(restricted.JoinDisplayForms()));
  VReportMessageParams refusal(msg::RestrictedCharacter);
  refusal.AddMessageInsert(operation);
  return Status(refusal);
}

Status VirtualFileSystem::CheckNewName(const VString& path, uint32_t operation) const {
  const Status status = CheckExtension(path, operation);
  return status ? CheckCharacters(path, operation) : status;
}

bool VirtualFileSystem::HasNameRules() const {
  const auto config = session_.GetConfig();
  return !config->FileExtensionsDenied->IsEmpty() || !config->FileExtensionsAllowed->IsEmpty() ||
         !config->InvalidFilepathCharacters->JoinDisplayForms().IsEmpty();
}

// Checks a file that is opened by a path whose last name may be a link: both the name that the
// client gave and the one that is really opened, which is left in `at.target`. Within roots it is
// there already.
Status VirtualFileSystem::CheckFileName(RealPath& at, uint32_t operation) const {
  if (!HasNameRules()) return {};
  Status status = CheckNewName(at.path, operation);
  if (status && isUnrestricted_ && IsLocal(at)) status = ResolveLastName(at);
  return status ? CheckNewName(at.GetTarget(), operation) : status;
}

// As open(2) with O_CREAT does, also follows a link to a file that doesn't exist yet.
Status VirtualFileSystem::ResolveLastName(RealPath& at) const {
  PathWalk walk(at.path);
  walk.FollowAll();
  if (walk.GetError() != 0 && !walk.IsLastNameMissing()) return Status(walk.GetError());
  at.target = walk.GetPath();
  return {};
}
