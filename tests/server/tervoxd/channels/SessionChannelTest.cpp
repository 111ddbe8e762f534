#include <sys/stat.h>

#include "server/tervoxd/channels/SubsystemRegistry.h"
#include "server/tervoxd/channels/TerminalModes.h"
#include "ssh/keys/PublicKey.h"
#include "tests/server/tervoxd/channels/SessionFixture.h"
#include "tests/support/TestClock.h"

namespace {

using SSH2::Lines;

constexpr char kNoModes[] = "";

struct SessionChannel : SessionChannelTest {
  // Programs wait here until the test lets them go on.
  std::string gate = folder / "gate";
  SessionChannel() { mkfifo(gate.c_str(), 0600); }
  void OpenGate() { WriteTestFile(gate, "\n"); }

  // The user has logged in with a key that has this attribute.
  void AllowOnly(const wchar_t* attribute, const wchar_t* value) {
    auto key = SSH2::CreatePublicKey("ssh-ed25519");
    key->SetAttribute(attribute, value);
    session->user->SetAuthenticatedKey(std::move(key));
  }
};

TEST_F(SessionChannel, GivesEachRequestOneAnswer) {
  RegisterSubsystem("refusing", [](auto&&...) { return VUnknownPointer<IUnknown>(); });
  Open();
  const std::string success = "success 7", failure = "failure 7";
  const auto expect = [&](const std::string& answer, const char* name, const auto&... fields) {
    Request(name, fields...);
    EXPECT_EQ(connection.TakeSent(), Lines{answer}) << name;
  };
  expect(failure, "exec");
  expect(failure, "subsystem");
  expect(failure, "subsystem", "unknown");
  expect(failure, "subsystem", "refusing");
  expect(failure, "signal", "KILL");
  expect(failure, "window-change", 80, 24, 0, 0);
  expect(failure, "env", "MVX_MODE");
  expect(success, "env", "MVX_MODE", "1");
  expect(success, "env", "MVX_COLORS", std::string(5'000, 'x'));
  expect(failure, "env", "LANG", "C");
  expect(failure, "env", "MVX_A=1\nB", "2");
  expect(failure, "env", std::string("MVX_A\0B", 7), "2");
  expect(failure, "pty-req", "xterm", 80, 24, 0);
  expect(success, "pty-req", "xterm", 80, 24, 0, 0, kNoModes);
  expect(failure, "pty-req", "xterm", 80, 24, 0, 0, kNoModes);
  expect(success, "window-change", 132, 50, 0, 0);
  expect(failure, "window-change", 132);
  expect(failure, "x11-req", false, "MIT-MAGIC-COOKIE-1", "00", 0);  // not allowed
  session->config->X11AllowForwarding.SetValue(true);
  session->config->X11ListenAddresses.SetValue({L"127.0.0.1"});
  expect(failure, "x11-req", false, "MIT-MAGIC-COOKIE-1");
  // xauth would take the second line for a command.
  expect(failure, "x11-req", false, "MIT-MAGIC-COOKIE-1", "00\nremove :0", 0);
  expect(failure, "x11-req", false, "MIT-MAGIC-COOKIE-1\n", "00", 0);

  Request("exec", "echo $(stty size) $TERM $MVX_MODE; read x");
  EXPECT_EQ(RunUntil("data")[0], success);
  expect(failure, "exec", "true");
  expect(failure, "shell");
  connection.Receive(SSH2::SSH_MSG_CHANNEL_DATA, 0, "\n");
  RunUntil("close");
  EXPECT_EQ(connection.data, "50 132 xterm 1\r\n\r\n");
}

TEST_F(SessionChannel, HoldsFewAndSmallVariables) {
  Open();
  Request("env", "MVX_LARGE", std::string(100'000, 'x'));
  for (int i = 0; i < 1000; ++i) Request("env", "MVX_" + std::to_string(i), "1");
  const Lines answers = connection.TakeSent();
  EXPECT_EQ(answers.front(), "failure 7");
  EXPECT_EQ(std::ranges::count(answers, "success 7"), 128);
}

TEST_F(SessionChannel, RunsOnlyWhatTheKeyAllows) {
  config->SubsystemList.SetValue({L"allowed=echo allowed", L"other=echo other"});
  const struct {
    const wchar_t *attribute, *value;
    const char *request, *wanted, *output;
  } cases[] = {
      {L"X-Command", L"echo forced", "shell", "", "forced\n"},
      {L"X-Command", L"echo not $SSH_ORIGINAL_COMMAND", "exec", "echo mine", "not echo mine\n"},
      {L"X-Command", L"echo forced", "subsystem", "allowed", ""},
      {L"X-Subsystem", L"allowed", "shell", "", ""},
      {L"X-Subsystem", L"allowed", "exec", "echo mine", ""},
      {L"X-Subsystem", L"allowed", "subsystem", "other", ""},
      {L"X-Subsystem", L"allowed", "subsystem", "allowed", "allowed\n"},
  };
  for (const auto& test : cases) {
    AllowOnly(test.attribute, test.value);
    connection.data.clear();
    Open();
    Request(test.request, test.wanted);
    if (*test.output) Request("signal", "KILL");
    RunUntil("close");
    EXPECT_EQ(connection.data, test.output) << test.attribute << ' ' << test.request;
    connection.Receive(SSH2::SSH_MSG_CHANNEL_CLOSE, 0);
  }
}

// Terminals are few, and all users share them.
TEST_F(SessionChannel, UsersWhoMayRunNoProgramGetNoTerminalOrForwarding) {
  WriteTestFile(folder / "sub",
                "X11AllowForwarding yes\nAccessControl { Sftp { AllowUsers { * } } }");
  VReportMessageParams error;
  ASSERT_TRUE(session->config->Load(VUnicodeString((folder / "sub").c_str()).c_str(), error));
  Open();
  Request("pty-req", "xterm", 80, 24, 0, 0, kNoModes);
  Request("x11-req", false, "MIT-MAGIC-COOKIE-1", "00", 0);
  Request("auth-agent-req@openssh.com");
  EXPECT_EQ(connection.TakeSent(), Lines(3, "failure 7"));
}

TEST_F(SessionChannel, GreetsBeforeTheProgramSpeaks) {
  WriteTestFile(folder / "motd", "Hello\nthere");
  session->config->MOTDPath.SetValue(Wide(folder / "motd"));
  WriteTestFile(folder / "pam", "Expires\nsoon");
  SetPamService("account optional pam_echo.so file=" + folder / "pam");
  session->user = LogInAs("root");
  AllowOnly(L"X-Command", L"echo program");
  Open(/*window=*/5);
  Request("pty-req", "xterm", 80, 24, 0, 0, kNoModes);
  Request("shell");
  RunUntil("request 7 exit-status");
  connection.Receive(SSH2::SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 100);
  RunUntil("close");
  EXPECT_EQ(connection.data, "Hello\r\nthere\r\nExpires\r\nsoon\r\nprogram\r\n");
}

TEST_F(SessionChannel, SendsNoMoreThanTheClientTakes) {
  Open(/*window=*/5);
  Request("exec", "printf 123456789; printf error >&2");
  RunUntil("request 7 exit-status");
  EXPECT_EQ(connection.data, "12345");
  for (int i = 0; i < 9; ++i) connection.Receive(SSH2::SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 1);
  const Lines last = RunUntil("close");
  EXPECT_EQ(connection.data, "123456789");
  EXPECT_EQ(last[last.size() - 2], "eof 7");
}

TEST_F(SessionChannel, HoldsTheProgramWhileTheConnectionIsSlow) {
  Open(/*window=*/UINT32_MAX);
  connection.isStuck = true;
  Request("exec", "yes; echo done");
  for (int turn = 0; turn < 50; ++turn) loop.selector->RunOnce(nullptr, 10);
  connection.Receive(SSH2::SSH_MSG_CHANNEL_CLOSE, 0);  // which ends the program
  connection.Unstick();
  EXPECT_GT(connection.data.size(), 100'000u);
  EXPECT_LT(connection.data.size(), 500'000u);
}

TEST_F(SessionChannel, HoldsTheClientWhileTheProgramDoesNotRead) {
  const TestClock clock(VTime(1'000'000));  // stopped, as an adjust is also due each second
  constexpr size_t kSize = 10'000'000;
  Open();
  Request("exec", "read x < " + gate + "; wc -c");
  RunUntil("adjust");
  Send(kSize);
  connection.Receive(SSH2::SSH_MSG_CHANNEL_EOF, 0);
  loop.selector->RunOnce(nullptr, 10);
  EXPECT_EQ(connection.TakeSent(), Lines());
  OpenGate();
  RunUntil("adjust");
  RunUntil("close");
  EXPECT_EQ(connection.data, std::to_string(kSize) + "\n");
}

TEST_F(SessionChannel, LetsAProgramCloseItsInput) {
  Open();
  Request("exec", "exec <&-; echo closed; read x < " + gate + "; seq 100000 | tail -1");
  RunUntil("data 7 closed");
  Send(10'000'000);
  RunUntil("adjust");
  OpenGate();
  RunUntil("close");
  EXPECT_EQ(connection.data, "closed\n100000\n");
}

TEST_F(SessionChannel, WritesWhatCameBeforeTheClose) {
  constexpr size_t kSize = 1'000'000;
  const std::string path = folder / "file";
  Open();
  Request("exec", "read x < " + gate + "; cat > " + path);
  RunUntil("adjust");
  Send(kSize);
  connection.Receive(SSH2::SSH_MSG_CHANNEL_CLOSE, 0);
  OpenGate();
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (ReadTestFile(path).size() < kSize && std::chrono::steady_clock::now() < end) {
    loop.selector->RunOnce(nullptr, 10);
  }
  EXPECT_EQ(ReadTestFile(path).size(), kSize);
}

TEST_F(SessionChannel, EmptiesATerminalThatAnotherProcessHasOpen) {
  Open(/*window=*/100);
  Request("pty-req", "xterm", 80, 24, 0, 0, kNoModes);
  Request("exec", "trap '' HUP; (read x < " + gate + "; echo late) & seq -w 1000");
  connection.Receive(SSH2::SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 1000);
  RunUntil("request 7 exit-status");
  connection.Receive(SSH2::SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 100'000);
  RunUntil("close");
  EXPECT_EQ(connection.data.size(), 6000u);
  EXPECT_TRUE(connection.data.ends_with("\n1000\r\n"));
  OpenGate();
}

// Many clients close the channel when their input and the program's output have ended, and still
// wait for the exit status.
TEST_F(SessionChannel, TellsTheEndOfTheOutputAtOnceAndTheExitInAnyCase) {
  const std::pair<const char*, const char*> cases[] = {
      {"exit 3", "request 7 exit-status no"},
      {"kill -TERM $$", "request 7 exit-signal no"},
  };
  for (const auto& [end, told] : cases) {
    Open();
    Request("exec", "echo last; exec >&- 2>&-; read x < " + gate + "; " + end);
    const Lines first = RunUntil("eof 7");
    EXPECT_EQ(std::exchange(connection.data, {}), "last\n");
    EXPECT_EQ(std::ranges::count(first, "close 7"), 0);
    connection.Receive(SSH2::SSH_MSG_CHANNEL_CLOSE, 0);
    EXPECT_EQ(connection.TakeSent(), Lines());
    OpenGate();
    EXPECT_EQ(RunUntil("close 7"), (Lines{told, "close 7"}));
  }
}

TEST_F(SessionChannel, SignalsReachAllOfTheProgram) {
  Open();
  Request("signal", "TERM");
  Request("exec", "sleep 100 | cat");
  Request("signal", "SOME");
  Request("signal", "TERM");
  const Lines lines = RunUntil("close");
  EXPECT_EQ(std::ranges::count(lines, "failure 7"), 2);
  EXPECT_EQ(std::ranges::count(lines, "request 7 exit-signal no"), 1);
}

TEST_F(SessionChannel, RunsTheBuiltInScpOnlyIfADirectionIsGiven) {
  RegisterExecCommand("scp", [](auto&&...) { return VUnknownPointer<IUnknown>(); });
  const std::pair<const char*, const char*> cases[] = {
      {"scp -t a", "failure 7"},      {"scp  -v -r -f a", "failure 7"},
      {"scp -prt -- a", "failure 7"}, {"scp a b", "success 7"},
      {"scp -R a b", "success 7"},    {"scp a -t", "success 7"},
      {"scp -o -t a", "success 7"},   {"scp -rFt a", "success 7"},
      {"scp", "success 7"},
  };
  for (const auto& [command, answer] : cases) {
    Open();
    Request("exec", command);
    EXPECT_EQ(connection.TakeSent()[0], answer) << command;
    connection.Receive(SSH2::SSH_MSG_CHANNEL_CLOSE, 0);
    RunUntil("close 7");
  }
}

// A program whose streams are files may open its terminal to ask for a password.
TEST_F(SessionChannel, ReadsFromAProgramThatOpensItsTerminalAgain) {
  Open();
  Request("pty-req", "xterm", 80, 24, 0, 0, kNoModes);
  Request("exec", "echo; exec <&- >&- 2>&-; read x < " + gate + "; seq -w 10000 > /dev/tty");
  RunUntil("data");
  loop.selector->RunOnce(nullptr, 100);
  OpenGate();
  RunUntil("close");
  EXPECT_EQ(connection.data.size(), 2 + 70'000u);
}

TEST(TerminalModes, AreTakenFromTheClient) {
  const uint8_t modes[] = {3,   0, 0, 0,    8,     // VERASE
                           1,   0, 0, 0,    255,   // VINTR: none
                           53,  0, 0, 0,    0,     // ECHO
                           36,  0, 0, 0,    1,     // ICRNL
                           42,  0, 0, 0,    1,     // IUTF8
                           91,  0, 0, 0,    1,     // CS8
                           93,  0, 0, 0,    1,     // PARODD, which is passed over
                           129, 0, 0, 0x25, 0x80,  // 9600
                           128, 0, 0, 0,    50,   0, 0, 0, 0, 1, 70, 0, 0, 0, 1};
  termios attributes = {};
  attributes.c_lflag = ECHO | ISIG;
  attributes.c_cc[VINTR] = 3;
  ApplyTerminalModes(modes, attributes);
  EXPECT_EQ(attributes.c_cc[VERASE], 8);
  EXPECT_EQ(attributes.c_cc[VINTR], _POSIX_VDISABLE);
  EXPECT_EQ(attributes.c_lflag, static_cast<tcflag_t>(ISIG));
  EXPECT_EQ(attributes.c_iflag, static_cast<tcflag_t>(ICRNL | IUTF8));
  EXPECT_EQ(attributes.c_cflag & CSIZE, static_cast<tcflag_t>(CS8));
  EXPECT_EQ(cfgetospeed(&attributes), static_cast<speed_t>(B9600));
  EXPECT_EQ(attributes.c_oflag, 0u);
}

}  // namespace
