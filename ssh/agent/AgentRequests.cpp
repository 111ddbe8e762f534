#include "ssh/agent/AgentRequests.h"

#include "ssh/agent/AgentProtocol.h"
#include "ssh/keys/RSAPublicKey.h"
#include "ssh/keys/RsaAdapter.h"
#include "ssh/keys/X509PublicKey.h"

namespace SSH2 {

// A number in the form of version 1. Its length is in bits, and agents expect that of whole bytes.
static void PutInteger(SSHPacket& out, SSHPacket::Bytes magnitude) {
  out.PutUInt16(static_cast<uint16_t>(8 * magnitude.size()));
  out.PutBytes(magnitude);
}

static bool PutBlob(SSHPacket& out, const PublicKey& key) {
  SSHPacket blob;
  key.GetBlob(blob);
  out.PutPacket(blob);
  return !blob.IsEmpty();
}

static bool PutSsh1Key(SSHPacket& out, const PublicKey& key, bool withBitCount) {
  const auto* rsa = dynamic_cast<const RSAPublicKey*>(&key);
  if (!rsa) return false;
  SSH1::RsaAdapter numbers;
  rsa->ExportToAdapter(numbers);
  out.PutUInt32(withBitCount ? static_cast<uint32_t>(8 * numbers.GetModulusLength()) : 0);
  PutInteger(out, numbers.GetExponent());
  PutInteger(out, numbers.GetModulus());
  return true;
}

static void PutSsh1PrivateKey(SSHPacket& out, SSHPacket& values) {
  SSHPacket::Bytes name, n, e, d, iqmp, p, q;
  values.GetStringInPlace(&name);
  for (SSHPacket::Bytes* number : {&n, &e, &d, &iqmp, &p, &q}) values.GetMPIntInPlace(number);
  out.PutUInt32(0);
  // Version 1 calls the two primes by each other's names.
  for (const SSHPacket::Bytes number : {n, e, d, iqmp, q, p}) PutInteger(out, number);
}

SSHPacketPointer MakeListRequest(AgentKeys keys) {
  return SSHPacket::Message(keys == AgentKeys::SSH1 ? SSH_AGENTC_REQUEST_RSA_IDENTITIES
                                                    : SSH2_AGENTC_REQUEST_IDENTITIES);
}

SSHPacketPointer MakeAddRequest(const PrivateKey& key, AgentKeys keys) {
  const bool ssh1 = keys == AgentKeys::SSH1;
  SSHPacket values(0, /*sensitive=*/true);
  key.ExportOpenSSHPrivate(values);
  if (values.IsEmpty() || (ssh1 && key.GetAlgorithmName() != "ssh-rsa")) return {};

  SSHPacketPointer request = SSHPacket::Message(
      ssh1 ? SSH_AGENTC_ADD_RSA_IDENTITY : SSH2_AGENTC_ADD_IDENTITY, /*sensitive=*/true);
  if (ssh1) {
    PutSsh1PrivateKey(*request, values);
  } else {
    request->PutBytes(values.GetView());
  }
  VUnicodeString comment;
  if (!key.GetAttribute(L"Comment", comment)) key.GetPublicKey().GetAttribute(L"Comment", comment);
  request->PutString(VString(comment));
  return request;
}

SSHPacketPointer MakeRemoveRequest(const PublicKey& key, AgentKeys keys) {
  const bool ssh1 = keys == AgentKeys::SSH1;
  const SSHPacketPointer request =
      SSHPacket::Message(ssh1 ? SSH_AGENTC_REMOVE_RSA_IDENTITY : SSH2_AGENTC_REMOVE_IDENTITY);
  const bool fits =
      ssh1 ? PutSsh1Key(*request, key, /*withBitCount=*/true) : PutBlob(*request, key);
  return fits ? request : SSHPacketPointer();
}

SSHPacketPointer MakeSignRequest(const PublicKey& key, std::string_view algorithm,
                                 SSHPacket::Bytes data) {
  SSHPacketPointer request = SSHPacket::Message(SSH2_AGENTC_SIGN_REQUEST);
  if (!PutBlob(*request, key)) return {};
  request->PutString(data);
  const std::string_view plain = CutCertificateEnding(algorithm);
  uint32_t flags = 0;
  if (plain == "rsa-sha2-256") flags = SSH_AGENT_RSA_SHA2_256;
  if (plain == "rsa-sha2-512") flags = SSH_AGENT_RSA_SHA2_512;
  request->PutUInt32(flags);
  return request;
}

SSHPacketPointer MakeChallengeRequest(const PublicKey& key, SSHPacket::Bytes sessionId,
                                      SSHPacket::Bytes challenge) {
  constexpr uint32_t kResponseWithSessionId = 1;
  SSHPacketPointer request = SSHPacket::Message(SSH_AGENTC_RSA_CHALLENGE);
  if (!PutSsh1Key(*request, key, /*withBitCount=*/false)) return {};
  PutInteger(*request, challenge);
  request->PutBytes(sessionId);
  request->PutUInt32(kResponseWithSessionId);
  return request;
}

static std::unique_ptr<PublicKey> ReadSsh1Key(SSHPacket& list) {
  SSH1::RsaAdapter numbers;
  if (!numbers.ReadSsh1PublicKey(list)) throw SSHPacketError();
  auto key = std::make_unique<RSAPublicKey>();
  if (!key->ImportFromAdapter(numbers)) return nullptr;
  return key;
}

static std::unique_ptr<PublicKey> ReadSsh2Key(SSHPacket& list) {
  SSHPacket::Bytes bytes;
  list.GetStringInPlace(&bytes);
  SSHPacket blob = SSHPacket::View(bytes);
  const SSHPacketNoThrowScope noThrow(blob);
  VString name;
  if (!blob.GetString(name)) name = X509PublicKey::kName;  // a bare certificate has no name
  blob.SetReadPosition(0);
  auto key = CreatePublicKey(name.c_str());
  if (!key || !key->ImportBlob(blob)) return nullptr;
  return key;
}

std::unique_ptr<PublicKey> ReadIdentity(SSHPacket& list, AgentKeys keys) {
  auto key = keys == AgentKeys::SSH1 ? ReadSsh1Key(list) : ReadSsh2Key(list);
  VUnicodeString comment;
  list.GetUTF8String(comment, /*sanitize=*/false);
  if (key) key->SetAttribute(L"Comment", comment.c_str());
  return key;
}

}  // namespace SSH2
