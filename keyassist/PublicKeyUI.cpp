#include "keyassist/PublicKeyUI.h"

#include "Library/VUtils/system/Console.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "keyassist/Questions.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/packet/SshMessages.h"

static void PrintPublicKeyError(const VReportMessageParams& status) {
  if (status == 0 || status == msg::IdentitySkipped) return;
  VPrintStderr(L"Public key authentication error.\n%1!s!", status.GetText());
}

bool PublicKeyUI::UseAgent() {
  return application_.GetConfig().triesAllAgentKeys && commandLine_.identityFile.IsEmpty();
}

bool PublicKeyUI::OffersIdentities() {
  return !commandLine_.identityFile.IsEmpty() || application_.GetConfig().triesPublicKeyFolder;
}

void PublicKeyUI::OnStatus(const VReportMessageParams& status, Method* method) {
  ShowFailure(status);
  if (status == 0) {
    method->Begin(commandLine_.user.c_str());
  } else {
    method->NextMethod();
  }
}

void PublicKeyUI::SelectIdentity(const VReportMessageParams& status, Method* method) {
  if (!commandLine_.identityFile.IsEmpty()) {
    PrintPublicKeyError(status);
    return status == 0 ? method->UseKeyStore(commandLine_.identityFile.c_str())
                       : method->NextMethod();
  }
  // The user hasn't asked for the keys of the agent and of the folder: if one isn't accepted or
  // can't be opened, that is no error to report.
  const bool isUsual = status == msg::PublicKeyLoginFailed || status == msg::PassphraseIncorrect ||
                       status == msg::PublicPartNotLoaded || status == msg::ServerTakesNoSuchKey;
  if (!isUsual) PrintPublicKeyError(status);
  const wchar_t* folder = application_.GetConfig().publicKeyFolder.c_str();
  if (VFileStatus(folder).IsDirectory()) {
    method->UseKeyStore(folder);
  } else {
    method->NextMethod();
  }
}

void PublicKeyUI::PromptForPassphrase(const VReportMessageParams& status,
                                      const VUnicodeString& comment, Method* method) {
  constexpr int kMostTries = 3;
  PrintPublicKeyError(status);
  VUnicodeString passphrase = commandLine_.passphrase;
  if (status != 0 && !passphrase.IsEmpty()) return method->NextMethod();
  wrongPassphrases_ = status == 0 ? 0 : wrongPassphrases_ + 1;
  if (wrongPassphrases_ == kMostTries) return method->SkipKey();
  if (passphrase.IsEmpty()) {
    VUnicodeString prompt;
    prompt.FormatMessage(comment.IsEmpty() ? L"Passphrase: " : L"Passphrase (%1!s!): ", comment);
    if (!AskLine(application_, prompt, passphrase)) return method->Cancel();
  }
  method->SubmitPassphrase(passphrase.c_str());
}

void PublicKeyUI::ConfirmKeyWarning(const VReportMessageParams& warning, Method* method) {
  if (AskToContinue(application_, warning)) return method->ProceedWithKey();
  if (application_.IsStopped()) {
    method->Cancel();
  } else {
    method->SkipKey();
  }
}
