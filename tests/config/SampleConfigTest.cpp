/*
 * Holds the sample configuration file against the code, so that neither changes without the other.
 * The tests take it apart by its line prefixes: the option names are compared with those that
 * KovelConfig knows, the examples are loaded as a configuration, and the options themselves are
 * uncommented and compared with the defaults. A new option or a changed default therefore needs a
 * matching edit in the sample.
 */
#include <algorithm>
#include <regex>
#include <sstream>

#include "Library/VUtils/net/InternetAddress.h"
#include "tests/config/KovelFixture.h"

// The texts that only one of the lists holds.
static std::vector<std::string> FindDifference(std::vector<std::string> a,
                                               std::vector<std::string> b) {
  // The set difference needs sorted input. It also counts duplicates: a, a, b against a, c gives
  // a, b, c, so an option shown twice is found.
  std::ranges::sort(a);
  std::ranges::sort(b);
  std::vector<std::string> different;
  std::ranges::set_symmetric_difference(a, b, std::back_inserter(different));
  return different;
}

// In the sample «# » begins an option, «##» an explanation and «##   » an example in it.
TEST_F(KovelTest, TheSampleNamesEveryOptionOnce) {
  std::vector<std::string> shown, known;
  const std::string sample = ReadTestFile(SAMPLE_CONFIG);
  // "# Port 22" yields Port. A line with ## can't match, as a space must follow the first sign,
  // and a name without a value is passed over.
  const std::regex option("(?:^|\n)# (\\S+)(?= \\S)");
  for (std::sregex_iterator i(sample.begin(), sample.end(), option), end; i != end; ++i) {
    shown.push_back((*i)[1]);
  }
  KovelConfig config;
  for (const auto& option : KovelConfig::GetOptions()) {
    known.push_back(VWideToLocale(option.item(config).GetOptionName().c_str()));
  }
  EXPECT_EQ(FindDifference(shown, known), std::vector<std::string>());
}

TEST_F(KovelTest, TheExamplesOfTheSampleAreValid) {
  std::istringstream sample(ReadTestFile(SAMPLE_CONFIG));
  std::string examples;
  for (std::string line; std::getline(sample, line);) {
    if (line.starts_with("##   ")) examples += line.substr(2) + "\n";
  }
  KovelConfig config;
  EXPECT_EQ(Load(config, examples), "") << examples;
  // Shows that the examples really took effect. The number must follow the sample when its
  // directory examples change.
  EXPECT_EQ(config.SFTPVirtualDirectories->size(), 4u);
}

static std::string GetEntries(const ProfileFilterList& table) {
  std::string texts;
  const ConnectionFilterList list = table.CreateFilterList(0);
  for (const auto& entry : list.GetEntries()) texts += VWideToLocale(entry.GetText()) + "\n";
  return texts;
}

TEST_F(KovelTest, TheSampleShowsTheDefaults) {
  KovelConfig shown, built;
  std::string sample = ReadTestFile(SAMPLE_CONFIG);
  if (!IsIPv6Supported()) {  // the defaults lack the sample's IPv6 entries then
    const std::regex ipv6(R"(, ::(?= \})|\{ (address \[::\]|netmask ::/0)[^}]*\})");
    sample = std::regex_replace(sample, ipv6, "");
  }
  // Only "# " is removed, so explanations with ## stay comments. $1 puts back the line break that
  // the pattern consumed.
  EXPECT_EQ(Load(shown, std::regex_replace(sample, std::regex("(^|\n)# "), "$1")), "");
  EXPECT_EQ(Load(built, ""), "");
  // An administrator may have commented out the last folder of this option.
  EXPECT_EQ(Join(log_->texts),
            "1 SFTPVirtualDirectories has no entry, so users see the whole file system\n");

  EXPECT_EQ(shown.AccessControl.GetValue(), built.AccessControl.GetValue());
  EXPECT_EQ(shown.SFTPCommandControl.GetValue(), built.SFTPCommandControl.GetValue());
  EXPECT_EQ(shown.SFTPVirtualDirectories.GetValue(), built.SFTPVirtualDirectories.GetValue());
  EXPECT_EQ(shown.SubconfigurationNetworkMap.GetValue(),
            built.SubconfigurationNetworkMap.GetValue());
  EXPECT_EQ(shown.SubconfigurationUserMap.GetValue(), built.SubconfigurationUserMap.GetValue());
  EXPECT_EQ(shown.FTPSImplicitListenAddressesV2.GetValue(),
            built.FTPSImplicitListenAddressesV2.GetValue());
  EXPECT_EQ(shown.FTPSExplicitListenAddressesV2.GetValue(),
            built.FTPSExplicitListenAddressesV2.GetValue());
  EXPECT_EQ(shown.HTTPListenAddresses.GetValue(), built.HTTPListenAddresses.GetValue());
  EXPECT_EQ(shown.HTTPSListenAddresses.GetValue(), built.HTTPSListenAddresses.GetValue());
  EXPECT_EQ(GetEntries(shown.ConnectionFilterTableV2), GetEntries(built.ConnectionFilterTableV2));
  EXPECT_EQ(GetEntries(shown.PortForwardFilterTableV2), GetEntries(built.PortForwardFilterTableV2));

  // The settings store holds all others.
  for (KovelConfig* config : {&shown, &built}) {
    // Both tables were compared as text above, so they are emptied to keep them out of the stored
    // form. Done any earlier, this would make those checks compare two empty lists.
    config->ConnectionFilterTableV2.SetValue({});
    config->PortForwardFilterTableV2.SetValue({});
  }
  EXPECT_EQ(Store(shown), Store(built));
}
