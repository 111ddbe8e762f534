// The destinations that write to the process's own outputs.

#include <pty.h>
#include <syslog.h>
#include <termios.h>
#include <unistd.h>

#include <cstdarg>
#include <utility>

#include "Library/VUtils/log/VConsoleDestination.h"
#include "Library/VUtils/log/VSyslogDestination.h"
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

static std::string syslogRecord;
// Replaces the C library's function.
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
  syslogRecord = std::to_string(priority) + " " + text;
}

TEST(SyslogDestination, Records) {
  CarryMessages({kLogMessages});
  VSyslogDestination syslog;
  syslog.AddTopic(topic::kError, L"err ");
  syslog.AddTopic(topic::kConnection, L"conn");
  syslog.LogEvent(Event(topic::kConnection, L"100%s\r\nclosed\r\n"));
  EXPECT_EQ(syslogRecord, "29 conn,100%s closed\n");
  syslog.LogEvent(Event(topic::kConnection, L"\x1b[2J\x9b\a"));
  EXPECT_EQ(syslogRecord, "29 conn,.[2J..");

  syslog.SetFacility(LOG_LOCAL3);
  VReportMessageParams message(msg::SyslogSendFailed);
  message.SetTopic(topic::kError);
  syslog.ReportMessage(message.With("Broken pipe"));
  EXPECT_EQ(std::exchange(syslogRecord, ""),
            "155 err ,Failed to send to the syslog daemon: Broken pipe ");

  syslog.LogEvent(Event(topic::kDebug, L"not listed"));
  EXPECT_EQ(syslogRecord, "");
}
