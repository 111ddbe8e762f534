/*
 * Tests a key against the configured limits and turns the first one it breaks into a message,
 * which is logged before the key is refused.
 */
#include "server/users/KeyStrength.h"

#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"

static VReportMessageParams FindWeakness(const SSH2::PublicKey& key, const VString& algorithm,
                                         IClientSession& session) {
  const UserPointer user = session.GetUser();
  const uint32_t smallest = session.GetConfig()->PublicKeyTypeRSAMinimumBitSize;
  const auto size = static_cast<uint32_t>(key.GetBitSize());
  // The minimum concerns RSA keys alone and is itself allowed: with 2048, a key of 2047 bits is
  // refused and one of 2048 passes.
  if (key.GetAlgorithmName() == "ssh-rsa" && size < smallest) {
    return MakeSessionMessage(*user, msg::OfferedKeyTooSmall, std::to_string(size), algorithm,
                              std::to_string(smallest));
  }
  if (GetServerConfig()->RejectRSAPublicKeysWithExponent3 && key.HasPublicExponentThree()) {
    return MakeSessionMessage(*user, msg::OfferedKeyHasExponentThree, user->GetDisplayName());
  }
  return VReportMessageParams();
}

bool IsKeyStrongEnough(const SSH2::PublicKey& key, const VString& algorithm,
                       IClientSession& session) {
  const VReportMessageParams weakness = FindWeakness(key, algorithm, session);
  // FindWeakness returns a default message, equal to 0, if it finds nothing.
  if (weakness == 0) return true;
  LogForSession(session, topic::kAuthentication, weakness);
  return false;
}
