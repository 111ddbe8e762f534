#pragma once

#include "ssh/packet/IRemoteCapabilities.h"

namespace SSH2 {

// Servers know X.509 keys under three generations of names, which are tried from the newest on. A
// key chooses its name and its signature by bits of the capability word that it is given.
enum class X509Form {
  Sha256,    // x509v3-rsa2048-sha256
  Standard,  // x509v3-ssh-rsa, x509v3-ssh-dss
  Legacy,    // x509v3-sign-rsa, x509v3-sign-dss
  None,      // for keys without a certificate, which have one name
};

inline constexpr uint32_t kX509Sha1Signatures = CapabilityWord(Capability::Sha1InX509RsaSignatures);
inline constexpr uint32_t kX509StandardNames = CapabilityWord(Capability::NewerX509Signatures);
inline constexpr uint32_t kX509Sha256Name = CapabilityWord(Capability::X509RsaSha256);

constexpr X509Form GetNewestX509Form(uint32_t peer) {
  if (peer & kX509Sha256Name) return X509Form::Sha256;
  return peer & kX509StandardNames ? X509Form::Standard : X509Form::Legacy;
}

// False when there is no older one.
constexpr bool StepToOlder(X509Form& form) {
  if (form != X509Form::Sha256 && form != X509Form::Standard) return false;
  form = form == X509Form::Sha256 ? X509Form::Standard : X509Form::Legacy;
  return true;
}

constexpr uint32_t GetCompatibilityWord(uint32_t peer, X509Form form) {
  if (form == X509Form::None) return peer;
  uint32_t word = peer & ~(kX509StandardNames | kX509Sha256Name);
  if (form != X509Form::Legacy) word |= kX509StandardNames;
  if (form == X509Form::Sha256) word |= kX509Sha256Name;
  return word;
}

}  // namespace SSH2
