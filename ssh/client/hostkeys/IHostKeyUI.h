#pragma once

#include "ssh/keys/PublicKey.h"

namespace SSH2 {

// Takes the answer to IHostKeyUI::VerifyHostKey, at any later time; one answer counts.
class IHostKeyDecision : public IUnknown {
 public:
  virtual void ContinueKeyExchange() = 0;  // trusts the key this once
  virtual void AcceptHostKey() = 0;        // the same, and saves it if it may be saved
  virtual void RejectHostKey() = 0;
};

// A host key that no database confirms.
struct HostKeyDoubt {
  VReportMessageParams message;  // for the user: what is wrong, and what to do
  bool isNewHost = false;        // else other keys are known for it, and this may be an impostor
  bool maySave = false;
};

// Decides about host keys that no database confirms.
class IHostKeyUI : public IUnknown {
 public:
  // The doubt and the key last as long as the decision.
  virtual void VerifyHostKey(const HostKeyDoubt& doubt, const PublicKey& key,
                             IHostKeyDecision* decision) = 0;
  virtual void ShowMessage(const VReportMessageParams& message) = 0;  // why the key wasn't saved
};

}  // namespace SSH2
