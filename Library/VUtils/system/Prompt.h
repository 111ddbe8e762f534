#pragma once

#include "Library/VUtils/system/Console.h"
#include "Library/VUtils/text/VBasicString.h"

// Prompts on the controlling terminal, even when the standard streams are redirected; on stdin and
// stdout when the process has no terminal. Not thread-safe.

// A secret from the command line, which is overwritten where the process list shows it.
VUnicodeString TakeSecretArgument(char* argument);

// Asks on stdin and stdout from now on.
void SetConsoleUseStdio(bool on);
FILE* GetPromptOutput();
FILE* GetPromptInput();

template <class... Arguments>
void VPrintPrompt(const wchar_t* format, const Arguments&... arguments) {
  VWriteStream(GetPromptOutput(), VFormatText(0, format, arguments...));
}

// Reads a line of at most 4095 characters; the rest stays for the next question. An empty one asks
// again unless it is allowed. False, with an empty answer, when the input has ended or fails. A
// hidden answer isn't shown on the terminal, and becomes a secure string. The prompt may be null.
bool VPromptLine(const wchar_t* prompt, VUnicodeString& answer, bool hideInput, bool allowEmpty);

inline constexpr wchar_t kPromptEscape = 27;
inline constexpr wchar_t kPromptInterrupt = 3;

// Reads keys until one of the choices is typed, ignoring case, and returns it as the choices spell
// it. Escape and Ctrl-C also end it; the end of the input counts as Escape.
wchar_t VPromptChar(const wchar_t* prompt, const wchar_t* choices);
// No program calls this yet.
wchar_t VPromptCharWithMessage(const wchar_t* message, const wchar_t* prompt,
                               const wchar_t* choices);

// The handler of SIGINT and SIGQUIT for programs that prompt: restores the terminal's modes, ends
// the line and exits with status 255, without any clean-up.
void OnInterruptSignal(int signal);
