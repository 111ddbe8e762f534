/*
 * Runs two checks on a key, the validity period of its certificate and a public exponent of three,
 * and folds the results into one message. If both apply, their texts become the arguments of a
 * combined warning, so a caller has a single identifier to test.
 */
#include "ssh/client/KeyWarnings.h"

#include "ssh/client/ClientMessages.h"
#include "ssh/client/ICertificate.h"

namespace SSH2 {

static VReportMessageParams GetCertificateWarning(PublicKey& key, IDebugOutput& trace) {
  static constexpr struct {
    const wchar_t *label, *noun;
    bool (ICertificate::*get)(VUnicodeString& out);
  } kFields[] = {
      {L"Subject", L"subject", &ICertificate::GetSubject},
      {L"Issuer", L"issuer", &ICertificate::GetIssuer},
      {L"Serial number", L"serial number", &ICertificate::GetSerialNumber},
  };
  auto* certificate = dynamic_cast<ICertificate*>(&key);
  if (!certificate) return VReportMessageParams();

  trace.Trace(kLevelEvents, L"Validating certificate for publickey authentication.");
  VReportMessageParams warning(msg::IdentityCertificateOutOfDate);
  for (const auto& field : kFields) {
    VUnicodeString value;
    if ((certificate->*field.get)(value)) {
      trace.Trace(kLevelEvents, L"  %1: %2", field.label, value);
    } else {
      trace.Trace(kLevelEvents, L"  Error getting %1: %2", field.noun,
                  key.GetLastError().GetTextTrimmed());
    }
    // Added even when the getter failed, so that subject, issuer and serial number keep their
    // places as arguments of the message.
    warning.With(value);
  }
  // The period is tested last, so the certificate's fields are traced even when there is nothing
  // to warn about.
  return certificate->IsInValidityPeriod() ? VReportMessageParams() : warning;
}

VReportMessageParams GetKeyWarning(PublicKey& key, IDebugOutput& trace) {
  VReportMessageParams outOfDate = GetCertificateWarning(key, trace);
  if (!key.HasPublicExponentThree()) return outOfDate;
  VReportMessageParams weak(msg::IdentityHasExponentThree);
  weak.With(key.GetFingerprint(FingerprintType::MD5, FingerprintEncoding::Hexadecimal));
  if (outOfDate == 0) return weak;
  return VReportMessageParams(msg::TwoKeyWarnings).With(outOfDate.GetText()).With(weak.GetText());
}

}  // namespace SSH2
