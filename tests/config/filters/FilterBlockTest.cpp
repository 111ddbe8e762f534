#include "config/filters/FilterBlock.h"

#include <gtest/gtest.h>

#include "config/filters/FilterMessages.h"

struct BlockCase {
  const wchar_t* block;
  uint32_t refusal;
  const wchar_t* text;  // the entry, or the first insert of the refusal
  bool hasPort = false;
  VStringArray rest = {};  // of words without effect
};

static void Check(const BlockCase& c, bool isTaken, const VUnicodeString& out,
                  const VReportMessageParams& report) {
  SCOPED_TRACE(VString(c.block));
  EXPECT_EQ(isTaken, c.refusal == 0);
  EXPECT_EQ(report.GetMessageId(), c.refusal);
  EXPECT_EQ(isTaken ? out : report.GetInserts()[0], c.text);
}

TEST(FilterBlock, BecomesAnEntry) {
  const BlockCase cases[] = {
      {L"ip 10.1.2.3, access allow, comment the Office", 0, L"I,allow,10.1.2.3,0,the Office"},
      {L"IP\t10.1.2.3 , Access ALLOW", 0, L"I,allow,10.1.2.3,0"},
      {L"ip 10.1.2.3\naccess allow,\n comment the Office", 0, L"I,allow,10.1.2.3,0,the Office"},
      {L"ip 10.1.2.3, port 22", 0, L"I,deny,10.1.2.3,0", false, {L"port"}},
      {L"ip 10.1.2.3, ports 22", 0, L"I,deny,10.1.2.3,0", true, {L"ports"}},
      {L"ip 10.1.2.3, ip 10.1.2.4", 0, L"I,deny,10.1.2.4,0", false, {L"ip"}},
      {L"host 10.1.2.3", 0, L"I,deny,10.1.2.3,0"},
      {L"host 10.0.0.0/8", 0, L"N,deny,10.0.0.0/8,0"},
      {L"host *.test", 0, L"D,deny,*.test,0"},
      {L"host 10.1.2.*", msg::FilterAddressNotValid, L"host 10.1.2.*"},
      {L"netmask 10.0.0.0/8, access deny, port 22", 0, L"N,deny,10.0.0.0/8,22", true},
      {L"ip 10.1.2.3, host a.test", 0, L"H,deny,a.test,0", false, {L"ip"}},
      {L"domain *.test", 0, L"D,deny,*.test,0"},
      {L"host \"a.test\"", 0, L"H,deny,a.test,0"},
      {L"host a.test.", 0, L"H,deny,a.test.,0"},
      {L"ip '10.1.2.3'", 0, L"I,deny,10.1.2.3,0"},
      {L"host 10.1.2.0-10.1.2.9", msg::FilterAddressNotValid, L"host 10.1.2.0-10.1.2.9"},
      {L"host \"a.test", msg::FilterAddressNotValid, L"host \"a.test"},
      {L"ip 10.1.2.3, access", msg::FilterParameterMissing, L"ip 10.1.2.3, access"},
      {L"access allow", msg::FilterAddressNotValid, L"access allow"},
      {L"ip 10.1.2.3, access permit", msg::FilterAccessNotValid, L"permit"},
      {L"ip 10.1.2.3, port ssh", msg::FilterPortNotValid, L"ssh", true},
      {L"ip 10.1.2.3, port 99999", msg::FilterPortNotValid, L"99999", true},
      {L"netmask 10.0.0.0/33", msg::FilterAddressNotValid, L"netmask 10.0.0.0/33"},
      {L"ip 10.1.2.300", msg::FilterAddressNotValid, L"ip 10.1.2.300"},
  };
  for (const BlockCase& c : cases) {
    VUnicodeString out;
    VReportMessageParams report;
    BlockWords words;
    const bool isTaken = ParseFilterBlock(out, words, c.block, c.hasPort, report);
    Check(c, isTaken, out, report);
    if (isTaken) {
      EXPECT_EQ(words.GetRest(), c.rest) << VString(c.block);
    }
  }
}

TEST(FilterBlock, BecomesAWhiteListEntry) {
  const BlockCase cases[] = {
      {L"netmask 192.168.0.0/16", 0, L"N,192.168.0.0/16,"},
      {L"comment home, netmask 10.0.0.0/8, ip 10.1.2.3",
       0,
       L"I,10.1.2.3,home",
       false,
       {L"netmask"}},
      {L"ip", msg::WhiteListParameterMissing, L"ip"},
      {L"host a.test", msg::WhiteListTypeMissing, L"host a.test"},
  };
  for (const BlockCase& c : cases) {
    VUnicodeString out;
    VReportMessageParams report;
    BlockWords words;
    const bool isTaken = ParseWhiteListBlock(out, words, c.block, report);
    Check(c, isTaken, out, report);
    if (isTaken) {
      EXPECT_EQ(words.GetRest(), c.rest) << VString(c.block);
    }
  }
}
