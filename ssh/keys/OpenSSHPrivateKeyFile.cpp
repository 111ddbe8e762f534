#include "ssh/keys/OpenSSHPrivateKeyFile.h"

#include <algorithm>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Hex.h"
#include "ssh/algorithms/AlgorithmRegistries.h"
#include "ssh/keys/Armour.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/PemKeyValues.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

struct PemFormat {
  std::string_view algorithm;  // or its beginning
  const PemKeyKind& kind;
  Armour armour;
};

static constexpr auto kHeaders = Armour::Headers::BeforeEmptyLine;
static constexpr PemFormat kFormats[] = {
    {"ssh-rsa",
     kPemRsa,
     {"-----BEGIN RSA PRIVATE KEY-----", "-----END RSA PRIVATE KEY-----", kHeaders}},
    {"ssh-dss",
     kPemDsa,
     {"-----BEGIN DSA PRIVATE KEY-----", "-----END DSA PRIVATE KEY-----", kHeaders}},
    {"ecdsa-sha2-",
     kPemEc,
     {"-----BEGIN EC PRIVATE KEY-----", "-----END EC PRIVATE KEY-----", kHeaders}},
};

struct PemCipher {
  std::string_view pem, ssh;
};
static constexpr PemCipher kCiphers[] = {
    {"DES-EDE3-CBC", "3des-cbc"},
    {"AES-128-CBC", "aes128-cbc"},
    {"AES-256-CBC", "aes256-cbc"},
};

template <class Matches>
static const PemFormat* FindFormat(Matches matches) {
  const auto found = std::ranges::find_if(kFormats, matches);
  return found != std::end(kFormats) ? found : nullptr;
}

template <class Matches>
static const PemCipher* FindCipher(Matches matches) {
  const auto found = std::ranges::find_if(kCiphers, matches);
  return found != std::end(kCiphers) ? found : nullptr;
}

static const PemFormat* FindFormatOf(std::string_view contents) {
  return FindFormat([&](const PemFormat& format) { return BeginsWith(contents, format.armour); });
}

bool OpenSSHPrivateKeyFile::Recognises(std::string_view contents) {
  return FindFormatOf(contents) != nullptr;
}

// DEK-Info is «AES-128-CBC,0123...»: the cipher, and the IV in hexadecimal.
bool OpenSSHPrivateKeyFile::ReadProtection(const KeyAttributes& headers) {
  cipher_.Empty();
  VUnicodeString type, info;
  if (!headers.Get(L"Proc-Type", type) || type.find(L"ENCRYPTED") == type.npos) return true;
  if (!headers.Get(L"DEK-Info", info)) return Fail(KeyError(msg::FileFormatIncorrect));
  const std::wstring_view text = info;
  const size_t comma = std::min(text.find(L','), text.size());
  const VString name(info.Left(comma));
  const PemCipher* known = FindCipher([&](const PemCipher& cipher) { return cipher.pem == name; });
  if (!known) return Fail(KeyError(msg::CipherUnsupported).With(name));

  const std::wstring_view digits = text.substr(std::min(comma + 1, text.size()));
  iv_.resize(CreateCipher(known->ssh.data())->GetIVLength());
  if (digits.size() != 2 * iv_.size() || !VHexToBytes(digits, iv_.data())) {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  cipher_ = VString(known->ssh);
  return true;
}

static std::unique_ptr<PublicKey> ReadKeyBeside(const VUnicodeString& name) {
  const VUnicodeString path = name + L".pub";
  VString contents;
  VReportMessageParams ignored;
  // Opening a pipe would wait for its other end.
  if (name.IsEmpty() || !VFileStatus(path.c_str()).IsRegularFile() ||
      !ReadKeyFile(path.c_str(), contents, ignored)) {
    return nullptr;
  }
  // The file is read without its name. Were it a private key again, it would look for a public key
  // beside itself, too, and so on.
  const auto file = ParseKeyFile(L"", contents, ignored);
  return file ? file->GetKey() : nullptr;
}

bool OpenSSHPrivateKeyFile::Parse(const VString& contents) {
  std::string_view text = contents;
  ArmouredBlock block;
  format_ = FindFormatOf(text);
  if (!format_ || !ReadArmour(text, format_->armour, block)) {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  if (!ReadProtection(block.headers)) return false;
  body_ = block.body;
  publicKey_ = IsEncrypted() ? ReadKeyBeside(GetName()) : nullptr;
  return FinishParsing();
}

std::unique_ptr<PublicKey> OpenSSHPrivateKeyFile::ReadKey(size_t index) {
  if (IsLoginRequired() && publicKey_) return publicKey_->Clone();
  return PrivateKeyFile::ReadKey(index);
}

bool OpenSSHPrivateKeyFile::GetAttribute(const wchar_t* name, VUnicodeString& out) const {
  if (VUnicodeString(name).CompareNoCase(L"Format") != 0) return KeyStore::GetAttribute(name, out);
  out = L"openssh-key-legacy";
  return true;
}

// OpenSSL's way: MD5 over the passphrase and the beginning of the IV, and again with the digest
// before them, until there is enough.
static SecureBytes DeriveKey(std::string_view passphrase, SSHPacket::Bytes iv, size_t length) {
  constexpr size_t kDigestLength = 16, kSaltLength = 8;
  SecureBytes key(length + kDigestLength);
  CryptUtils::Hasher md5("md5");
  for (size_t done = 0; done < length; done += kDigestLength) {
    if (done > 0) md5.Update(key.data() + done - kDigestLength, kDigestLength);
    md5.Update(passphrase.data(), passphrase.size());
    md5.Update(iv.data(), kSaltLength);
    (void)md5.Final(key.data() + done, kDigestLength);
  }
  return key;
}

// Takes the padding of PKCS #7 off; false when there is none, as after a wrong passphrase.
static bool CutPadding(SecureBytes& bytes, size_t blockSize) {
  const size_t count = bytes.empty() ? 0 : *(bytes.end() - 1);
  if (count == 0 || count > blockSize || count > bytes.size()) return false;
  if (!std::all_of(bytes.end() - count, bytes.end(), [&](uint8_t b) { return b == count; })) {
    return false;
  }
  bytes.resize(bytes.size() - count);
  return true;
}

std::unique_ptr<PrivateKey> OpenSSHPrivateKeyFile::Decipher(const VString& passphrase) {
  SecureBytes der = body_;
  if (IsEncrypted()) {
    const auto cipher = CreateCipher(cipher_.c_str());
    if (der.size() % cipher->GetBlockSize() != 0) {
      Fail(KeyError(msg::FileFormatIncorrect));
      return nullptr;
    }
    const SecureBytes key = DeriveKey(passphrase, iv_, cipher->GetKeyLength());
    cipher->SetDecryptionKey(iv_.data(), key.data());
    cipher->Decrypt(der.data(), der.size());
    if (!CutPadding(der, cipher->GetBlockSize())) {
      Fail(KeyError(msg::PassphraseIncorrect));
      return nullptr;
    }
  }
  // One wrong passphrase in 256 leaves what looks like padding, but no key.
  SSHPacket values(0, /*sensitive=*/true);
  if (!format_->kind.toValues(AsBytes(der), values)) {
    Fail(KeyError(IsEncrypted() ? msg::PassphraseIncorrect : msg::FileFormatIncorrect));
    return nullptr;
  }
  return ImportKey(values);
}

// Pads and enciphers, and tells how in the headers.
static bool Encipher(SecureBytes& bytes, Cipher& cipher, std::string_view pemName,
                     std::string_view passphrase, KeyAttributes& headers) {
  SSHPacket iv;
  if (!iv.PutRandomBytes(cipher.GetIVLength())) return false;
  const size_t padding = cipher.GetBlockSize() - bytes.size() % cipher.GetBlockSize();
  bytes.resize(bytes.size() + padding);
  std::fill(bytes.end() - padding, bytes.end(), static_cast<uint8_t>(padding));
  const SecureBytes key = DeriveKey(passphrase, iv.GetView(), cipher.GetKeyLength());
  cipher.SetEncryptionKey(iv.GetView().data(), key.data());
  cipher.Encrypt(bytes.data(), bytes.size());

  VUnicodeString info(VString(pemName) + ",");
  info += VBytesToHex(iv.GetView().data(), iv.GetLength(),
                      hex_flags::kUpperCase | hex_flags::kNoColons);
  headers.Set(L"Proc-Type", L"4,ENCRYPTED");
  headers.Set(L"DEK-Info", info.c_str());
  return true;
}

bool OpenSSHPrivateKeyFile::SavePrivateKey(const PrivateKey& key, const wchar_t* passphrase,
                                           const char* cipherName) {
  const VString algorithm = key.GetAlgorithmName();
  const PemFormat* format = FindFormat([&](const PemFormat& candidate) {
    return std::string_view(algorithm).starts_with(candidate.algorithm);
  });
  SSHPacket values(0, /*sensitive=*/true), der(0, /*sensitive=*/true);
  if (!ExportKey(key, values)) return false;
  if (!format || !format->kind.toDer(values, der)) {
    return Fail(KeyError(msg::AlgorithmNotSupported).With(algorithm));
  }

  VString encoded;
  if (!EncodePassphrase(passphrase, encoded)) return false;
  const VString name = encoded.IsEmpty() ? "none" : cipherName ? cipherName : "aes128-cbc";
  KeyAttributes headers;
  SecureBytes body(der.GetView().data(), der.GetLength());
  if (name != "none") {
    const PemCipher* known =
        FindCipher([&](const PemCipher& cipher) { return cipher.ssh == name; });
    if (!known) return Fail(KeyError(msg::CipherUnsupported).With(name));
    const auto cipher = CreateCipher(known->ssh.data());
    if (!Encipher(body, *cipher, known->pem, encoded, headers)) {
      return Fail(KeyError(msg::RandomSourceFailed));
    }
  }
  VString text("", StringMode::Secure);
  AppendArmour(text, format->armour, headers, AsBytes(body));
  return Save(text, KeyFileSecrecy::Private);
}

}  // namespace SSH2
