/*
 * Tests two helpers of host lookup without asking a name server: the choice of an alias from the
 * requested and the canonical name, and the messages for values of h_errno.
 */
#include "Library/VUtils/net/HostnameLookup.h"

#include <gtest/gtest.h>
#include <netdb.h>

#include "Library/VUtils/net/HostErrorMessage.h"
#include "Library/VUtils/net/NetMessages.h"

namespace {

TEST(HostnameLookup, AliasHasTheCanonicalDomain) {
  const struct {
    const char* requested;
    const char* canonical;
    const char* alias;  // null: none needed
  } kCases[] = {
      {"www", "web1.example.com", "www.example.com"},
      {"www.example.org", "web1.example.com", "www.example.com"},
      {"www.example.org", "web1", "www.example.org"},
      {"www", "web1", "www"},
      {"web1", "web1.example.com", nullptr},
      {".www", "web1.example.com", ".www.example.com"},
  };
  for (const auto& test : kCases) {
    VString alias;
    EXPECT_EQ(MakeHostAlias(test.requested, test.canonical, alias), test.alias != nullptr)
        << test.requested;
    EXPECT_EQ(alias, test.alias ? test.alias : "") << test.requested;
  }
}

TEST(HostnameLookup, ErrorsOfTheOldInterfaceHaveTexts) {
  CarryMessages({kNetMessages});
  VReportMessageParams status;
  h_errno = NO_DATA;
  SetHostErrorMessage(&status, "Caller.cpp", 12);
  EXPECT_EQ(status.GetMessageId(), msg::HostHasNoAddress);
  // A value without a message of its own gives the general text, which carries the number and the
  // caller's position.
  h_errno = -1;
  SetHostErrorMessage(&status, "Caller.cpp", 12);
  EXPECT_STREQ(status.GetText(),
               L"Unexpected socket error: -1\nFilename: Caller.cpp \nLine number: 12\n");
}

}  // namespace
