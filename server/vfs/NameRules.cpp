/*
 * Judges the name that VSplitPath takes from a path against the lists in the session's
 * configuration. A refusal is logged in detail as a debug message, while the caller gets a shorter
 * answer. An empty Status lets the name pass.
 */
#include "server/vfs/NameRules.h"

#include <cerrno>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/SessionLog.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"

static VReportMessageParams MakeRefusal(const IClientSession& session, uint32_t id,
                                        uint32_t operation) {
  VReportMessageParams refusal = MakeSessionMessage(session, id);
  refusal.AddMessageInsert(operation);
  return refusal;
}

Status CheckExtension(const IClientSession& session, const VString& path, uint32_t operation) {
  const auto config = session.GetConfig();
  const ExtensionList& denied = config->FileExtensionsDenied;
  const ExtensionList& allowed = config->FileExtensionsAllowed;
  // This is more than a shortcut: with nothing denied, the test below refuses whatever the allowed
  // list lacks, so two empty lists would refuse every extension.
  if (denied.IsEmpty() && allowed.IsEmpty()) return {};

  VString name;
  VSplitPath(path, name);
  const std::string_view extension = VGetExtension(name, /*withDot=*/false);
  // If there is a list of denied extensions, the list of allowed ones doesn't count.
  const bool isRefused =
      denied.IsEmpty() ? !allowed.Contains(extension) : denied.Contains(extension);
  // With exe denied and txt allowed, a pdf passes, since only the denied list is asked. With
  // nothing denied, the same pdf is refused.
  if (!isRefused) return {};

  LogForSession(
      session, topic::kDebug,
      MakeRefusal(session, denied.IsEmpty() ? msg::ExtensionNotAllowed : msg::ExtensionDenied,
                  operation)
          .With(PathToText(VString(extension)))
          .With(PathToText(denied.IsEmpty() ? allowed.Join() : denied.Join())));
  return Status(EACCES);
}

Status CheckCharacters(const IClientSession& session, const VString& path, uint32_t operation) {
  const auto config = session.GetConfig();
  const EncodedCharacterList& restricted = config->InvalidFilepathCharacters;
  VString name;
  VSplitPath(path, name);
  VUnicodeString character;
  // The list holds bytes as clients send them, so the name is searched in that form.
  if (!restricted.FindFirstIn(ToPeerPath(name), character)) return {};

  LogForSession(session, topic::kDebug,
                MakeRefusal(session, msg::CharacterRejected, operation)
                    .With(character)
                    .With(restricted.JoinDisplayForms()));
  // The returned message names only the operation. The character that was found and the whole list
  // go to the log alone.
  VReportMessageParams refusal(msg::RestrictedCharacter);
  refusal.AddMessageInsert(operation);
  return Status(refusal);
}

Status CheckFileName(const IClientSession& session, const VString& path, uint32_t operation) {
  const Status status = CheckExtension(session, path, operation);
  // A Status is true on success, so characters are checked only once the extension has passed, and
  // the first refusal is the one returned.
  return status ? CheckCharacters(session, path, operation) : status;
}

bool HasNameRules(const IClientSession& session) {
  const auto config = session.GetConfig();
  return !config->FileExtensionsDenied->IsEmpty() || !config->FileExtensionsAllowed->IsEmpty() ||
         !config->InvalidFilepathCharacters->JoinDisplayForms().IsEmpty();
}
