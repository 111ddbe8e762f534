#pragma once

#include "ssh/keys/PublicKey.h"

namespace SSH2 {

// A key whose blob is its name and the numbers of its kind. Certificates hold one and read those
// same numbers into it.
class PlainPublicKey : public PublicKey {
 public:
  bool ImportBlob(SSHPacket& blob) final;
  void GetBlob(SSHPacket& out) const final;
  bool Verify(SSHPacket::Bytes data, SSHPacket::Bytes signature) final;

  // What follows the name. A failure leaves the key as it was.
  bool ImportValues(SSHPacket& values);
  virtual void PutValues(SSHPacket& out) const = 0;

 protected:
  // Reads and checks; may throw as Crypto++ does.
  virtual bool ReadValues(SSHPacket& values) = 0;
  virtual bool VerifyValue(std::string_view name, SSHPacket::Bytes data,
                           SSHPacket::Bytes signature) const = 0;
};

}  // namespace SSH2
