#pragma once

#include "Library/VUtils/system/Console.h"
#include "Library/VUtils/text/VBasicString.h"

// Questions to whoever sits at the terminal, also when the standard streams lead elsewhere. They
// fall back to stdin and stdout where the process has no terminal. For one thread at a time.

// Asks on stdin and stdout from now on.
void SetConsoleUseStdio(bool on);
FILE* GetPromptOutput();
FILE* GetPromptInput();

template <class... Arguments>
void VPrintPrompt(const wchar_t* format, const Arguments&... arguments) {
  VWriteStream(GetPromptOutput(), VFormatText(0, format, arguments...));
}

// Reads a line of at most 255 characters; what goes beyond stays for the next question. An empty
// one asks again unless it is allowed. False, with an empty answer, when the input has ended or
// fails. A hidden answer isn't shown on the terminal, and becomes a secure string. The prompt may
// be null.
bool VPromptLine(const wchar_t* prompt, VUnicodeString& answer, bool hideInput, bool allowEmpty);

inline constexpr wchar_t kPromptEscape = 27;
inline constexpr wchar_t kPromptInterrupt = 3;

// Asks for one key until it is among the choices, whatever its case, and answers it as it stands
// there. Also ends with Escape, to which the end of the input amounts, and with Ctrl-C.
wchar_t VPromptChar(const wchar_t* prompt, const wchar_t* choices);
wchar_t VPromptCharWithMessage(const wchar_t* message, const wchar_t* prompt,
                               const wchar_t* choices);
