#include "ssh/keys/MarvossSSH1PrivateKeyFile.h"

#include "CommonCrypto/Hasher.h"
#include "CommonCrypto/primitives/ByteOrder.h"
#include "CommonCrypto/primitives/Crc32.h"
#include "ssh/algorithms/AlgorithmRegistries.h"
#include "ssh/keys/Armour.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/RsaAdapter.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

using namespace std::string_view_literals;

static constexpr std::string_view kSSH1Magic = "SSH PRIVATE KEY FILE FORMAT 1.1\n\0"sv;
static constexpr Armour kSSH1Armour = {"---- BEGIN MARVOSS SSH1 PRIVATE KEY ----",
                                       "---- END MARVOSS SSH1 PRIVATE KEY ----",
                                       Armour::Headers::BeforeBody};
static constexpr uint8_t kTripleDes = 3;

bool MarvossSSH1PrivateKeyFile::Recognises(std::string_view contents) {
  return contents.starts_with(kSSH1Magic) || BeginsWith(contents, kSSH1Armour);
}

bool MarvossSSH1PrivateKeyFile::Parse(const VString& contents) {
  std::string_view text = contents;
  if (text.starts_with(kSSH1Magic)) {
    SetAttributes({});
    return ParseClassic(AsBytes(text));
  }
  ArmouredBlock block;
  constexpr size_t kCrcLength = 4;
  if (!ReadArmour(text, kSSH1Armour, block) || block.body.size() < kCrcLength) {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  const size_t length = block.body.size() - kCrcLength;
  if (Crc32Update(block.body.data(), length, 0) != LoadBig<uint32_t>(block.body.data() + length)) {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  SetAttributes(block.headers);
  return ParseClassic(AsBytes(block.body).first(length));
}

bool MarvossSSH1PrivateKeyFile::ParseClassic(SSHPacket::Bytes bytes) {
  SSHPacket packet = SSHPacket::View(bytes);
  SSHPacketNoThrowScope quiet(packet);
  SSHPacket::Bytes magic, modulus, exponent, comment;
  uint32_t reserved, bits;
  if (!packet.GetBytesInPlace(&magic, kSSH1Magic.size()) || AsText(magic) != kSSH1Magic ||
      !packet.GetByte(&cipher_) || !packet.GetUInt32(&reserved) || !packet.GetUInt32(&bits) ||
      !SSH1::GetInteger(packet, &modulus) || !SSH1::GetInteger(packet, &exponent) ||
      !packet.GetStringInPlace(&comment)) {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  if (cipher_ != 0 && cipher_ != kTripleDes) {
    return Fail(KeyError(msg::CipherUnsupported).With(std::to_string(cipher_)));
  }
  modulus_.Assign(modulus.data(), modulus.size());
  exponent_.Assign(exponent.data(), exponent.size());
  privatePart_.Assign(packet.GetUnread().data(), packet.GetRemaining());
  if (!comment.empty()) SetAttribute(L"Comment", DecodeText(AsText(comment)).c_str());

  SSHPacket blob;
  blob.PutString("ssh-rsa");
  blob.PutMPIntBytes(exponent);
  blob.PutMPIntBytes(modulus);
  return FinishParsing(blob.GetView());
}

// The digest gives two of the three keys that the cipher takes. The third is the first again.
static void DecipherTripleDes(std::string_view passphrase, SecureBytes& bytes) {
  constexpr size_t kDigestLength = 16, kDesKeyLength = 8;
  SecureBytes key(kDigestLength + kDesKeyLength);
  CryptUtils::Hasher md5("md5");
  md5.Update(passphrase.data(), passphrase.size());
  (void)md5.Final(key.data(), kDigestLength);
  memcpy(key.data() + kDigestLength, key.data(), kDesKeyLength);
  const auto cipher = CreateCipherBySSH1Number(kTripleDes);
  const std::vector<uint8_t> iv(cipher->GetIVLength());
  cipher->SetDecryptionKey(iv.data(), key.data());
  cipher->Decrypt(bytes.data(), bytes.size());
}

std::unique_ptr<PrivateKey> MarvossSSH1PrivateKeyFile::Decipher(const VString& passphrase) {
  SecureBytes plain = privatePart_;
  constexpr size_t kBlockSize = 8;
  if (plain.size() % kBlockSize != 0) {
    Fail(KeyError(msg::FileFormatIncorrect));
    return nullptr;
  }
  if (IsEncrypted()) DecipherTripleDes(passphrase, plain);

  SSHPacket packet = SSHPacket::View(AsBytes(plain));
  SSHPacketNoThrowScope quiet(packet);
  uint16_t check, checkAgain;
  if (!packet.GetUInt16(&check) || !packet.GetUInt16(&checkAgain) || check != checkAgain) {
    Fail(KeyError(IsEncrypted() ? msg::PassphraseIncorrect : msg::FileFormatIncorrect));
    return nullptr;
  }
  SSHPacket::Bytes d, iqmp, q, p;
  for (SSHPacket::Bytes* number : {&d, &iqmp, &q, &p}) {
    if (SSH1::GetInteger(packet, number)) continue;
    Fail(KeyError(IsEncrypted() ? msg::PassphraseIncorrect : msg::FileFormatIncorrect));
    return nullptr;
  }
  SSHPacket values(0, /*sensitive=*/true);
  values.PutString("ssh-rsa");
  for (const SSHPacket::Bytes number : {AsBytes(modulus_), AsBytes(exponent_), d, iqmp, p, q}) {
    values.PutMPIntBytes(number);
  }
  return ImportKey(values);
}

}  // namespace SSH2
