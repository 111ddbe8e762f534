/*
 * Reduces certificate names to those of their signatures and records the last error.
 */
#include "ssh/keys/KeyBase.h"

namespace SSH2 {

// Returns a view into the argument, which must outlive it.
std::string_view CutCertificateEnding(std::string_view algorithm) {
  if (algorithm.ends_with(kCertificateEnding)) algorithm.remove_suffix(kCertificateEnding.size());
  return algorithm;
}

void KeyBase::SetSignatureAlgorithm(const char* name) {
  signatureAlgorithm_ = VString(CutCertificateEnding(name));
}

bool KeyBase::Fail(VReportMessageParams error) {
  lastError_ = std::move(error);
  return false;
}

}  // namespace SSH2
