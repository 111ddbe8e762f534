/*
 * Holds the steps that private key formats share, while a derived class parses the file and
 * deciphers it. Parsing ends in FinishParsing; later Unlock deciphers the key, checks it against
 * the public blob and merges the attributes of file and key. Login keeps the unlocked key, so that
 * later requests need no passphrase.
 */
#include "ssh/keys/PrivateKeyFile.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

bool PrivateKeyFile::EncodePassphrase(const wchar_t* passphrase, VString& encoded) {
  encoded.MakeSecure();
  return !passphrase || VTryUnicodeToUTF8(passphrase, encoded) ||
         Fail(KeyError(msg::NoUnicodeMapping));
}

bool PrivateKeyFile::FinishParsing(SSHPacket::Bytes publicBlob) {
  isRead_ = true;
  publicBlob_.assign(publicBlob.begin(), publicBlob.end());
  // A key unlocked from earlier contents must not answer for the new ones.
  unlocked_.reset();
  return true;
}

bool PrivateKeyFile::ExportKey(const PrivateKey& key, SSHPacket& values) {
  key.ExportOpenSSHPrivate(values);
  return !values.IsEmpty() || Fail(KeyError(msg::PrivateKeyNotExportable));
}

std::unique_ptr<PrivateKey> PrivateKeyFile::ImportKey(SSHPacket& values) {
  SSHPacketNoThrowScope quiet(values);
  const size_t start = values.GetReadPosition();
  VString name;
  if (!values.GetString(name)) {
    Fail(KeyError(msg::FileFormatIncorrect));
    return nullptr;
  }
  // The name was only peeked at to choose the class; ImportOpenSSHPrivate reads it again.
  values.SetReadPosition(start);
  auto key = CreatePrivateKey(name.c_str());
  if (!key) {
    Fail(KeyError(msg::AlgorithmNotSupported).With(name));
  } else if (!key->ImportOpenSSHPrivate(values)) {
    Fail(key->GetLastError());
    key.reset();
  }
  return key;
}

std::unique_ptr<PrivateKey> PrivateKeyFile::Unlock(const wchar_t* passphrase) {
  VString encoded;
  // A null or empty passphrase for an encrypted file ends here, so Decipher can rely on a filled
  // one.
  if (IsEncrypted() && (!EncodePassphrase(passphrase, encoded) || encoded.IsEmpty())) {
    Fail(KeyError(msg::PassphraseIncorrect));
    return nullptr;
  }
  auto key = Decipher(encoded);
  if (!key) return nullptr;

  SSHPacket derived;
  key->GetPublicKey().GetBlob(derived);
  // Without a public key in clear, the file learns it from the first successful unlocking.
  if (publicBlob_.empty()) {
    publicBlob_.assign(derived.GetView().begin(), derived.GetView().end());
  } else if (!key->GetPublicKey().MatchesBlobCompat(publicBlob_)) {
    // The user would sign with another key than the file shows.
    Fail(KeyError(msg::FileFormatIncorrect));
    return nullptr;
  }
  for (const KeyAttributes::Item& item : key->GetAttributes()) {
    SetAttribute(item.first.c_str(), item.second.c_str());
  }
  key->AddMissingAttributes(GetAttributes());
  return key;
}

bool PrivateKeyFile::Login(const wchar_t* passphrase) {
  unlocked_ = Unlock(passphrase);
  return unlocked_ != nullptr;
}

std::unique_ptr<PrivateKey> PrivateKeyFile::GetPrivateKey(const wchar_t* passphrase) {
  // The caller gets a copy, since unlocked_ has to serve later calls too.
  return unlocked_ ? unlocked_->Clone() : Unlock(passphrase);
}

std::unique_ptr<PublicKey> PrivateKeyFile::ReadKey(size_t) {
  // Unlock is called for the blob it stores; the private key itself is dropped.
  if (publicBlob_.empty() && !Unlock(nullptr)) return nullptr;
  VReportMessageParams error;
  auto key = ReadPublicKey(publicBlob_, error);
  if (key) {
    key->AddMissingAttributes(GetAttributes());
  } else {
    Fail(error);
  }
  return key;
}

}  // namespace SSH2
