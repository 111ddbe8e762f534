#include "keyassist/Questions.h"

#include "Library/VUtils/system/Console.h"
#include "Library/VUtils/system/Prompt.h"
#include "keyassist/KeyassistMessages.h"

void ShowOnTerminal(const VReportMessageParams& message) {
  VPrintPrompt(L"%1!s!", message.GetText());
}

void ShowNotice(const VUnicodeString& text) {
  FILE* const output = GetPromptOutput();
  VWriteStream(output == stdout ? stderr : output, text);
}

void ShowFailure(const VReportMessageParams& status) {
  if (status != 0) VWriteStderr(status.GetText());
}

bool MayPrompt(KeyassistUnix& application) {
  if (application.GetCommandLine().mayPrompt) return true;
  ShowFailure(VReportMessageParams(msg::PromptNotAllowed));
  application.Stop(msg::PromptNotAllowed);
  return false;
}

bool AskLine(KeyassistUnix& application, const VUnicodeString& prompt, VUnicodeString& answer,
             bool isHidden) {
  return MayPrompt(application) &&
         VPromptLine(prompt.c_str(), answer, isHidden, /*allowEmpty=*/true);
}

bool AskYesOrNo(KeyassistUnix& application, const wchar_t* prompt) {
  VUnicodeString answer;
  return MayPrompt(application) &&
         VPromptLine(prompt, answer, /*hideInput=*/false, /*allowEmpty=*/false) &&
         (answer[0] == L'y' || answer[0] == L'Y');
}

bool AskToContinue(KeyassistUnix& application, const VReportMessageParams& warning) {
  ShowOnTerminal(warning);
  return AskYesOrNo(application, L"Do you wish to continue? (y/n): ");
}
