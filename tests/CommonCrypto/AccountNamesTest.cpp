#include "CommonCrypto/AccountNames.h"

#include <gtest/gtest.h>

TEST(AccountNames, SplitAndJoin) {
  // A backslash counts before an at sign, so DOM\ann@x keeps ann@x as its user.
  static constexpr struct {
    const wchar_t *name, *domain, *user, *joined;
  } kCases[] = {
      {L"ann", L"", L"ann", L"ann"},
      {L"DOM\\ann@x", L"DOM", L"ann@x", L"DOM\\ann@x"},
      {L"dom.org\\ann", L"dom.org", L"ann", L"ann@dom.org"},
      {L"ann@dom.org", L"dom.org", L"ann", L"ann@dom.org"},
      {L"ann@DOM", L"DOM", L"ann", L"DOM\\ann"},
      {L"\\ann", L"", L"ann", L"ann"},
      {L"ann@", L"", L"ann", L"ann"},
  };
  for (const auto& test : kCases) {
    VUnicodeString domain, user;
    SplitAccountName(test.name, domain, user);
    EXPECT_EQ(domain, test.domain) << test.name;
    EXPECT_EQ(user, test.user) << test.name;
    EXPECT_EQ(JoinAccountName(domain, user), test.joined) << test.name;
  }
}
