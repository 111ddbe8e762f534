#include "Library/VUtils/system/Prompt.h"

#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <cwchar>
#include <cwctype>

#include "Library/VUtils/text/Encoding.h"

// A secret that the locale can't decode keeps its bytes. An empty passphrase would leave a key in
// clear.
VUnicodeString TakeSecretArgument(char* argument) {
  VUnicodeString secret(argument, StringMode::Secure);
  if (secret.IsEmpty()) secret = VFileNameFromNative(argument);
  memset(argument, 'X', strlen(argument));
  return secret;
}

static bool useStdio = false;

static FILE* OpenTerminal(const char* mode, FILE* otherwise) {
  FILE* terminal = fopen("/dev/tty", mode);
  if (!terminal) return otherwise;
  setvbuf(terminal, nullptr, _IONBF, 0);  // a buffer would keep the passwords that are typed
  return terminal;
}

void SetConsoleUseStdio(bool on) {
  useStdio = on;
}

FILE* GetPromptOutput() {
  if (useStdio) return stdout;
  static FILE* const terminal = OpenTerminal("we", stdout);
  return terminal;
}

FILE* GetPromptInput() {
  if (useStdio) return stdin;
  static FILE* const terminal = OpenTerminal("re", stdin);
  return terminal;
}

// The terminal whose modes a prompt has changed, or -1; what they were, and what they are.
static std::atomic<int> changedTerminal = -1;
static termios savedModes, changedModes;

// Async-signal-safe.
static void RestoreTerminalModes() {
  const int terminal = changedTerminal;
  if (terminal != -1) tcsetattr(terminal, TCSANOW, &savedModes);
}

// After a stop, the shell continues the program with the shell's own terminal modes.
static void OnContinueSignal(int) {
  const int terminal = changedTerminal, error = errno;
  if (terminal != -1) tcsetattr(terminal, TCSANOW, &changedModes);
  errno = error;
}

namespace {

// Switches local modes of a terminal off for one scope; does nothing to any other input.
class TerminalModesOff {
 public:
  TerminalModesOff(FILE* input, tcflag_t modes) {
    if (!modes || tcgetattr(fileno(input), &savedModes) != 0) return;
    changedModes = savedModes;
    changedModes.c_lflag &= ~modes;
    changedTerminal = fileno(input);
    signal(SIGCONT, OnContinueSignal);
    changed_ = tcsetattr(fileno(input), TCSANOW, &changedModes) == 0;
  }
  ~TerminalModesOff() {
    signal(SIGCONT, SIG_DFL);
    RestoreTerminalModes();
    changedTerminal = -1;
  }
  TerminalModesOff(const TerminalModesOff&) = delete;
  TerminalModesOff& operator=(const TerminalModesOff&) = delete;

  bool HasChangedModes() const { return changed_; }

 private:
  bool changed_ = false;
};

}  // namespace

void OnInterruptSignal(int) {
  constexpr int kInterrupted = 255;
  RestoreTerminalModes();
  [[maybe_unused]] const ssize_t written = write(STDOUT_FILENO, "\n", 1);
  _exit(kInterrupted);
}

static wint_t ReadChar(FILE* input) {
  for (;;) {
    clearerr(input);  // a terminal goes on after its end of input
    const wint_t ch = fgetwc(input);
    if (ch != WEOF || feof(input)) return ch;
    if (errno == EAGAIN) {
      pollfd readable{fileno(input), POLLIN, 0};
      poll(&readable, 1, -1);
    } else if (errno != EINTR) {
      return WEOF;
    }
  }
}

static bool ReadLine(FILE* input, VUnicodeString& line) {
  constexpr size_t kLongest = 4095;  // a terminal gives no more at a time
  wchar_t* text = line.GetBuffer(kLongest);
  size_t length = 0;
  wint_t ch = 0;
  while (length < kLongest && (ch = ReadChar(input)) != WEOF && ch != L'\n') {
    text[length++] = static_cast<wchar_t>(ch);
  }
  const bool failed = ch == WEOF && (length == 0 || ferror(input));
  line.SetLength(failed ? 0 : length);
  return !failed;
}

bool VPromptLine(const wchar_t* prompt, VUnicodeString& answer, bool hideInput, bool allowEmpty) {
  answer.Empty();
  if (hideInput) answer.MakeSecure();
  FILE* input = GetPromptInput();
  bool hidden, read;
  {
    const TerminalModesOff modes(input, hideInput ? ECHO : 0);
    hidden = modes.HasChangedModes();
    do {
      if (prompt) VPrintPrompt(L"%1!s!", prompt);
      read = ReadLine(input, answer);
    } while (read && answer.IsEmpty() && !allowEmpty);
  }
  if (hidden) VPrintPrompt(L"\n");  // the Enter key wasn't shown either
  return read;
}

wchar_t VPromptChar(const wchar_t* prompt, const wchar_t* choices) {
  FILE* input = GetPromptInput();
  for (;;) {
    wint_t key;
    {
      const TerminalModesOff modes(input, ECHO | ICANON);
      VPrintPrompt(L"\n%1!s!", prompt);
      key = ReadChar(input);
    }
    if (key == WEOF) key = kPromptEscape;
    if (key == kPromptEscape || key == kPromptInterrupt) {
      VPrintPrompt(L"\n");
      return static_cast<wchar_t>(key);
    }
    VPrintPrompt(L"%1!c!", key);
    for (const wchar_t* choice = choices; *choice; ++choice) {
      if (towlower(static_cast<wint_t>(*choice)) != towlower(key)) continue;
      VPrintPrompt(L"\n");
      return *choice;
    }
  }
}

wchar_t VPromptCharWithMessage(const wchar_t* message, const wchar_t* prompt,
                               const wchar_t* choices) {
  VPrintPrompt(L"\n%1!s!", message);
  return VPromptChar(prompt, choices);
}
