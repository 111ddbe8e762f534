#include "keyassist/KeyboardInteractiveUI.h"

#include <algorithm>

#include "Library/VUtils/system/Prompt.h"
#include "keyassist/Questions.h"

static bool AsksForPassword(VUnicodeString prompt) {
  prompt.MakeLower();
  return prompt.find(L"assword") != VUnicodeString::npos;
}

void KeyboardInteractiveUI::OnStatus(const VReportMessageParams& status,
                                     SSH2::IAuthenticatorKeyboardInteractive* method) {
  ShowFailure(status);
  if (status != 0 && (!wasUserAsked_ || wasPasswordUsed_)) return method->NextMethod();
  wasUserAsked_ = false;
  method->Begin(application_.GetCommandLine().user.c_str());
}

void KeyboardInteractiveUI::ShowPrompts(const SSH2::InteractiveRequest& request,
                                        SSH2::IAuthenticatorKeyboardInteractive* method) {
  const CommandLine& line = application_.GetCommandLine();
  const auto isForPassword = [&line](const auto& prompt) {
    return !line.password.IsEmpty() && AsksForPassword(prompt.text);
  };
  const bool isUserAsked = !std::ranges::all_of(request.prompts, isForPassword);
  for (const VUnicodeString& title : {request.name, request.instruction}) {
    if (title.IsEmpty()) continue;
    if (isUserAsked) {
      VPrintPrompt(L"%1!s!\n", title);
    } else {
      ShowNotice(title + L"\n");
    }
  }
  std::vector<VUnicodeString> responses;
  for (const auto& prompt : request.prompts) {
    if (isForPassword(prompt)) {
      if (std::exchange(wasPasswordUsed_, true)) return method->NextMethod();
      responses.push_back(line.password);
      continue;
    }
    if (!line.mayPrompt) VPrintPrompt(L"%1!s!", prompt.text);  // what would have been asked
    if (!AskLine(application_, prompt.text, responses.emplace_back(), !prompt.echo)) {
      return method->Cancel();
    }
    wasUserAsked_ = true;
  }
  method->SendResponses(responses);
}
