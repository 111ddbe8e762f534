#pragma once

#include <memory>

#include "ssh/keys/KeyBase.h"
#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

// A public key. Set the signature algorithm before every verification: a key of RSA accepts any of
// its three names until then.
class PublicKey : public KeyBase {
 public:
  virtual std::unique_ptr<PublicKey> Clone() const = 0;  // a certificate gives its plain key

  // The blob as it travels: string name and the kind's values, and nothing behind them.
  virtual bool ImportBlob(SSHPacket& blob) = 0;
  virtual void GetBlob(SSHPacket& out) const = 0;
  virtual int GetBitSize() const = 0;
  virtual bool Equals(const PublicKey& other) const;  // the same kind and values

  // Whether a blob is this key's. MatchesBlobCompat also accepts another encoding of the key.
  virtual bool MatchesBlob(SSHPacket::Bytes blob) const;
  virtual bool MatchesBlobCompat(SSHPacket::Bytes blob) const;

  // With true, a certificate shows its own name and blob, with false those of the key in it.
  virtual void SetCertificateMode(bool) {}
  virtual const PublicKey& GetPlainKey() const { return *this; }

  // `signature` holds string name and string signature, and nothing behind them.
  virtual bool Verify(SSHPacket::Bytes data, SSHPacket::Bytes signature) = 0;

  virtual VString GetFingerprint(FingerprintType type, FingerprintEncoding encoding) const;
  // What a user should know before trusting it.
  void AppendWarnings(VUnicodeString& text) const;
};

// An empty key, or certificate, of that kind. Null for an unknown name.
std::unique_ptr<PublicKey> CreatePublicKey(const char* algorithm);
// The key that a blob holds. A damaged blob gives msg::HostKeyUnusable, also for a user's key.
std::unique_ptr<PublicKey> ReadPublicKey(SSHPacket::Bytes blob, VReportMessageParams& error);

}  // namespace SSH2
