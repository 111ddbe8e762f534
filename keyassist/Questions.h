#pragma once

#include "keyassist/KeyassistUnix.h"

// What all of keyassist's prompts are made of. They talk on the terminal; failures go to standard
// error.

void ShowOnTerminal(const VReportMessageParams& message);
// For a text that no question follows. Without a terminal it goes to standard error, as the list of
// -s is on standard output.
void ShowNotice(const VUnicodeString& text);
void ShowFailure(const VReportMessageParams& status);  // nothing for identifier 0

// With --noprompt: says so, stops the program and answers false.
bool MayPrompt(KeyassistUnix& application);

// The answer may be empty. False with --noprompt, and when the input has ended.
bool AskLine(KeyassistUnix& application, const VUnicodeString& prompt, VUnicodeString& answer,
             bool isHidden = true);
bool AskYesOrNo(KeyassistUnix& application, const wchar_t* prompt);
bool AskToContinue(KeyassistUnix& application, const VReportMessageParams& warning);
