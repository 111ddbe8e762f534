/*
 * Runs console code in a child process that talks to the test through a pseudo-terminal or a pair
 * of pipes. At a terminal the test waits for a prompt, types an answer and compares what comes
 * back, so reading and typing have to alternate as the child expects. Both the child and each wait
 * for its output have a time limit.
 */
#include "Library/VUtils/system/Console.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <pty.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <string>

#include "Library/VUtils/system/Prompt.h"

// A child process that talks through one descriptor.
class Conversation {
 public:
  ~Conversation() {
    // Closing comes first: a child still waiting for input then sees its terminal or pipe go away
    // and can end, which lets waitpid return.
    close(descriptor_);
    waitpid(child_, nullptr, 0);
  }

  // Runs `work` at a terminal of its own.
  template <class Work>
  static Conversation AtTerminal(Work work) {
    int master = -1;
    const pid_t child = forkpty(&master, nullptr, nullptr, nullptr);
    if (child == 0) Run(work);
    return Conversation(child, master);
  }

  // Runs `work` with `input` on its standard input, and its standard output read here.
  template <class Work>
  static Conversation OnPipes(const std::string& input, Work work) {
    int in[2], out[2];
    EXPECT_EQ(pipe(in) + pipe(out), 0);
    const pid_t child = fork();
    if (child == 0) {
      dup2(in[0], STDIN_FILENO);
      dup2(out[1], STDOUT_FILENO);
      // Left open, this copy of the write end would keep the child from ever seeing the end of its
      // own input.
      close(in[1]);
      close(out[0]);
      Run(work);
    }
    close(in[0]);
    close(out[1]);
    EXPECT_EQ(write(in[1], input.data(), input.size()), static_cast<ssize_t>(input.size()));
    close(in[1]);
    return Conversation(child, out[0]);
  }

  void Type(std::string_view keys) {
    ASSERT_EQ(write(descriptor_, keys.data(), keys.size()), static_cast<ssize_t>(keys.size()));
  }

  // What the child wrote up to and including `text`, or all of it when `text` is empty.
  std::string ReadUntil(std::string_view text) {
    std::string read;
    char byte;
    pollfd readable{descriptor_, POLLIN, 0};
    // Going byte by byte leaves whatever follows `text` for the next call.
    while (text.empty() || !read.ends_with(text)) {
      const bool came = poll(&readable, 1, 20000) == 1;
      if (!came || ::read(descriptor_, &byte, 1) != 1) {
        // Running out of output is expected only when everything was asked for; 20 seconds without
        // a byte is a failure either way.
        EXPECT_TRUE(came && text.empty()) << "got «" << read << "» instead of «" << text << "»";
        break;
      }
      read += byte;
    }
    return read;
  }

  bool Echoes() const {
    termios modes;
    return tcgetattr(descriptor_, &modes) == 0 && (modes.c_lflag & ECHO);
  }

 private:
  Conversation(pid_t child, int descriptor) : child_(child), descriptor_(descriptor) {}

  template <class Work>
  [[noreturn]] static void Run(Work work) {
    alarm(60);
    work();
    // A normal exit would run handlers and flush stdio buffers copied from the test process.
    _exit(0);
  }

  const pid_t child_;
  const int descriptor_;
};

TEST(Prompt, HidesAnswersAtTheTerminal) {
  auto terminal = Conversation::AtTerminal([] {
    VUnicodeString password, name;
    const bool first = VPromptLine(L"Password: ", password, true, false);
    const bool second = VPromptLine(L"Name: ", name, false, true);
    VPrintPrompt(L"[%1!s!][%2!s!]%3!d!%4!d!%5!d!.", password, name, first, second,
                 password.IsSecure());
    VPrintPrompt(L"%1!d!.", VPromptLine(nullptr, name, true, true));
  });
  terminal.ReadUntil("Password: ");
  // Echo must be off before the prompt appears, or quick typing would be shown.
  EXPECT_FALSE(terminal.Echoes());
  terminal.Type("\n");
  terminal.ReadUntil("Password: ");  // an empty one isn't allowed
  terminal.Type("s\xC3\xA9same\n");
  EXPECT_EQ(terminal.ReadUntil("Name: "), "\r\nName: ");
  EXPECT_TRUE(terminal.Echoes());
  terminal.Type("\n");
  EXPECT_EQ(terminal.ReadUntil("."), "\r\n[s\xC3\xA9same][]111.");
  terminal.Type("\x04");  // the end of the input
  EXPECT_EQ(terminal.ReadUntil("."), "\r\n0.");
  EXPECT_TRUE(terminal.Echoes());
}

TEST(Prompt, TakesSingleKeysAtTheTerminal) {
  auto terminal = Conversation::AtTerminal([] {
    VPrintPrompt(L"<%1!c!>", VPromptCharWithMessage(L"New key.", L"Accept? ", L"yn"));
    VPrintPrompt(L"<%1!d!>", VPromptChar(L"Sure? ", L"yn"));
  });
  EXPECT_EQ(terminal.ReadUntil("? "), "\r\nNew key.\r\nAccept? ");
  terminal.Type("x");
  // 'x' isn't among the choices, so the question comes again. 'Y' is accepted as 'y', and Escape
  // gives 27.
  EXPECT_EQ(terminal.ReadUntil("? "), "x\r\nAccept? ");
  terminal.Type("Y");
  EXPECT_EQ(terminal.ReadUntil("? "), "Y\r\n<y>\r\nSure? ");
  terminal.Type("\x1B");
  EXPECT_EQ(terminal.ReadUntil(">"), "\r\n<27>");
}

TEST(Prompt, ReadsScriptsToTheirEnd) {
  // One answer takes at most 4095 characters here, and the other 5 of the 4100 come as the next.
  // "last" counts although no newline follows it, and a key prompt at the end of the input gives
  // 27.
  const std::string longLine(4100, 'a');
  auto script = Conversation::OnPipes("first\n\n" + longLine + "\nlast", [] {
    SetConsoleUseStdio(true);
    VUnicodeString answer;
    while (VPromptLine(L"?", answer, true, true)) VPrintStdout(L"%1!d!", answer.GetLength());
    VPrintStdout(L"%1!d!", VPromptChar(L"", L"yn"));
  });
  EXPECT_EQ(script.ReadUntil(""), "?5?0?4095?5?4?\n\n27");
}

TEST(Console, WritesEverythingInOrder) {
  const std::string large(1 << 20, 'x');
  auto output = Conversation::OnPipes("", [&] {
    // A megabyte exceeds what a pipe holds by default, so non-blocking writes fall short at some
    // point and the output has to be continued.
    fcntl(STDOUT_FILENO, F_SETFL, O_NONBLOCK);
    // "1 " can wait in the stdio buffer, which _exit won't flush, so it has to be pushed out ahead
    // of the text that follows.
    printf("1 ");
    VWriteStdout(L"\u20AC ");
    VWriteStdout(large.c_str());
    VPrintStdout(L" %2 %1!03d!", 7, "done");
  });
  EXPECT_EQ(output.ReadUntil(""), "1 \xE2\x82\xAC " + large + " done 007");
}
