/*
 * Drives one key exchange and turns its result into ciphers and MACs. Start and OnPacket pass
 * control to the method's Begin and OnMessage and catch what these throw. The method writes its
 * values to exchanged_ and then calls ComputeExchangeHash, which leaves secret_ and exchangeHash_
 * behind. The Create functions derive their keys from both, so they must come after it. One hasher
 * does all this work in turn, so each run of updates has to end in Final before the next begins.
 */
#include "ssh/kex/KexMethodBase.h"

#include "ssh/algorithms/AlgorithmRegistries.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

void KexMethodBase::Start(Preamble preamble) {
  preamble_ = std::move(preamble);
  try {
    Begin();
  } catch (const CryptoPP::Exception& exception) {
    Fail(CryptoError(exception));
  }
}

bool KexMethodBase::OnPacket(SSHPacket& packet) {
  // Position 1 lies just past the message number, so OnMessage reads from the first field.
  packet.SetReadPosition(1);
  try {
    return OnMessage(packet.GetMessageNumber(), packet);
  } catch (const SSHPacketError&) {
    transport_.GetPacketPump().OnInvalidPacket(packet);
  } catch (const CryptoPP::Exception& exception) {
    Fail(CryptoError(exception));
  }
  // A packet that ended in an exception counts as handled; false comes only from OnMessage.
  return true;
}

void KexMethodBase::Fail(const VReportMessageParams& error) {
  transport_.GetPacketPump().Disconnect(DisconnectReason::KeyExchangeFailed,
                                        VReportMessageParams(msg::KeyExchangeFailed), error);
}

void KexMethodBase::Refuse(const char* file, int line) {
  VReportMessageParams error = KeyError(msg::UnexpectedKexError, file, line);
  error.AddSourceLocationInserts();
  Fail(error);
}

void KexMethodBase::ComputeExchangeHash(Bytes hostKeyBlob, Bytes secret) {
  secret_.Clear();
  secret_.PutMPIntBytes(secret);

  // RFC 4253 fixes this order, and both sides must hash the same bytes, whichever of them is the
  // server. The last two go through Hash, not HashString, because their fields were already
  // encoded when they were put into the packets.
  HashString(AsBytes(preamble_.clientIdentification));
  HashString(AsBytes(preamble_.serverIdentification));
  HashString(preamble_.clientKexInit);
  HashString(preamble_.serverKexInit);
  HashString(hostKeyBlob);
  Hash(exchanged_.GetView());
  Hash(secret_.GetView());
  exchangeHash_.resize(hash_.GetDigestSize());
  (void)hash_.Final(exchangeHash_.data(), exchangeHash_.size());
}

void KexMethodBase::HashString(Bytes bytes) {
  // The prefix is big-endian, as in an SSH string: 300 bytes are preceded by 00 00 01 2C.
  const auto length = static_cast<uint32_t>(bytes.size());
  const uint8_t prefix[] = {uint8_t(length >> 24), uint8_t(length >> 16), uint8_t(length >> 8),
                            uint8_t(length)};
  Hash(prefix);
  Hash(bytes);
}

const KexMethodBase::Letters& KexMethodBase::GetLetters(bool sending) const {
  static constexpr Letters kClientToServer = {'A', 'C', 'E'};
  static constexpr Letters kServerToClient = {'B', 'D', 'F'};
  // Equal means server to client: a server that sends (true, true) or a client that receives
  // (false, false). A client that sends gives false and true, hence A, C and E.
  return transport_.IsServer() == sending ? kServerToClient : kClientToServer;
}

std::unique_ptr<Cipher> KexMethodBase::CreateSendCipher(const char* name, Bytes sessionId) {
  auto cipher = CreateCipher(name);
  if (!cipher) return nullptr;
  const Letters& letters = GetLetters(/*sending=*/true);
  cipher->SetEncryptionKey(DeriveKey(letters.iv, cipher->GetIVLength(), sessionId),
                           DeriveKey(letters.key, cipher->GetKeyLength(), sessionId));
  return cipher;
}

std::unique_ptr<Cipher> KexMethodBase::CreateReceiveCipher(const char* name, Bytes sessionId) {
  auto cipher = CreateCipher(name);
  if (!cipher) return nullptr;
  const Letters& letters = GetLetters(/*sending=*/false);
  cipher->SetDecryptionKey(DeriveKey(letters.iv, cipher->GetIVLength(), sessionId),
                           DeriveKey(letters.key, cipher->GetKeyLength(), sessionId));
  return cipher;
}

std::unique_ptr<Mac> KexMethodBase::CreateSendMac(const char* name, Bytes sessionId) {
  return CreateMac(name, sessionId, GetLetters(/*sending=*/true).mac);
}

std::unique_ptr<Mac> KexMethodBase::CreateReceiveMac(const char* name, Bytes sessionId) {
  return CreateMac(name, sessionId, GetLetters(/*sending=*/false).mac);
}

std::unique_ptr<Mac> KexMethodBase::CreateMac(const char* name, Bytes sessionId, char letter) {
  const bool shortSha1Key = !transport_.GetPacketPump().Uses160BitSha1MacKeys();
  auto mac = SSH2::CreateMac(name, shortSha1Key);
  if (!mac) return nullptr;
  // DeriveKey may return more than was asked for, so SetKey is told the length as well.
  const size_t length = mac->GetKeyLength();
  mac->SetKey(DeriveKey(letter, length, sessionId), length);
  return mac;
}

// HASH(K, H, letter, session id), then HASH(K, H, all before) as often as it takes. The result is
// not cut: whole digests are at least `length` long.
SecureBytes KexMethodBase::DeriveKey(char letter, size_t length, Bytes sessionId) {
  const size_t digest = hash_.GetDigestSize();
  // Rounded up to whole digests: 64 bytes from a 20-byte digest make 80, in four rounds. A length
  // of 0 gives an empty key and no round.
  SecureBytes key((length + digest - 1) / digest * digest);
  for (size_t done = 0; done < key.size(); done += digest) {
    Hash(secret_.GetView());
    Hash(exchangeHash_);
    if (done == 0) {
      Hash(AsBytes({&letter, 1}));
      Hash(sessionId);
    } else {
      Hash(AsBytes(key).first(done));
    }
    (void)hash_.Final(key + done, digest);
  }
  return key;
}

}  // namespace SSH2
