#pragma once

#include "server/tervoxd/auth/Authenticator.h"
#include "ssh/keys/PublicKey.h"

// "publickey". The client first asks whether a key is accepted, and then proves with a signature
// that it has the private key. A refused question doesn't count as a failed log-in.
class PublicKeyAuthenticator final : public Authenticator {
 public:
  using Authenticator::Authenticator;

  void Authenticate(SSH2::SSHPacket& request, IUser& user) override;
  bool IsAllowedFor(IUser& user) const override;
  const char* GetMethodName() const override { return "publickey"; }

 private:
  using KeyPointer = std::unique_ptr<SSH2::PublicKey>;

  // These three log each refusal.
  bool IsTypeAllowed(const VString& algorithm, IUser& user) const;
  bool IsTypeSupported(const VString& algorithm, const SSH2::PublicKey& key, IUser& user) const;
  KeyPointer ReadKey(const VString& algorithm, SSH2::SSHPacket::Bytes blob, IUser& user) const;
  // On success, `key` is the user's stored one, which has options, or a new one that is to be
  // saved.
  bool Authorize(KeyPointer& key, const VString& algorithm, bool isSigned, IUser& user) const;
  bool Verify(SSH2::PublicKey& key, const VString& algorithm, SSH2::SSHPacket& request);

  // The algorithm that the client announced for the verified signature, and the one that it used.
  VString announced_, used_;
};
