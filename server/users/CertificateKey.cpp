#include "server/users/CertificateKey.h"

#include "server/users/AuthorizedKeys.h"
#include "server/users/CertificateUserMap.h"
#include "server/users/KeyStrength.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"
#include "ssh/keys/SubjectPublicKey.h"

static bool IsAmongUsersKeys(std::unique_ptr<SSH2::PublicKey> key, IClientSession& session) {
  VReportMessageParams result;
  if (!FindAuthorizedKey(session, key, "authentication", result)) return false;
  // FindAuthorizedKey also accepts an unknown key that is to be saved once the user has logged in
  // with the password. That one proves nothing here. A key that is tied to a command or a subsystem
  // of SSH may be used for nothing else.
  VUnicodeString value;
  for (const wchar_t* attribute : {kAutosaveAttribute, L"X-Command", L"X-Subsystem"}) {
    if (key->GetAttribute(attribute, value)) return false;
  }
  return true;
}

bool CheckCertificateKey(std::span<const uint8_t> certificate, IClientSession& session,
                         const VUnicodeString& mapFile) {
  std::unique_ptr<SSH2::PublicKey> key = SSH2::ReadSubjectPublicKey(certificate);
  if (key && !IsKeyStrongEnough(*key, key->GetAlgorithmName(), session)) return false;

  const UserPointer user = session.GetUser();
  const VUnicodeString name = user->GetDisplayName();
  const auto log = [&](const VReportMessageParams& message) {
    LogForUser(*user, name, topic::kAuthentication, message);
  };
  if (mapFile.IsEmpty()) {
    log(MakeSessionMessage(*user, msg::NoCertificateMap, name));
  } else {
    CertificateUserMap map;
    map.Load(mapFile);
    for (const VReportMessageParams& error : map.GetLoadErrors()) {
      log(MakeSessionMessage(*user, msg::CertificateMapNotLoaded, mapFile,
                             error.GetSingleLineTextTrimmed()));
    }
    const VReportMessageParams result = map.Match(certificate, *user);
    if (result == 0) return true;
    log(result);
  }
  return key && IsAmongUsersKeys(std::move(key), session);
}
