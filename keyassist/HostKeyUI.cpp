#include "keyassist/HostKeyUI.h"

#include "Library/VUtils/system/Prompt.h"
#include "keyassist/KeyassistMessages.h"
#include "keyassist/Questions.h"
#include "ssh/keys/Fingerprints.h"

void HostKeyUI::VerifyHostKey(const SSH2::HostKeyDoubt& doubt, const SSH2::PublicKey& key,
                              SSH2::IHostKeyDecision* decision) {
  const VUnicodeString description =
      doubt.message.GetText() + SSH2::DescribeHostKeyFingerprints(key);
  if (doubt.isNewHost && application_.GetCommandLine().acceptsNewHostKeys) {
    ShowNotice(description + VReportMessageParams(msg::HostKeyAcceptedByOption).GetText());
    return decision->AcceptHostKey();
  }

  VPrintPrompt(L"%1!s!", description);
  ShowOnTerminal(
      VReportMessageParams(doubt.maySave ? msg::TrustAndSaveAdvice : msg::TrustOnceAdvice));
  const wchar_t* question =
      doubt.maySave ? L"Accept and save? (y/n)" : L"Accept and continue? (y/n)";
  if (!AskYesOrNo(application_, question)) return decision->RejectHostKey();
  if (!doubt.maySave) return decision->ContinueKeyExchange();
  ShowOnTerminal(VReportMessageParams(msg::AcceptingHostKey));
  decision->AcceptHostKey();
}

void HostKeyUI::ShowMessage(const VReportMessageParams& message) {
  ShowFailure(message);
}
