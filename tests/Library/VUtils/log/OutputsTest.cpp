// The destinations that write to the process's own outputs.

#include <pty.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <syslog.h>
#include <termios.h>
#include <unistd.h>

#include <cstdarg>
#include <thread>
#include <utility>

#include "Library/VUtils/log/VConsoleDestination.h"
#include "Library/VUtils/log/VSyslogDestination.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "tests/Library/VUtils/log/LogFixture.h"

TEST(ConsoleDestination, Modes) {
  const struct {
    void (*choose)(VConsoleDestination& console);
    std::string out;
    std::string err;
  } cases[] = {
      {[](VConsoleDestination&) {}, "", "failed\nready\n"},
      {[](VConsoleDestination& console) { console.SetOutputStdout(); }, "failed\nready\n", ""},
      {[](VConsoleDestination& console) { console.SetOutputInfoToStdout(); }, "ready\n",
       "failed\n"},
      {[](VConsoleDestination& console) { console.SetW3CFormat(true); }, "",
       "- " + PlainRecord("err", "failed") + "- " + PlainRecord("info", "ready")},
  };
  for (const auto& [choose, out, err] : cases) {
    VConsoleDestination console;
    choose(console);
    console.AddTopic(topic::kError, L"err");
    console.AddTopic(topic::kInformation, L"info");
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    console.LogEvent(Event(topic::kError, L"failed\n"));
    console.LogEvent(Event(topic::kInformation, L"ready\n"));
    console.LogEvent(Event(topic::kDebug, L"not listed\n"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), out);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), err);
  }
}

// Lines begin in the first column although a program has left the terminal in raw mode, which stays
// as it was.
TEST(ConsoleDestination, RawTerminal) {
  int terminal, output;
  ASSERT_EQ(openpty(&terminal, &output, nullptr, nullptr, nullptr), 0);
  termios settings;
  tcgetattr(output, &settings);
  settings.c_oflag = ONLCR;
  tcsetattr(output, TCSANOW, &settings);
  const int standardError = dup(STDERR_FILENO);
  dup2(output, STDERR_FILENO);

  VConsoleDestination console;
  console.AddTopic(topic::kError, L"err");
  console.LogEvent(Event(topic::kError, L"a\nb\n"));

  dup2(standardError, STDERR_FILENO);
  char text[16] = {};
  EXPECT_EQ(read(terminal, text, sizeof text), 6);
  EXPECT_STREQ(text, "a\r\nb\r\n");
  tcgetattr(output, &settings);
  EXPECT_EQ(settings.c_oflag & OPOST, 0u);
  for (const int descriptor : {terminal, output, standardError}) close(descriptor);
}

// In place of the system's functions: what goes to a service that is reached in another way than by
// datagrams, or to the console.
static std::string syslogRecord;
static std::string syslogOpening;

extern "C" void openlog(const char* identity, int options, int facility) {
  syslogOpening =
      std::string(identity) + " " + std::to_string(options) + " " + std::to_string(facility) + " ";
}
#ifdef _FORTIFY_SOURCE  // a hardened build calls the checking variant
extern "C" void __syslog_chk(int priority, int, const char* format, ...) {
#else
extern "C" void syslog(int priority, const char* format, ...) {
#endif
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  syslogRecord = syslogOpening + std::to_string(priority) + " " + text;
}
extern "C" void closelog() {
  syslogOpening = "closed ";
}

class SyslogDestination : public testing::Test {
 protected:
  SyslogDestination() {
    syslog_.AddTopic(topic::kError, L"err ");
    syslog_.AddTopic(topic::kConnection, L"conn");
    syslogRecord.clear();
  }
  ~SyslogDestination() override { close(service_); }

  void StartService(int type = SOCK_DGRAM) {
    sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
    path_.copy(address.sun_path, sizeof address.sun_path);
    service_ = socket(AF_UNIX, type | SOCK_NONBLOCK, 0);
    ASSERT_EQ(bind(service_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  }
  std::string Receive() const {
    char text[1024];
    const ssize_t length = recv(service_, text, sizeof text, 0);
    return length < 0 ? "nothing" : std::string(text, static_cast<size_t>(length));
  }

  // The day has one digit, which a space fills up.
  const TestClock clock_{VTime(2024, 5, 1, 9, 5, 7)};
  const TemporaryFolder folder_;
  const std::string path_ = folder_ / "log";
  const std::string process_ = "May  1 09:05:07 tervoxd[" + std::to_string(getpid()) + "]: ";
  int service_ = -1;
  VSyslogDestination syslog_{L"tervoxd", path_.c_str()};
};

TEST_F(SyslogDestination, Records) {
  CarryMessages({kLogMessages});
  StartService();
  syslog_.LogEvent(Event(topic::kConnection, L"100%s\r\nclosed\r\n"));
  EXPECT_EQ(Receive(), "<29>" + process_ + "conn,100%s closed\n");
  syslog_.LogEvent(Event(topic::kConnection, L"\x1b[2J\x9b\a"));
  EXPECT_EQ(Receive(), "<29>" + process_ + "conn,.[2J..");

  syslog_.SetFacility(LOG_LOCAL3);
  VReportMessageParams message(msg::SyslogSendFailed);
  message.SetTopic(topic::kError);
  syslog_.ReportMessage(message.With("Broken pipe"));
  EXPECT_EQ(Receive(),
            "<155>" + process_ + "err ,Failed to send to the syslog daemon: Broken pipe ");

  syslog_.LogEvent(Event(topic::kDebug, L"not listed"));
  EXPECT_EQ(Receive(), "nothing");
}

// No line is lost that is logged while there is a service.
TEST_F(SyslogDestination, ServiceComesLateAndAnew) {
  const std::string console = "tervoxd " + std::to_string(LOG_CONS | LOG_PID) + " 24 3 err ,alarm";
  for (int i = 0; i < 3; ++i) {
    syslog_.LogEvent(Event(topic::kConnection, L"unheard"));
    EXPECT_EQ(syslogRecord, "");
    syslog_.LogEvent(Event(topic::kError, L"alarm"));
    EXPECT_EQ(std::exchange(syslogRecord, ""), console);

    StartService();
    syslog_.LogEvent(Event(topic::kConnection, L"heard"));
    EXPECT_EQ(Receive(), "<29>" + process_ + "conn,heard");
    close(std::exchange(service_, -1));  // a service that crashes leaves its socket's name behind
    syslog_.LogEvent(Event(topic::kConnection, L"unheard"));
    EXPECT_EQ(syslogRecord, "");
    unlink(path_.c_str());
  }

  StartService(SOCK_STREAM);
  syslog_.LogEvent(Event(topic::kConnection, L"heard"));
  EXPECT_EQ(syslogRecord, "tervoxd " + std::to_string(LOG_CONS | LOG_PID) + " 24 5 conn,heard");
}

// Each user can keep the service busy for long, and must not hold up everybody's work.
TEST_F(SyslogDestination, NothingWaitsForAServiceThatIsBusy) {
  const auto loop = MakeObject<VSelector>();
  const auto timers = MakeObject<VTimerQueue>();
  SetProcessLoop(loop.Get(), timers.Get());
  loop->RunOnce(nullptr, 0);  // makes this the loop's thread
  StartService();
  constexpr int kLines = 2000;  // far more than the system keeps
  for (int i = 0; i < kLines; ++i)
    syslog_.LogEvent(Event(topic::kConnection, std::to_wstring(i).c_str()));
  std::thread service([this] {
    for (int i = 0; i < kLines; ++i) {
      std::string line;
      while ((line = Receive()) == "nothing") usleep(100);
      EXPECT_EQ(line, "<29>" + process_ + "conn," + std::to_string(i));
    }
  });
  syslog_.Finish();
  service.join();
  SetProcessLoop(nullptr, nullptr);
}

// A session has its own number in the log, and its lines wait for none of the master's.
TEST_F(SyslogDestination, ForkedProcess) {
  StartService();
  syslog_.LogEvent(Event(topic::kConnection, L"master"));
  EXPECT_EQ(Receive(), "<29>" + process_ + "conn,master");
  const pid_t session = fork();
  if (session == 0) {
    syslog_.ResetAfterFork();
    syslog_.LogEvent(Event(topic::kConnection, L"session"));
    _exit(0);
  }
  waitpid(session, nullptr, 0);
  EXPECT_EQ(Receive(),
            "<29>May  1 09:05:07 tervoxd[" + std::to_string(session) + "]: conn,session");
}
