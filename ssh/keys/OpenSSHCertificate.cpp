#include "ssh/keys/OpenSSHCertificate.h"

#include <algorithm>

#include "Library/VUtils/system/VTime.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

std::unique_ptr<PublicKey> OpenSSHCertificate::Clone() const {
  auto key = key_->Clone();
  key->CopyAttributes(*this);
  return key;
}

VString OpenSSHCertificate::GetAlgorithmName() const {
  VString name = key_->GetAlgorithmName();
  if (showsCertificate_) name.Append(kCertificateEnding);
  return name;
}

void OpenSSHCertificate::GetBlob(SSHPacket& out) const {
  if (showsCertificate_) {
    out.PutBytes(blob_);
  } else {
    key_->GetBlob(out);
  }
}

bool OpenSSHCertificate::ImportBlob(SSHPacket& blob) {
  SSHPacketNoThrowScope quiet(blob);
  const SSHPacket::Bytes all = blob.GetUnread();
  if (!ReadFields(blob) || blob.GetRemaining() > 0) return Fail(KeyError(msg::HostKeyUnusable));
  blob_.assign(all.begin(), all.end());
  return true;
}

static bool ReadPrincipals(SSHPacket::Bytes list, std::vector<std::string>& principals) {
  SSHPacket packet = SSHPacket::View(list);
  SSHPacketNoThrowScope quiet(packet);
  principals.clear();
  while (packet.GetRemaining() > 0) {
    SSHPacket::Bytes name;
    if (!packet.GetStringInPlace(&name)) return false;
    principals.emplace_back(AsText(name));
  }
  return true;
}

bool OpenSSHCertificate::ReadFields(SSHPacket& blob) {
  const size_t start = blob.GetReadPosition();
  SSHPacket::Bytes name, nonce, keyId, principals, criticalOptions, extensions, reserved, authority,
      signature;
  uint64_t serial;
  uint32_t type;
  if (!blob.GetStringInPlace(&name) || !AsText(name).ends_with(kCertificateEnding) ||
      CutCertificateEnding(AsText(name)) != key_->GetAlgorithmName() ||
      !blob.GetStringInPlace(&nonce) || !key_->ImportValues(blob) || !blob.GetUInt64(&serial) ||
      !blob.GetUInt32(&type) || !blob.GetStringInPlace(&keyId) ||
      !blob.GetStringInPlace(&principals) || !ReadPrincipals(principals, principals_) ||
      !blob.GetUInt64(&validAfter_) || !blob.GetUInt64(&validBefore_) ||
      !blob.GetStringInPlace(&criticalOptions) || !blob.GetStringInPlace(&extensions) ||
      !blob.GetStringInPlace(&reserved) || !blob.GetStringInPlace(&authority)) {
    return false;
  }
  signedLength_ = blob.GetReadPosition() - start;
  if (!blob.GetStringInPlace(&signature)) return false;
  signature_.assign(signature.begin(), signature.end());
  type_ = Type{type};
  hasCriticalOptions_ = !criticalOptions.empty();

  // An authority that is a certificate itself isn't read: OpenSSH allows no chains, and reading one
  // could go on without end.
  SSHPacket authorityBlob = SSHPacket::View(authority);
  SSHPacketNoThrowScope quiet(authorityBlob);
  SSHPacket::Bytes authorityName;
  authority_.reset();
  if (!authorityBlob.GetStringInPlace(&authorityName)) return false;
  if (AsText(authorityName).ends_with(kCertificateEnding)) return true;
  VReportMessageParams error;
  authority_ = ReadPublicKey(authority, error);
  return true;
}

bool OpenSSHCertificate::Verify(SSHPacket::Bytes data, SSHPacket::Bytes signature) {
  return key_->Verify(data, signature) || Fail(key_->GetLastError());
}

bool OpenSSHCertificate::IsValidForHost(const char* host) {
  const auto now = static_cast<uint64_t>(VFileTimeToTime(VGetSystemTimeAsFileTime()));
  const VString wanted(host);
  const bool namesHost =
      principals_.empty() || std::ranges::any_of(principals_, [&](const std::string& name) {
        return wanted.CompareNoCase(name) == 0;
      });
  if (type_ != Type::Host || hasCriticalOptions_ || now < validAfter_ || now >= validBefore_ ||
      !namesHost) {
    return Fail(KeyError(msg::HostKeyUnusable));
  }
  const SSHPacket::Bytes signedPart = SSHPacket::Bytes(blob_).first(signedLength_);
  return (authority_ && authority_->Verify(signedPart, signature_)) ||
         Fail(KeyError(msg::CertificateAuthorityFailed));
}

}  // namespace SSH2
