/*
 * Supplies the options and the fixture that the tests of reading, checking and storing profile
 * values build on. TestOptions lists its members in a table that pairs an option with an optional
 * check, and CheckPort shows the three outcomes of such a check: silent success, warning and
 * refusal. ConfigTest gives each test a temporary folder and a log destination whose texts can be
 * compared.
 */
#pragma once

#include "Library/VUtils/log/Report.h"
#include "config/profile/ProfileMessages.h"
#include "config/profile/ProfileWords.h"
#include "config/profile/VProfile.h"
#include "config/profile/VProfileStruct.h"
#include "tests/Library/VUtils/log/LogFixture.h"

// One option of each kind.
struct TestOptions : VProfileStruct<TestOptions> {
  VProfile<uint16_t> Port{L"Port", 22};
  // Read as octal: "DefaultUmask 22" gives 022, and a 9 is an invalid argument.
  VProfile<uint32_t> Umask{L"Default Umask", 077, {8}};
  VProfile<int32_t> Limit{L"Connection Limit", -1};
  VProfile<bool> UserDatabase{L"Enable User Database", false};
  VProfile<Syslog> Facility{L"Syslog Facility", Syslog::Daemon};
  VProfile<SyslogSetting> Setting{L"Syslog Setting", SyslogSetting::Udp};
  VProfile<PublickeyPathPermissionChecking> Checking{L"Publickey Path Permission Checking",
                                                     PublickeyPathPermissionChecking::Strict};
  ProfileTimeDuration Timeout{L"Idle Timeout", 600};
  VProfile2<VUnicodeString, VProfileSz> Shell{L"User Shell", L"/bin/sh"};
  VProfile2<VStringArray, VProfileMultiSz> Users{L"Chroot Users", {L"nobody"}};

  // Ports below 10 are refused, those below 20 give a warning.
  bool CheckPort(VProfileData& item, IParser* parser, IReportMessageParams& report) {
    if (Port >= 20) return true;
    // The report is filled before the verdict, as a warning and a refusal both need its text. Port
    // 15 returns true with a report, port 9 returns false with one, and port 22 returns true and
    // leaves it untouched.
    report.Reset(msg::ConfiguredPathNotValid);  // any message with two inserts
    report.AddInsert(item.GetName());
    // The parser is null when the value doesn't come from a file.
    report.AddInsert(parser ? "file" : "key");
    return Port >= 10;
  }

  static std::span<const Option> GetOptions() {
    // Static, because the returned span only points at the table.
    static constexpr Option kOptions[] = {
        {Item<&TestOptions::Port>, &TestOptions::CheckPort},
        {Item<&TestOptions::Umask>},
        {Item<&TestOptions::Limit>},
        {Item<&TestOptions::UserDatabase>},
        {Item<&TestOptions::Facility>},
        {Item<&TestOptions::Setting>},
        {Item<&TestOptions::Checking>},
        {Item<&TestOptions::Timeout>},
        {Item<&TestOptions::Shell>},
        {Item<&TestOptions::Users>},
    };
    return kOptions;
  }
};

// Ends each item with "|", so an empty list ("") differs from a list with one empty item ("|").
inline std::string Join(const VStringArray& texts) {
  std::string joined;
  for (const VUnicodeString& text : texts) joined += VWideToLocale(text) + "|";
  return joined;
}

// Keeps what is logged in log_->texts.
class ConfigTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { CarryMessages({kProfileMessages}); }
  // log_ is created before this body runs and released after the destructor's, so the router never
  // holds a destination that is gone.
  ConfigTest() { GetReportRouter().AddDestination(log_.Get()); }
  ~ConfigTest() override { GetReportRouter().RemoveDestination(log_.Get()); }

  const TemporaryFolder folder_;
  const VUnknownPointer<RecordingDestination> log_ = MakeObject<RecordingDestination>();
};
