#pragma once

#include "keyassist/KeyassistUnix.h"
#include "ssh/client/hostkeys/IHostKeyUI.h"

// Asks the user whether to trust a server's key. --accepthostkeys answers for new hosts only: a key
// that contradicts a stored one may be an impostor's.
class HostKeyUI final : public VUnknown<SSH2::IHostKeyUI> {
 public:
  explicit HostKeyUI(KeyassistUnix& application) : application_(application) {}

  void VerifyHostKey(const SSH2::HostKeyDoubt& doubt, const SSH2::PublicKey& key,
                     SSH2::IHostKeyDecision* decision) override;
  void ShowMessage(const VReportMessageParams& message) override;

 private:
  KeyassistUnix& application_;
};
