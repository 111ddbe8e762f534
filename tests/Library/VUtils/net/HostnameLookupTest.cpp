#include "Library/VUtils/net/HostnameLookup.h"

#include <gtest/gtest.h>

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

}  // namespace
