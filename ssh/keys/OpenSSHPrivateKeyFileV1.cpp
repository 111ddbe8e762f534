#include "ssh/keys/OpenSSHPrivateKeyFileV1.h"

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/primitives/BcryptPbkdf.h"
#include "ssh/algorithms/AlgorithmRegistries.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

using namespace std::string_view_literals;

static constexpr std::string_view kOpenSSHMagic = "openssh-key-v1\0"sv;

// Null also for AEAD ciphers, as this class neither reads nor writes their tags.
static std::unique_ptr<Cipher> CreateFileCipher(const VString& name) {
  auto cipher = CreateCipher(name.c_str());
  return cipher && cipher->GetTagLength() == 0 ? std::move(cipher) : nullptr;
}

// Gives the cipher's key, then its IV. False for an empty passphrase or salt, or no rounds.
static bool DeriveKey(const Cipher& cipher, std::string_view passphrase, std::string_view salt,
                      uint32_t rounds, SecureBytes& out) {
  out.New(cipher.GetKeyLength() + cipher.GetIVLength());
  return BcryptPbkdf(passphrase, salt, out.data(), out.size(), rounds);
}

bool OpenSSHPrivateKeyFileV1::Parse(const VString& contents) {
  // Each round takes milliseconds; people choose some hundreds at most.
  constexpr uint32_t kMostRounds = 4096;
  std::string_view text = contents;
  ArmouredBlock block;
  if (!ReadArmour(text, armour_, block)) return Fail(KeyError(msg::FileFormatIncorrect));

  SSHPacket packet = SSHPacket::View(AsBytes(block.body));
  SSHPacketNoThrowScope quiet(packet);
  SSHPacket::Bytes magic, kdf, options, publicBlob, privatePart;
  uint32_t count;
  if (!packet.GetBytesInPlace(&magic, kOpenSSHMagic.size()) || AsText(magic) != kOpenSSHMagic ||
      !packet.GetString(cipher_) || !packet.GetStringInPlace(&kdf) ||
      !packet.GetStringInPlace(&options) || !packet.GetUInt32(&count) || count != 1 ||
      !packet.GetStringInPlace(&publicBlob) || publicBlob.empty() ||
      !packet.GetStringInPlace(&privatePart)) {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  if (IsEncrypted()) {
    SSHPacket parameters = SSHPacket::View(options);
    SSHPacketNoThrowScope quietToo(parameters);
    if (AsText(kdf) != "bcrypt" || !CreateFileCipher(cipher_)) {
      return Fail(KeyError(msg::OpenSSHProtectionUnsupported));
    }
    if (!parameters.GetString(salt_) || !parameters.GetUInt32(&rounds_) || rounds_ > kMostRounds) {
      return Fail(KeyError(msg::FileFormatIncorrect));
    }
  }
  if (packet.GetRemaining() > 0) return Fail(KeyError(msg::FileFormatIncorrect));
  privatePart_.Assign(privatePart.data(), privatePart.size());
  SetAttributes(block.headers);
  return FinishParsing(publicBlob);
}

static bool IsPadding(SSHPacket::Bytes bytes) {
  for (size_t i = 0; i < bytes.size(); ++i) {
    if (bytes[i] != static_cast<uint8_t>(i + 1)) return false;
  }
  return true;
}

std::unique_ptr<PrivateKey> OpenSSHPrivateKeyFileV1::Decipher(const VString& passphrase) {
  SecureBytes plain = privatePart_;
  if (IsEncrypted()) {
    const auto cipher = CreateFileCipher(cipher_);
    SecureBytes keyAndIv;
    if (plain.size() % cipher->GetBlockSize() != 0 ||
        !DeriveKey(*cipher, passphrase, salt_, rounds_, keyAndIv)) {
      Fail(KeyError(msg::FileFormatIncorrect));
      return nullptr;
    }
    cipher->SetDecryptionKey(keyAndIv.data() + cipher->GetKeyLength(), keyAndIv.data());
    cipher->Decrypt(plain.data(), plain.size());
  }

  SSHPacket packet = SSHPacket::View(AsBytes(plain));
  packet.SetSensitive();
  SSHPacketNoThrowScope quiet(packet);
  uint32_t check, checkAgain;
  if (!packet.GetUInt32(&check) || !packet.GetUInt32(&checkAgain) || check != checkAgain) {
    Fail(KeyError(IsEncrypted() ? msg::PassphraseIncorrect : msg::FileFormatIncorrect));
    return nullptr;
  }
  auto key = ImportKey(packet);
  if (!key) return nullptr;
  SSHPacket::Bytes comment;
  if (!packet.GetStringInPlace(&comment) || !IsPadding(packet.GetUnread())) {
    Fail(KeyError(msg::FileFormatIncorrect));
    return nullptr;
  }
  if (!comment.empty()) key->SetAttribute(L"Comment", DecodeText(AsText(comment)).c_str());
  return key;
}

// Check numbers, the key, its comment, and padding to whole blocks.
static bool PutPrivatePart(SSHPacket& out, SSHPacket::Bytes key, const VUnicodeString& comment,
                           size_t blockSize) {
  constexpr size_t kCheckLength = 4;
  if (!out.PutRandomBytes(kCheckLength)) return false;
  uint8_t check[kCheckLength];
  out.CopyPayload(check);
  out.PutBytes(check);
  out.PutBytes(key);
  out.PutUTF8String(comment.c_str());
  for (uint8_t i = 1; out.GetLength() % blockSize != 0; ++i) out.PutByte(i);
  return true;
}

// Makes the cipher's key with a new salt, and puts salt and rounds into the options.
static bool Encipher(SecureBytes& bytes, Cipher& cipher, std::string_view passphrase,
                     SSHPacket& options) {
  constexpr uint32_t kRounds = 16;
  constexpr size_t kSaltLength = 16;
  SSHPacket salt;
  SecureBytes keyAndIv;
  if (!salt.PutRandomBytes(kSaltLength) ||
      !DeriveKey(cipher, passphrase, AsText(salt.GetView()), kRounds, keyAndIv)) {
    return false;
  }
  cipher.SetEncryptionKey(keyAndIv.data() + cipher.GetKeyLength(), keyAndIv.data());
  cipher.Encrypt(bytes.data(), bytes.size());
  options.PutPacket(salt);
  options.PutUInt32(kRounds);
  return true;
}

bool OpenSSHPrivateKeyFileV1::SavePrivateKey(const PrivateKey& key, const wchar_t* passphrase,
                                             const char* cipherName) {
  constexpr size_t kClearBlockSize = 8;
  VString encoded;
  if (!EncodePassphrase(passphrase, encoded)) return false;
  const VString name = encoded.IsEmpty() ? "none" : cipherName ? cipherName : "aes256-ctr";
  const bool isClear = name == "none";
  const auto cipher = isClear ? nullptr : CreateFileCipher(name);
  if (!isClear && !cipher) return Fail(KeyError(msg::CipherUnsupported).With(name));

  SSHPacket values(0, /*sensitive=*/true);
  if (!ExportKey(key, values)) return false;
  const KeyAttributes attributes = JoinAttributes(key);
  VUnicodeString comment;
  attributes.Get(L"Comment", comment);
  // In a key without padding, paramiko takes the end of an empty comment for padding, and fails.
  if (isClear && comment.IsEmpty()) comment = L" ";
  SSHPacket plain(0, /*sensitive=*/true), options, publicBlob, body(0, /*sensitive=*/true);
  if (!PutPrivatePart(plain, values.GetView(), comment,
                      isClear ? kClearBlockSize : cipher->GetBlockSize())) {
    return Fail(KeyError(msg::RandomSourceFailed));
  }
  SecureBytes privatePart(plain.GetView().data(), plain.GetLength());
  if (!isClear && !Encipher(privatePart, *cipher, encoded, options)) {
    return Fail(KeyError(msg::RandomSourceFailed));
  }

  key.GetPublicKey().GetPlainKey().GetBlob(publicBlob);
  body.PutBytes(AsBytes(kOpenSSHMagic));
  body.PutString(name);
  body.PutString(isClear ? "none" : "bcrypt");
  body.PutPacket(options);
  body.PutUInt32(1);
  body.PutPacket(publicBlob);
  body.PutString(privatePart);
  VString text("", StringMode::Secure);
  AppendArmour(text, armour_, attributes, body.GetView());
  return Save(text, KeyFileSecrecy::Private);
}

}  // namespace SSH2
