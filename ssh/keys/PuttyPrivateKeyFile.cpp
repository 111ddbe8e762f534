/*
 * Reads PuTTY key files and turns their contents into the private values that ImportKey
 * understands. Parse walks the lines in their fixed order and keeps the fields as written, without
 * touching the passphrase. Decipher then derives the keys, decrypts a copy of the private part,
 * checks the MAC over the plain values and only after that joins the public and private halves.
 * The version and the encryption name, both set by Parse, decide which derivation and which MAC
 * hash apply.
 */
#include "ssh/keys/PuttyPrivateKeyFile.h"

#include <argon2.h>
#include <cryptopp/hmac.h>
#include <cryptopp/misc.h>
#include <cryptopp/sha.h>

#include "Library/VUtils/text/Hex.h"
#include "Library/VUtils/text/NumberText.h"
#include "ssh/algorithms/AlgorithmRegistries.h"
#include "ssh/keys/Armour.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

static constexpr std::string_view kVersion2 = "PuTTY-User-Key-File-2";
static constexpr std::string_view kVersion3 = "PuTTY-User-Key-File-3";
// The sizes of an AES-256 key and of a CBC block; the latter also serves to check the length of
// the encrypted part.
static constexpr size_t kKeyLength = 32, kIvLength = 16;

// What DeriveKeys fills: the cipher key with the IV right behind it, and the MAC key, which has a
// different length in each version.
struct PuttyPrivateKeyFile::Keys {
  SecureBytes cipherKeyAndIv{kKeyLength + kIvLength};
  SecureBytes macKey;
};

// Looks at the start only; whether the rest of the header line is well formed is found out by
// Parse.
bool PuttyPrivateKeyFile::Recognises(std::string_view contents) {
  return contents.starts_with(kVersion2) || contents.starts_with(kVersion3);
}

// The value of the next line, which must have that name.
static bool ReadField(std::string_view& text, std::string_view name, std::string_view& value) {
  std::string_view line;
  if (!NextLine(text, line) || !line.starts_with(name)) return false;
  line.remove_prefix(name.size());
  // For "Encryption: none" and the name "Encryption", ": none" is left here and the value is
  // "none". The check also refuses longer names that merely begin with the wanted one. The value
  // is a view into the text, so it lives no longer than that.
  if (!line.starts_with(": ")) return false;
  value = line.substr(2);
  return true;
}

static bool ReadNumber(std::string_view& text, std::string_view name, uint32_t* value) {
  std::string_view digits;
  return ReadField(text, name, digits) && VParseUInt32(std::string(digits).c_str(), value);
}

static bool ReadHex(std::string_view& text, std::string_view name, std::vector<uint8_t>& value) {
  std::string_view digits;
  // Two digits make a byte, so an odd count is refused before the buffer gets its size: "0a1b"
  // needs 2 bytes.
  if (!ReadField(text, name, digits) || digits.size() % 2 != 0) return false;
  value.resize(digits.size() / 2);
  return VHexToBytes(std::wstring(digits.begin(), digits.end()), value.data());
}

// A count of lines, and so many of Base64.
static bool ReadBody(std::string_view& text, std::string_view name, SecureBytes& body) {
  uint32_t count;
  if (!ReadNumber(text, name, &count)) return false;
  // The same reader serves the private part, so the collected Base64 is kept in a secure string. A
  // count larger than the lines that are left ends in failure.
  VString encoded("", StringMode::Secure);
  for (std::string_view line; count > 0; --count) {
    if (!NextLine(text, line)) return false;
    encoded.Append(line);
  }
  return DecodeBase64(encoded, body);
}

// The work is bounded: a file could ask for hours, or for all memory.
bool PuttyPrivateKeyFile::ReadArgon2(std::string_view& text) {
  // Memory is counted in KiB, so this is 1 GiB. The work limit is memory times passes: with all
  // that memory 16 passes are allowed, with 8192 KiB 2048. The product is taken in 64 bits,
  // because 1048576 times 4096 would wrap to 0 in 32 and pass the check.
  constexpr uint32_t kMostMemory = 1 << 20;
  constexpr uint64_t kMostWork = 1 << 24;
  std::string_view kind;
  if (!ReadField(text, "Key-Derivation", kind) ||
      !ReadNumber(text, "Argon2-Memory", &argon2_.memory) ||
      !ReadNumber(text, "Argon2-Passes", &argon2_.passes) ||
      !ReadNumber(text, "Argon2-Parallelism", &argon2_.parallelism) ||
      !ReadHex(text, "Argon2-Salt", argon2_.salt)) {
    return false;
  }
  argon2_.kind = VString(kind);
  return argon2_.memory <= kMostMemory && uint64_t{argon2_.memory} * argon2_.passes <= kMostWork;
}

bool PuttyPrivateKeyFile::Parse(const VString& contents) {
  std::string_view text = contents, algorithm, encryption, comment;
  // Whatever isn't version 2 is tried as version 3, and ReadField then refuses a header with
  // another name.
  version_ = text.starts_with(kVersion2) ? 2 : 3;
  if (!ReadField(text, version_ == 2 ? kVersion2 : kVersion3, algorithm) ||
      !ReadField(text, "Encryption", encryption) || !ReadField(text, "Comment", comment) ||
      !ReadBody(text, "Public-Lines", blob_)) {
    return Fail(KeyError(msg::PuttyFileCorrupt));
  }
  // IsEncrypted looks at encryption_, so the fields have to be stored before the checks below.
  algorithm_ = VString(algorithm);
  encryption_ = VString(encryption);
  comment_ = VString(comment);
  if (IsEncrypted() && encryption_ != "aes256-cbc") {
    return Fail(KeyError(msg::CipherUnsupported).With(encryption_));
  }
  // The Argon2 lines exist only in encrypted files of version 3 and stand between the public and
  // the private lines, so this order of reading must stay.
  if ((version_ == 3 && IsEncrypted() && !ReadArgon2(text)) ||
      !ReadBody(text, "Private-Lines", privatePart_) || !ReadHex(text, "Private-MAC", mac_)) {
    return Fail(KeyError(msg::PuttyFileCorrupt));
  }
  // Drops the attributes of an earlier parse. Only the attribute gets the decoded comment;
  // comment_ keeps the bytes that the MAC covers.
  SetAttributes({});
  if (!comment.empty()) SetAttribute(L"Comment", DecodeText(comment).c_str());
  return FinishParsing(AsBytes(blob_));
}

static void Sha1(std::string_view first, std::string_view second, uint8_t* digest) {
  CryptoPP::SHA1 sha1;
  sha1.Update(AsBytes(first).data(), first.size());
  sha1.Update(AsBytes(second).data(), second.size());
  sha1.Final(digest);
}

bool PuttyPrivateKeyFile::DeriveKeys(std::string_view passphrase, Keys& keys) {
  using namespace std::string_view_literals;
  uint8_t* cipherKey = keys.cipherKeyAndIv.data();
  if (version_ == 2) {
    // One SHA-1 digest has 20 bytes, too few for the 32 of the key, so two are made with a counter
    // of 0 and 1 in front of the passphrase. Of their 40 bytes the first 32 are used. The counters
    // need the sv suffix: as plain C strings they would end at their first zero byte.
    SecureBytes digests(2 * CryptoPP::SHA1::DIGESTSIZE);
    Sha1("\0\0\0\0"sv, passphrase, digests.data());
    Sha1("\0\0\0\1"sv, passphrase, digests.data() + CryptoPP::SHA1::DIGESTSIZE);
    memcpy(cipherKey, digests.data(), kKeyLength);
    memset(cipherKey + kKeyLength, 0, kIvLength);
    keys.macKey.New(CryptoPP::SHA1::DIGESTSIZE);
    Sha1("putty-private-key-file-mac-key", IsEncrypted() ? passphrase : ""sv, keys.macKey.data());
    return true;
  }
  if (!IsEncrypted()) return true;  // in version 3, the MAC of a key in clear has an empty key

  const VString& kind = argon2_.kind;
  if (kind != "Argon2id" && kind != "Argon2i" && kind != "Argon2d") return false;
  const argon2_type type = kind == "Argon2id" ? Argon2_id : kind == "Argon2i" ? Argon2_i : Argon2_d;
  // One output of 80 bytes is split in order: 32 for the cipher key, 16 for the IV and 32 for the
  // MAC key.
  SecureBytes output(kKeyLength + kIvLength + kKeyLength);
  argon2_context context = {};
  context.out = output.data();
  context.outlen = static_cast<uint32_t>(output.size());
  // The context takes a pointer to mutable bytes, but with its flags left at zero Argon2 doesn't
  // wipe the password, so the caller's string stays as it is.
  context.pwd = reinterpret_cast<uint8_t*>(const_cast<char*>(passphrase.data()));
  context.pwdlen = static_cast<uint32_t>(passphrase.size());
  context.salt = argon2_.salt.data();
  context.saltlen = static_cast<uint32_t>(argon2_.salt.size());
  context.t_cost = argon2_.passes;
  context.m_cost = argon2_.memory;
  context.lanes = argon2_.parallelism;
  // With more, each pass would start a thread for every lane, and a file may ask for many passes.
  context.threads = 1;
  context.version = ARGON2_VERSION_13;
  // Argon2 checks its parameters itself, so zero passes or a salt under 8 bytes fail here, and
  // Decipher reports a corrupt file.
  if (argon2_ctx(&context, type) != ARGON2_OK) return false;
  memcpy(cipherKey, output.data(), keys.cipherKeyAndIv.size());
  keys.macKey.Assign(output.data() + keys.cipherKeyAndIv.size(), kKeyLength);
  return true;
}

template <class Hash>
static bool MatchesMac(const SecureBytes& key, const SSHPacket& data,
                       const std::vector<uint8_t>& mac) {
  CryptoPP::HMAC<Hash> hmac(key.data(), key.size());
  SecureBytes expected(hmac.DigestSize());
  hmac.CalculateDigest(expected.data(), data.GetView().data(), data.GetLength());
  // The lengths are compared first, because VerifyBufsEqual reads expected.size() bytes from both
  // buffers: 20 with SHA-1, 32 with SHA-256. Its running time doesn't tell where the bytes differ.
  return mac.size() == expected.size() &&
         CryptoPP::VerifyBufsEqual(mac.data(), expected.data(), expected.size());
}

// The public blob and the private part, put together as openssh-key-v1 orders them.
static bool JoinValues(std::string_view algorithm, SSHPacket::Bytes publicBlob,
                       SSHPacket::Bytes privatePart, SSHPacket& values) {
  SSHPacket known = SSHPacket::View(publicBlob), secret = SSHPacket::View(privatePart);
  SSHPacketNoThrowScope quiet(known), quietToo(secret);
  SSHPacket::Bytes name;
  if (!known.GetStringInPlace(&name)) return false;
  values.PutString(name);

  if (algorithm == "ssh-rsa") {
    SSHPacket::Bytes e, n, d, p, q, iqmp;
    if (!known.GetMPIntInPlace(&e) || !known.GetMPIntInPlace(&n) || !secret.GetMPIntInPlace(&d) ||
        !secret.GetMPIntInPlace(&p) || !secret.GetMPIntInPlace(&q) ||
        !secret.GetMPIntInPlace(&iqmp)) {
      return false;
    }
    // PuTTY has e and n in the public blob and d, p, q and iqmp in the private part; the importer
    // reads by position, so they are put in its order here.
    for (const SSHPacket::Bytes number : {n, e, d, iqmp, p, q}) values.PutMPIntBytes(number);
    return true;
  }

  // The values of all other kinds begin with the public ones.
  values.PutBytes(known.GetUnread());
  SSHPacket::Bytes number;
  if (!secret.GetStringInPlace(&number)) return false;
  // The other kinds add just their secret number to the public values, while Ed25519 needs one
  // string of seed and public key.
  if (algorithm != "ssh-ed25519") {
    values.PutMPIntBytes(number);
    return true;
  }
  // PuTTY stores the seed as a number, so zero bytes at its end may be missing.
  constexpr size_t kSeedLength = 32;
  SSHPacket::Bytes publicKey;
  if (number.size() > kSeedLength || !known.GetStringInPlace(&publicKey)) return false;
  // With a stored number of 31 bytes, byte 31 stays zero and the public key still starts at byte
  // 32, which gives 64 bytes in all for a public key of 32.
  SecureBytes seedAndPublic(kSeedLength + publicKey.size());
  memset(seedAndPublic.data(), 0, kSeedLength);
  memcpy(seedAndPublic.data(), number.data(), number.size());
  memcpy(seedAndPublic.data() + kSeedLength, publicKey.data(), publicKey.size());
  values.PutString(AsBytes(seedAndPublic));
  return true;
}

std::unique_ptr<PrivateKey> PuttyPrivateKeyFile::Decipher(const VString& passphrase) {
  Keys keys;
  // Decryption works in place. privatePart_ must stay encrypted, or a second try with another
  // passphrase would start from garbage.
  SecureBytes plain = privatePart_;
  if ((IsEncrypted() && plain.size() % kIvLength != 0) || !DeriveKeys(passphrase, keys)) {
    Fail(KeyError(msg::PuttyFileCorrupt));
    return nullptr;
  }
  if (IsEncrypted()) {
    const auto cipher = CreateCipher("aes256-cbc");
    cipher->SetDecryptionKey(keys.cipherKeyAndIv.data() + kKeyLength, keys.cipherKeyAndIv.data());
    cipher->Decrypt(plain.data(), plain.size());
  }

  // The MAC covers these five strings in this order, with the private part in plain, so it can be
  // checked only after decryption. One changed byte, even in the comment, makes it fail.
  SSHPacket covered(0, /*sensitive=*/true);
  for (const VString& text : {algorithm_, encryption_, comment_}) covered.PutString(text);
  covered.PutString(AsBytes(blob_));
  covered.PutString(AsBytes(plain));
  const bool isGenuine = version_ == 2 ? MatchesMac<CryptoPP::SHA1>(keys.macKey, covered, mac_)
                                       : MatchesMac<CryptoPP::SHA256>(keys.macKey, covered, mac_);
  if (!isGenuine) {
    // A wrong passphrase yields a wrong MAC key and garbage as plain text. Damage to an encrypted
    // file looks the same, so the passphrase is blamed there; a file in clear can only be damaged.
    Fail(KeyError(IsEncrypted() ? msg::PassphraseIncorrect : msg::PuttyFileCorrupt));
    return nullptr;
  }
  SSHPacket values(0, /*sensitive=*/true);
  if (!JoinValues(algorithm_, AsBytes(blob_), AsBytes(plain), values)) {
    Fail(KeyError(msg::PuttyFileCorrupt));
    return nullptr;
  }
  return ImportKey(values);
}

}  // namespace SSH2
