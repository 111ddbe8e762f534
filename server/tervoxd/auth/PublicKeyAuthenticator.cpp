/*
 * Decides whether a client may log in with a key. Authenticate reads the algorithm and the key,
 * and ReadKey and Authorize check them against the configuration and the user's stored keys. An
 * unsigned request is then answered with a message, while a signed one goes on to Verify, and the
 * key is handed to the user on success. Verify also notes the announced and the used algorithm,
 * which IsAllowedFor needs when it repeats the checks under the user's own configuration.
 */
#include "server/tervoxd/auth/PublicKeyAuthenticator.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/tervoxd/auth/AuthMessages.h"
#include "server/tervoxd/auth/AuthenticatorRegistry.h"
#include "server/tervoxd/auth/AutosavedKeys.h"
#include "server/users/AuthorizedKeys.h"
#include "server/users/CutForLog.h"
#include "server/users/KeyStrength.h"
#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/UserauthMessages.h"
#include "ssh/transport/KexNegotiation.h"

using SSH2::MakePrintable;
using SSH2::PublicKey;
using SSH2::SSHPacket;

// ---- What the configuration says of algorithms. ----

static bool IsListed(const VString& algorithm, const KovelConfig& config) {
  return SSH2::HasAlgorithm(VString(config.PublicKeyAlgorithms), algorithm);
}

static bool IsSupported(const VString& algorithm, const KovelConfig& config) {
  const auto sshRsa = config.AllowSHA1AlgorithmsForRSAKeys ? SSH::SshRsa::Allow : SSH::SshRsa::Drop;
  // The single name is treated as a list and intersected with the server's table, so an empty
  // result means that the algorithm can't be used.
  return !SSH::IntersectAlgorithmList(algorithm, SSH2::GetAlgorithmTables().serverUserKey, sshRsa)
              .IsEmpty();
}

// ---- The request. ----

void PublicKeyAuthenticator::Authenticate(SSHPacket& request, IUser& user) {
  bool isSigned = false;
  VString algorithm;
  SSHPacket::Bytes blob;
  if (!request.GetBoolean(&isSigned) || !request.GetString(algorithm) ||
      !request.GetStringInPlace(&blob)) {
    Log(msg::OfferedKeyNotValid, user.GetDisplayName(),
        VReportMessageParams(msg::ParameterIncorrect).GetSingleLineTextTrimmed());
    return service_.AuthenticationFailed(*this, /*countFailure=*/true);
  }
  KeyPointer key = ReadKey(algorithm, blob, user);
  // Only a signed request is an attempt to log in, so only its refusal counts.
  if (!key) return service_.AuthenticationFailed(*this, /*countFailure=*/isSigned);
  if (!Authorize(key, algorithm, isSigned, user)) {
    return service_.AuthenticationFailed(*this, /*countFailure=*/isSigned);
  }

  // This is no verdict. Nothing is kept from the question either, so a signed request for the same
  // key goes through all the checks again.
  if (!isSigned) {
    const auto answer = SSHPacket::Message(SSH2::SSH_MSG_USERAUTH_PK_OK);
    answer->PutString(algorithm);
    answer->PutString(blob);
    return service_.GetPacketPump().SendPacket(answer);
  }
  if (!Verify(*key, algorithm, request)) {
    Log(msg::SignatureNotVerified, key->GetLastError().GetSingleLineTextTrimmed());
    return service_.AuthenticationFailed(*this, /*countFailure=*/true);
  }
  // Handed over before the success is reported, because IsAllowedFor takes the key from the user.
  user.SetAuthenticatedKey(std::move(key));
  service_.AuthenticationSucceeded(*this);
}

bool PublicKeyAuthenticator::IsAllowedFor(IUser& user) const {
  const PublicKey& key = *user.GetAuthenticatedKey();
  const auto isAllowed = [&](const VString& algorithm) {
    return IsTypeAllowed(algorithm, user) && IsTypeSupported(algorithm, key, user);
  };
  // Both names must pass. If a client announced "rsa-sha2-256" but signed with SHA-1, announced_
  // is "rsa-sha2-256" and used_ is "ssh-rsa", and a user's configuration that lists only the first
  // refuses the log-in.
  return isAllowed(announced_) && isAllowed(used_) &&
         IsKeyStrongEnough(key, announced_, GetSession());
}

// ---- The key. ----

bool PublicKeyAuthenticator::IsTypeAllowed(const VString& algorithm, IUser& user) const {
  if (IsListed(algorithm, *GetSession().GetConfig())) return true;
  // The name is whatever the client sent and has passed no check yet, so it is shortened and made
  // printable for the log.
  Log(msg::OfferedKeyTypeDisallowed, user.GetDisplayName(), MakePrintable(CutForLog(algorithm)));
  return false;
}

bool PublicKeyAuthenticator::IsTypeSupported(const VString& algorithm, const PublicKey& key,
                                             IUser& user) const {
  if (IsSupported(algorithm, *GetSession().GetConfig())) return true;
  Log(msg::OfferedKeyTypeNotSupported, user.GetDisplayName(), key.GetAlgorithmName());
  return false;
}

PublicKeyAuthenticator::KeyPointer PublicKeyAuthenticator::ReadKey(const VString& algorithm,
                                                                   SSHPacket::Bytes blob,
                                                                   IUser& user) const {
  if (!IsTypeAllowed(algorithm, user)) return nullptr;
  const VUnicodeString name = user.GetDisplayName();
  KeyPointer key = SSH2::CreatePublicKey(algorithm.c_str());
  if (!key) {
    Log(msg::OfferedKeyTypeNotSupported, name, MakePrintable(algorithm));
    return nullptr;
  }
  key->SetCompatibilityFlags(service_.GetPacketPump().GetCapabilities());
  SSHPacket packet = SSHPacket::View(blob);
  if (!key->ImportBlob(packet)) {
    Log(msg::OfferedKeyNotValid, name, key->GetLastError().GetSingleLineTextTrimmed());
    return nullptr;
  }
  return IsKeyStrongEnough(*key, algorithm, GetSession()) ? std::move(key) : nullptr;
}

bool PublicKeyAuthenticator::Authorize(KeyPointer& key, const VString& algorithm, bool isSigned,
                                       IUser& user) const {
  const auto config = GetSession().GetConfig();
  if (!IsTypeSupported(algorithm, *key, user)) return false;
  Log(isSigned ? msg::SignedKeyReceived : msg::UnsignedKeyReceived,
      std::to_string(key->GetBitSize()), key->GetAlgorithmName(),
      key->GetFingerprint(SSH2::FingerprintType::MD5, SSH2::FingerprintEncoding::Hexadecimal));
  if (!user.Exists()) {
    Log(msg::OwnerOfKeyNotFound, user.GetDisplayName());
    return false;
  }
  VReportMessageParams result;
  // The key is passed by reference and may be replaced by the user's stored one, so the signature
  // is later verified with the key that comes back from here.
  if (!FindAuthorizedKey(GetSession(), key, "authentication", result)) return false;
  // A new key is saved only once the user has also given the password.
  return !IsKeyToBeSaved(key.get()) || IsMethodAllowed("password", *config);
}

static bool IsSignedWith(const VString& algorithm, SSHPacket::Bytes signature) {
  SSHPacket packet = SSHPacket::View(signature);
  const SSH2::SSHPacketNoThrowScope noThrow(packet);
  VString name;
  // A signature starts with the name of its algorithm. If that can't be read, the result is false,
  // and Verify goes by the announced algorithm.
  return packet.GetString(name) && name == algorithm;
}

// The signature covers the session's identifier and the request up to the signature itself.
bool PublicKeyAuthenticator::Verify(PublicKey& key, const VString& algorithm, SSHPacket& request) {
  SSHPacket data;
  data.PutString(service_.GetPacketPump().GetSessionId());
  // Must come before the signature is read, as the read position now marks the end of the signed
  // part. Reading first would move it, and the signature would be included in the data that it
  // covers.
  data.PutBytes(request.GetView().first(request.GetReadPosition()));
  SSHPacket::Bytes signature;
  request.GetStringInPlace(&signature);

  // Some clients sign with SHA-1, whatever algorithm they announce. The server accepts that if the
  // configuration allows "ssh-rsa".
  static const VString kSshRsa = "ssh-rsa";
  const auto config = GetSession().GetConfig();
  // The exception is narrow: the key must be an RSA key, the signature must itself name "ssh-rsa",
  // and the configuration must both list and support that algorithm. Otherwise the signature is
  // checked with the announced algorithm, and a SHA-1 signature under another name doesn't pass as
  // such.
  const bool isSha1 = key.GetAlgorithmName() == kSshRsa && IsSignedWith(kSshRsa, signature) &&
                      IsListed(kSshRsa, *config) && IsSupported(kSshRsa, *config);
  announced_ = algorithm;
  used_ = isSha1 ? kSshRsa : algorithm;
  key.SetSignatureAlgorithm(used_.c_str());

  if (key.Verify(data.GetView(), signature)) return true;
  // Only a signature that doesn't match is worth a second try; other errors are final. PutString
  // wrote a four-byte length first, so with an identifier of 32 bytes the data starts with 00 00
  // 00 20, and the second try starts at offset 4, with the identifier itself.
  if (key.GetLastError() != msg::SignatureInvalid) return false;
  // Some clients sign without the length that precedes the session's identifier.
  return key.Verify(data.GetView().subspan(sizeof(uint32_t)), signature);
}
