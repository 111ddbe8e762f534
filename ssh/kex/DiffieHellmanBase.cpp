/*
 * Carries out the part of a signed Diffie-Hellman exchange that follows the choice of a group. The
 * client sends its value with SendPublicValue and handles the answer in TakeReply, while the
 * server does its whole share in AnswerPublicValue. Both append the client's value to exchanged_
 * before the server's, so that they hash the same bytes. A derived class has to call SetAgreement
 * before any of this.
 */
#include "ssh/kex/DiffieHellmanBase.h"

#include <string>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/RandomSource.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/transport/HostKeys.h"

namespace SSH2 {
namespace {

// The name inside the blob of a key that signs with `algorithm`: RSA keys have one name, whatever
// the signature's hash.
std::string GetKeyType(std::string_view algorithm) {
  if (!algorithm.starts_with("rsa-sha2-")) return std::string(algorithm);
  // The ending that marks a certificate is put back behind the new name, so a certificate's type
  // stays one. A plain rsa-sha2-256 becomes ssh-rsa.
  const size_t plainLength = CutCertificateEnding(algorithm).size();
  return "ssh-rsa" + std::string(algorithm.substr(plainLength));
}

bool IsTooShort(const PublicKey& key) {
  constexpr int kFewestBits = 1024;
  const VString name = key.GetPlainKey().GetAlgorithmName();
  // Only RSA and DSA keys are measured. Keys on elliptic curves have far fewer bits, such as 256,
  // and would fall below the limit.
  const bool hasModulus = name == "ssh-rsa" || name == "ssh-dss";
  return hasModulus && key.GetBitSize() < kFewestBits;
}

}  // namespace

IKexMethod::Availability DiffieHellmanBase::CheckAvailable() {
  return transport_.IsServer() && GetHostKeys().empty() ? Availability::Exclude
                                                        : Availability::Include;
}

bool DiffieHellmanBase::WasWaitingForDssHostKey() const {
  // TakeReply moves the agreement out, so this no longer holds once the server's reply is being
  // handled.
  return !transport_.IsServer() && IsAgreeing() && preamble_.hostKeyAlgorithm == "ssh-dss";
}

void DiffieHellmanBase::SendPublicValue(uint8_t number) {
  CryptoPP::RandomNumberGenerator* rng = GetCryptoRng();
  if (!rng) return Fail(VReportMessageParams(msg::RandomSourceFailed));
  const std::vector<uint8_t> value = agreement_->MakePublicValue(*rng);
  agreement_->PutValue(exchanged_, value);

  const SSHPacketPointer packet = SSHPacket::Message(number);
  agreement_->PutValue(*packet, value);
  transport_.QueueTransportPacket(packet);
}

void DiffieHellmanBase::AnswerPublicValue(SSHPacket& packet, uint8_t replyNumber) {
  // Moving the agreement out makes IsAgreeing false, so a second value isn't taken, and the
  // private value goes when this method returns.
  const std::unique_ptr<KeyAgreement> agreement = std::move(agreement_);
  const Bytes clientValue = agreement->GetValue(packet);

  CryptoPP::RandomNumberGenerator* rng = GetCryptoRng();
  if (!rng) return Fail(VReportMessageParams(msg::RandomSourceFailed));
  const std::vector<uint8_t> ownValue = agreement->MakePublicValue(*rng);
  const SecureBytes secret = agreement->Agree(clientValue);
  // An empty secret means that the client's value was unfit. Nothing has been signed or sent by
  // then.
  if (secret.empty()) return Refuse();

  PrivateKey* hostKey = FindHostKey(preamble_.hostKeyAlgorithm.c_str());
  if (!hostKey) return Fail(VReportMessageParams(msg::HostKeyUnusable));
  SSHPacket blob;
  hostKey->GetPublicKey().GetBlob(blob);
  agreement->PutValue(exchanged_, clientValue);
  agreement->PutValue(exchanged_, ownValue);
  ComputeExchangeHash(blob.GetView(), AsBytes(secret));

  SSHPacket signature;
  if (!hostKey->Sign(GetExchangeHash(), signature)) return Fail(hostKey->GetLastError());
  const SSHPacketPointer reply = SSHPacket::Message(replyNumber);
  reply->PutPacket(blob);
  agreement->PutValue(*reply, ownValue);
  reply->PutPacket(signature);
  // The reply has to go before NEWKEYS, because the client can't derive the new keys without the
  // value in it.
  transport_.QueueTransportPacket(reply);
  transport_.ReadyForNewKeys();
  transport_.SendNewKeys();
}

void DiffieHellmanBase::TakeReply(SSHPacket& packet) {
  const std::unique_ptr<KeyAgreement> agreement = std::move(agreement_);
  Bytes blob, signature;
  // Read in the order of the message: host key, public value, signature.
  packet.GetStringInPlace(&blob);
  const Bytes serverValue = agreement->GetValue(packet);
  packet.GetStringInPlace(&signature);

  hostKey_ = ReadHostKey(blob);
  if (!hostKey_) return Fail(VReportMessageParams(msg::HostKeyUnusable));
  const SecureBytes secret = agreement->Agree(serverValue);
  if (secret.empty()) return Refuse();
  agreement->PutValue(exchanged_, serverValue);
  ComputeExchangeHash(blob, AsBytes(secret));

  // One RSA key can sign with several hashes, so the key must be told which algorithm was
  // negotiated.
  hostKey_->SetSignatureAlgorithm(preamble_.hostKeyAlgorithm.c_str());
  // A valid signature shows only that the server holds this key. Whether the key is the expected
  // one is settled through VerifyHostKey, and OnHostKeyAccepted sends NEWKEYS after that.
  if (!hostKey_->Verify(GetExchangeHash(), signature)) {
    return Fail(VReportMessageParams(msg::SignatureInvalid));
  }
  // The server's NEWKEYS is on its way, while the user may take time to look at the key.
  transport_.ReadyForNewKeys();
  transport_.VerifyHostKey(*hostKey_);
}

std::unique_ptr<PublicKey> DiffieHellmanBase::ReadHostKey(Bytes blob) const {
  VString type;
  SSHPacket::View(blob).GetString(type);
  // The type must fit the negotiated algorithm, so the server can't present another kind of key
  // than was agreed on.
  if (GetKeyType(preamble_.hostKeyAlgorithm) != std::string_view(type)) return nullptr;
  VReportMessageParams error;
  auto key = ReadPublicKey(blob, error);
  return key && !IsTooShort(*key) ? std::move(key) : nullptr;
}

}  // namespace SSH2
