/*
 * Feeds small configuration texts to the file reader and compares the resulting options, the
 * failure message and the log. Read writes the text to a file and hands over to ReadPath, which
 * returns the message of a failure or an empty text. Warnings go to the log instead and don't stop
 * the reading. The options live as long as the test, so a later Read works on what earlier ones
 * left behind.
 */
#include "tests/config/profile/ConfigFixture.h"

class ReadConfigFileTest : public ConfigTest {
 protected:
  // The text of the failure, "" after a success.
  std::string Read(const std::string& text) {
    WriteTestFile(path_, text);
    return ReadPath(path_);
  }
  std::string ReadPath(const std::string& path) {
    // Starts with an error, so that a successful read has to clear the report; the check below
    // would notice if it didn't.
    VReportMessageParams report(EIO);
    const bool isRead = options_.ReadFile(ConfigText::Read(VUnicodeString(path.c_str())), report);
    EXPECT_EQ(isRead, report == 0);
    return isRead ? "" : VWideToLocale(report.GetText());
  }

  const std::string path_ = folder_ / "config";
  TestOptions options_;
};

TEST_F(ReadConfigFileTest, Values) {
  // 0x17 and 027 are both 23. A umask of -1 wraps to the largest value. Time units add up in
  // either case, and a bare number counts seconds: 1W2d1h1M5 is 604800 + 172800 + 3600 + 60 + 5 =
  // 781265. An unescaped # starts a comment, so in /tmp/\#\## the first two stay and the third is
  // dropped. Braces around a whole single value are removed and its lines joined by blanks, while
  // braces inside a value stay.
  const struct {
    const char* text;
    std::function<bool(const TestOptions&)> isSet;
  } cases[] = {
      {"Port 23", [](const auto& o) { return o.Port == 23; }},
      {"PORT\t0x17 \r\n", [](const auto& o) { return o.Port == 23; }},
      {"port 027tcp", [](const auto& o) { return o.Port == 23; }},
      {"# Port\n\n  #Port\n  Port 24\nPort 23", [](const auto& o) { return o.Port == 23; }},
      {"DefaultUmask 22", [](const auto& o) { return o.Umask == 022; }},
      {"DefaultUmask -1", [](const auto& o) { return o.Umask == UINT32_MAX; }},
      {"ConnectionLimit -2147483648", [](const auto& o) { return o.Limit == INT32_MIN; }},
      {"EnableUserDatabase YES", [](const auto& o) { return o.UserDatabase; }},
      {"SyslogFacility log_local3", [](const auto& o) { return o.Facility == Syslog::Local3; }},
      {"SyslogSetting TCP", [](const auto& o) { return o.Setting == SyslogSetting::Tcp; }},
      {"PublickeyPathPermissionChecking veryStrict",
       [](const auto& o) { return o.Checking == PublickeyPathPermissionChecking::VeryStrict; }},
      {"IdleTimeout 90", [](const auto& o) { return o.Timeout == 90; }},
      {"IdleTimeout 1W2d1h1M5", [](const auto& o) { return o.Timeout == 781265; }},
      {"IdleTimeout 2147483647s", [](const auto& o) { return o.Timeout == INT32_MAX; }},
      {"UserShell /usr/bin/my shell -l # note",
       [](const auto& o) { return o.Shell == L"/usr/bin/my shell -l"; }},
      {"UserShell \"\"", [](const auto& o) { return o.Shell->IsEmpty(); }},
      {"UserShell # note", [](const auto& o) { return o.Shell->IsEmpty(); }},
      {"UserShell /tmp/\\#\\##", [](const auto& o) { return o.Shell == L"/tmp/##"; }},
      {"UserShell ${HOME}/{é}", [](const auto& o) { return o.Shell == L"${HOME}/{é}"; }},
      {"UserShell { a, b  # one\n  # two\n\tc\n}",
       [](const auto& o) { return o.Shell == L"a, b c"; }},
  };
  for (const auto& c : cases) {
    TestOptions before;
    // The default must differ from the expected value, or the case would prove nothing.
    EXPECT_FALSE(c.isSet(before)) << c.text;
    EXPECT_EQ(Read(c.text), "") << c.text;
    EXPECT_TRUE(c.isSet(options_)) << c.text;
  }
  // Among all the cases only two leave a trace: the number with letters after it and the option
  // given twice, where the last one counts. Comments and blank lines are included in the line
  // numbers.
  EXPECT_EQ(log_->texts,
            (std::vector<std::string>{
                "1 The value '027tcp' on line 1 : '" + path_ +
                    "' is taken as 23.  This option knows no units\n",
                "1 The option Port on line 5 : '" + path_ + "' replaces the one on line 4\n",
            }));
}

TEST_F(ReadConfigFileTest, Lists) {
  // Commas and line breaks separate items, blanks inside an item stay, and empty items vanish. A
  // nested brace group is kept whole with its braces and ends its item, but text right before it,
  // as in "a\n\n{b}", stays joined to it. Quotes go only if they enclose the entire item: "d" -e
  // "f" keeps its own, and so does a lone quote. A brace in a comment doesn't close the list.
  const struct {
    const char* value;
    const char* items;
  } cases[] = {
      {"{}", ""},
      {"{ a b, ,c\t}", "a b|c|"},
      {"{a, b,\n  c}", "a|b|c|"},
      {"{a\r\n b}", "a|b|"},
      {"{a\n\n{b}\n{c} {d}\n, e,\n}", "a\n\n{b}|{c}|{d}|e|"},
      {"{\"a b\", 'c', \"d\" -e \"f\", \"}", "a b|c|\"d\" -e \"f\"|\"|"},
      {"{a, {b, c}, d}", "a|{b, c}|d|"},
      {"{ {x} {y,z} w }", "{x}|{y,z}|w|"},
      {"{a\\#b,\n # c}\n d\\#e, # f\n \\#g}", "a#b|d#e|#g|"},
  };
  for (const auto& c : cases) {
    // The option after the list must still be readable, which shows that the reader stopped at the
    // right brace.
    EXPECT_EQ(Read(std::string("ChrootUsers ") + c.value + "\nPort 23"), "") << c.value;
    EXPECT_EQ(Join(options_.Users), c.items);
  }
}

TEST_F(ReadConfigFileTest, FailuresNameTheirPlace) {
  const std::string separators =
      "Configuration options may be separated by spaces or tabs (option_name option_value)\n";
  const struct {
    std::string text;
    std::string message;  // FILE stands for the path
  } cases[] = {
      {"Port 23\n\nPort", "Malformed statement on line 3 in file 'FILE'\n" + separators},
      {{"Port 23\n\0\nPort 24", 17}, "Malformed statement on line 2 in file 'FILE'\n" + separators},
      {"Port \t\n",
       "Value not specified for config option Port: line 1 : 'FILE'\nTo specify an empty string, "
       "use \"\" (i.e. option_name \"\")\n"},
      {"#\nEnable User Database yes",
       "Unknown option specified on line 2 : 'FILE'.\nCheck spelling of the option name or use '#' "
       "to indicate comments\n"},
      {"EnableUserDatabase on",
       "Invalid boolean value on line 1 : 'FILE'.  (must be true, t, 1, false, f or 0)\n"},
      {"IdleTimeout 1 h", "Invalid time format specification: 1 h, line: 1 : 'FILE'\n"},
      {"IdleTimeout -5", "Invalid time format specification: -5, line: 1 : 'FILE'\n"},
      {"IdleTimeout h", "Invalid time format specification: h, line: 1 : 'FILE'\n"},
      {"IdleTimeout 3551w", "Invalid time format specification: 3551w, line: 1 : 'FILE'\n"},
      {"ChrootUsers a", "Missing open brace for list value specified on line 1.\n"},
      {"ChrootUsers {a,\nb}}",
       "Close brace with no matching opening brace found on line 2 : 'FILE'\n"},
      {"\nChrootUsers {a,\n{b}\n\n",
       "Unexpected end of file searching for closing brace to match open brace found on line 2 : "
       "'FILE'\n"},
      {"Port 70000", "Error on line 1 in file 'FILE': Numerical result out of range\n"},
      {"Port -1", "Error on line 1 in file 'FILE': Numerical result out of range\n"},
      {"ConnectionLimit 99999999999999999999",
       "Error on line 1 in file 'FILE': Numerical result out of range\n"},
      {"DefaultUmask 9", "Error on line 1 in file 'FILE': Invalid argument\n"},
      {"UserShell caf\xE9",
       "Error on line 1 in file 'FILE': Illegal multibyte character sequence.\n"},
      {"ChrootUsers {a, # caf\xE9\ncaf\xE9}",
       "Error on line 2 in file 'FILE': Illegal multibyte character sequence.\n"},
      {"SyslogFacility LOG_USER",
       "Invalid syslog facility on line 1 (must be LOG_DAEMON or LOG_LOCAL0 - LOG_LOCAL7)\n"},
      {"SyslogSetting \"\"", "Invalid syslog setting on line 1 (must be 'tcp' or 'udp')\n"},
      {"PublickeyPathPermissionChecking Strictly",
       "Invalid publickey path permission checking setting on line 1 (must be 'VeryStrict', "
       "'Strict', or 'None')\n"},
  };
  // Copied, not referenced, because the path is put into the message. Some messages name no file,
  // hence the test for npos.
  for (auto c : cases) {
    const size_t file = c.message.find("FILE");
    if (file != std::string::npos) c.message.replace(file, 4, path_);
    EXPECT_EQ(Read(c.text), c.message) << c.text;
  }
  // A missing file and a folder in place of a file fail with the same message and differ only in
  // the system's reason.
  EXPECT_EQ(ReadPath(folder_ / "none"), "Unable to open the config file: '" + (folder_ / "none") +
                                            "' : No such file or directory\n");
  EXPECT_EQ(ReadPath(folder_.GetPath()),
            "Unable to open the config file: '" + folder_.GetPath() + "' : Is a directory\n");
}

TEST_F(ReadConfigFileTest, AWarningIsLoggedOnceAndNoFailure) {
  // CheckPort accepts 15 but fills its report. That text must reach the log once and not come back
  // as a failure, and the option after it must still be read.
  EXPECT_EQ(Read("Port 15\nEnableUserDatabase yes"), "");
  EXPECT_TRUE(options_.UserDatabase);
  EXPECT_EQ(log_->texts,
            (std::vector<std::string>{"1 Invalid path specified for key 'Port': 'file'\n"}));
}

TEST_F(ReadConfigFileTest, WhatStandsBeforeAFailureStays) {
  // Options take effect one by one: the users before the refused port are set, the database option
  // after it isn't reached.
  EXPECT_EQ(Read("ChrootUsers {ann}\nPort 9\nEnableUserDatabase yes"),
            "Invalid path specified for key 'Port': 'file'\n");
  // The list breaks off before its closing brace, so "bob" doesn't replace the complete list read
  // earlier.
  EXPECT_NE(Read("ChrootUsers {bob\n"), "");
  EXPECT_EQ(Join(options_.Users), "ann|");
  EXPECT_FALSE(options_.UserDatabase);
  // Failures are handed to the caller and not logged as well.
  EXPECT_EQ(log_->texts.size(), 0u);
}
