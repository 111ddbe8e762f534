#include "server/tervoxd/auth/AutosavedKeys.h"

#include <system_error>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/auth/AuthMessages.h"
#include "server/users/AuthorizedKeys.h"
#include "server/users/PublicKeyFolder.h"
#include "server/users/PublicKeyFolderEditor.h"
#include "server/users/UserPaths.h"

bool IsKeyToBeSaved(const SSH2::PublicKey* key) {
  VUnicodeString value;
  return key && key->GetAttribute(kAutosaveAttribute, value) && value == L"YES";
}

static bool AddKey(const SSH2::PublicKey& key, const VUnicodeString& folder,
                   IClientSession& session, IUser& user, VReportMessageParams& error) try {
  const Impersonator identity(user);
  // The user had no valid key. If there is a file of this name all the same, it was refused because
  // other users could change it, or another session of the user has just saved it. In both cases
  // the new file takes its place.
  VDeleteFile(VCombinePath(folder, GetKeyFileName(key)).c_str());
  PublicKeyFolderEditor editor(folder, session);
  if (editor.AddKey(key)) return true;
  error = editor.GetLogMessage();
  return false;
} catch (const std::system_error& failure) {
  error.Reset(static_cast<uint32_t>(failure.code().value()));
  return false;
}

bool SaveAuthenticatedKey(IClientSession& session, IUser& user) {
  const auto key = user.GetAuthenticatedKey()->Clone();
  key->SetAttribute(kAutosaveAttribute, nullptr);
  const VUnicodeString folder = ExpandUserPath(GetServerConfig()->PublicKeyFolder, user);
  VReportMessageParams error;
  if (!AddKey(*key, folder, session, user, error)) {
    LogForSession(session, topic::kAuthentication, msg::KeyNotAutosaved, user.GetDisplayName(),
                  error.GetSingleLineTextTrimmed());
    return false;
  }
  LogForSession(
      session, topic::kAuthentication, msg::KeyAutosaved,
      key->GetFingerprint(SSH2::FingerprintType::MD5, SSH2::FingerprintEncoding::Hexadecimal),
      user.GetDisplayName());
  return true;
}
