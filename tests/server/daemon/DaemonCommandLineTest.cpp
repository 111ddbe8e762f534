/*
 * Checks how the daemon's command line is read. Parse turns each outcome into one short text, so
 * that a table can hold the arguments beside the mode, file and store they lead to, or beside the
 * argument that is refused.
 */
#include "server/daemon/DaemonCommandLine.h"

#include <gtest/gtest.h>

#include "Library/VUtils/text/Encoding.h"
#include "server/daemon/DaemonMessages.h"

// Returns the mode's number, the configuration file and the store, or the argument that is refused.
static std::string Parse(const std::wstring& text) {
  VArgumentList arguments;
  // The program's name is put directly before the text, so arguments must begin with a space.
  EXPECT_TRUE(arguments.SetCommandLine(L"tervoxd" + text));
  DaemonCommandLine line;
  VReportMessageParams error;
  if (!line.Parse(arguments, L"tervoxd", error)) {
    if (error == msg::Usage) return "usage";
    EXPECT_EQ(error, msg::ArgumentNotValid);
    return "refused " + VWideToLocale(error.GetInserts()[0]);
  }
  return std::to_string(static_cast<int>(line.mode)) + " " + VWideToLocale(line.configPath) +
         (line.usesProfileStore ? " ini" : "");
}

TEST(DaemonCommandLine, Arguments) {
  // An option without its value is refused by its own name, "-store", but a wrong value by that
  // value, "registry".
  static constexpr struct {
    const wchar_t* arguments;
    const char* outcome;
  } kCases[] = {
      {L"", "1 /usr/local/etc/tervoxd_config"},
      {L" -DEBUG -f a", "0 a"},
      {L" -f a -Config b", "1 b"},
      {L" -version", "2 /usr/local/etc/tervoxd_config"},
      {L" -test_config -f a", "3 a"},
      {L" -restart -f a", "4 a"},
      {L" -store INIFILE -f a", "1 a ini"},
      {L" -debug -t", "refused -t"},
      {L" -store registry", "refused registry"},
      {L" -store", "refused -store"},
      {L" -f", "refused -f"},
      {L" a", "refused a"},
      {L" -t -help -x", "usage"},
      {L" --help", "usage"},
      {L" -h", "usage"},
  };
  for (const auto& [arguments, outcome] : kCases) EXPECT_EQ(Parse(arguments), outcome);
}
