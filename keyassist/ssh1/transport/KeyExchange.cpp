/*
 * Turns the server's two RSA keys, cookie and masks into a session identifier, a pair of ciphers
 * and the encrypted session key. ReadServerKeys must succeed first, because MakeSessionKeyMessage
 * builds on the keys, the cipher choice and the identifier that it stores. The ciphers are created
 * before the key is masked and encrypted, and can be taken once the message is returned. Failures
 * leave their reason in lastError_, while a malformed key in the packet throws.
 */
#include "keyassist/ssh1/transport/KeyExchange.h"

#include <algorithm>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/Hasher.h"
#include "CommonCrypto/RandomSource.h"
#include "Library/VUtils/text/Tokenize.h"
#include "keyassist/ssh1/transport/MaskNames.h"
#include "keyassist/ssh1/transport/Ssh1Reports.h"
#include "ssh/algorithms/AlgorithmRegistries.h"
#include "ssh/keys/RsaAdapter.h"
#include "ssh/packet/SshMessages.h"

namespace SSH1 {

using namespace SSH2;

namespace {

enum CipherNumber : uint8_t {
  kNone = 0,
  kIdea = 1,
  kDes = 2,
  kTripleDes = 3,
  kRc4 = 5,
  kBlowfish = 6
};

constexpr struct CipherEntry {
  std::string_view name;
  CipherNumber number;
} kCiphers[] = {{"none", kNone},          {"idea-cfb", kIdea}, {"des-cbc", kDes},
                {"3des-cbc", kTripleDes}, {"arcfour", kRc4},   {"blowfish-cbc", kBlowfish}};

// Indexed by bit number, so the order must match CipherNumber: "arcfour" is at 5, as kRc4 is.
constexpr const char* kTracedCiphers[] = {"none", "idea",    "des-cbc",     "3des-cbc",
                                          "TSS",  "arcfour", "blowfish-cbc"};

constexpr size_t kShortestModulus = 64;
constexpr size_t kSessionKeyLength = 32;
constexpr size_t kFrameLength = 3;  // of a PKCS #1 block: 0, 2, and the 0 that ends the padding
constexpr uint32_t kProtocolFlagScreenNumber = 1;

}  // namespace

// Returns false so that a caller can end an || chain with it or return it directly.
bool KeyExchange::Fail(uint32_t id) {
  lastError_.Reset(id);
  return false;
}

bool KeyExchange::ReadServerKeys(SSHPacket& packet, const VString& ciphers, IDebugOutput& trace) {
  RsaAdapter server, host;
  uint32_t protocolFlags, cipherMask;
  packet.GetBytes(cookie_.data(), cookie_.size());
  if (!server.ReadSsh1PublicKey(packet) || !host.ReadSsh1PublicKey(packet)) throw SSHPacketError();
  packet.GetUInt32(&protocolFlags);
  packet.GetUInt32(&cipherMask);
  if (!ChooseCipher(ciphers, cipherMask, trace)) return false;
  packet.GetUInt32(&authenticationMask_);

  if (server.GetModulusLength() < kShortestModulus) return Fail(msg::Ssh1ServerKeyTooSmall);
  if (host.GetModulusLength() < kShortestModulus) return Fail(msg::Ssh1HostKeyTooSmall);
  if (!serverKey_.ImportFromAdapter(server) || !hostKey_.ImportFromAdapter(host)) {
    return Fail(msg::HostKeyUnusable);
  }
  // Leading zeros may have made a modulus look longer.
  const size_t shorter = std::min(serverKey_.GetModulusLength(), hostKey_.GetModulusLength());
  const size_t longer = std::max(serverKey_.GetModulusLength(), hostKey_.GetModulusLength());
  // The result of the first encryption is as long as the shorter modulus and must fit into a block
  // of the longer one with its three framing bytes. Lengths of 96 and 128 differ by 32 and pass;
  // two equal lengths are refused.
  if (shorter < kShortestModulus || longer - shorter < kFrameLength) {
    return Fail(msg::HostKeyUnusable);
  }

  // The order is fixed, host modulus, server modulus, cookie, since the server computes the same
  // digest.
  CryptUtils::Hasher md5("md5");
  md5.Update(host.GetModulus().data(), host.GetModulusLength());
  md5.Update(server.GetModulus().data(), server.GetModulusLength());
  md5.Update(cookie_.data(), cookie_.size());
  sessionId_.resize(md5.GetDigestSize());
  return md5.Final(sessionId_.data(), sessionId_.size()) || Fail(msg::KeyFileInternalError);
}

bool KeyExchange::ChooseCipher(const VString& ciphers, uint32_t serverMask, IDebugOutput& trace) {
  trace.Trace(kLevelEvents, L"Server supports the following ciphers: %1!hs!",
              JoinMaskNames(serverMask, kTracedCiphers));
  trace.Trace(kLevelEvents, L"Client cipher(s) = %1!hs!", ciphers);
  VArray<VString> names;
  VSplitString(ciphers.c_str(), names, ',');
  // The client's order decides: the first name that is known here and whose bit the server has set
  // wins. Unknown names are skipped.
  for (const VString& name : names) {
    const auto* cipher = std::ranges::find(kCiphers, std::string_view(name), &CipherEntry::name);
    if (cipher == std::end(kCiphers) || !(serverMask >> cipher->number & 1)) continue;
    // The names are views of whole literals, so data() is terminated and outlives this object.
    cipherName_ = cipher->name.data();
    cipherNumber_ = cipher->number;
    trace.Trace(kLevelEvents, L"Selected cipher = %1!hs!", name);
    return true;
  }
  return Fail(msg::Ssh1NoCommonCipher);
}

SSHPacketPointer KeyExchange::MakeSessionKeyMessage() {
  SecureBytes key(kSessionKeyLength);
  const auto random = GetRandomSource();
  const bool hasKey =
      (random && random->GenerateBlock(key.data(), key.size())) || Fail(msg::RandomSourceFailed);
  // The ciphers need the plain key, so they are created before the loop below changes it.
  if (!hasKey || !CreateCiphers(key)) return {};

  // The MD5 digest masks the first 16 of the 32 bytes; the server removes it with its own copy of
  // the identifier.
  for (size_t i = 0; i < sessionId_.size(); ++i) key[i] ^= sessionId_[i];
  RSAPublicKey *inner = &serverKey_, *outer = &hostKey_;
  // The smaller modulus goes first, so that its output fits into the block for the larger one.
  if (inner->GetModulusLength() > outer->GetModulusLength()) std::swap(inner, outer);
  if (!Encrypt(*inner, key) || !Encrypt(*outer, key)) return {};

  const SSHPacketPointer message = SSHPacket::Message(SSH_CMSG_SESSION_KEY);
  message->PutByte(cipherNumber_);
  message->PutBytes(cookie_);
  // The length goes out in bits: 128 bytes are sent as 1024.
  message->PutUInt16(static_cast<uint16_t>(8 * key.size()));
  message->PutBytes(AsBytes(key));
  message->PutUInt32(kProtocolFlagScreenNumber);
  return message;
}

bool KeyExchange::CreateCiphers(const SecureBytes& sessionKey) {
  if (cipherNumber_ == kNone) return true;
  receiveCipher_ = CreateCipherBySSH1Number(cipherNumber_);
  sendCipher_ = CreateCipherBySSH1Number(cipherNumber_);
  if (!sendCipher_) {
    lastError_ = VReportMessageParams(msg::CipherUnsupported).With(cipherName_);
    return false;
  }
  // Both directions start from an IV of zeros.
  const std::vector<uint8_t> iv(sendCipher_->GetIVLength());
  receiveCipher_->SetDecryptionKey(iv.data(), sessionKey.data());
  // The two directions of a stream cipher must not share a key.
  const size_t sendOffset = cipherNumber_ == kRc4 ? kSessionKeyLength / 2 : 0;
  sendCipher_->SetEncryptionKey(iv.data(), sessionKey.data() + sendOffset);
  return true;
}

// PKCS #1 version 1.5. The data becomes as long as the modulus.
bool KeyExchange::Encrypt(RSAPublicKey& key, SecureBytes& data) {
  SecureBytes block(key.GetModulusLength());
  // The whole block is filled with non-zero bytes, because the first zero after the 2 marks the
  // end of the padding.
  if (!GetRandomSource()->GenerateNonZeroBlock(block.data(), block.size())) {
    return Fail(msg::RandomSourceFailed);
  }
  // For 32 bytes of data and a modulus of 96, start is 64: padding fills 2 to 62, and the zero is
  // at 63.
  const size_t start = block.size() - data.size();
  block[0] = block[start - 1] = 0;
  block[1] = 2;
  std::ranges::copy(AsBytes(data), &block[start]);
  data.New(block.size());
  return key.ApplyRaw(data.data(), AsBytes(block)) || Fail(msg::HostKeyUnusable);
}

}  // namespace SSH1
