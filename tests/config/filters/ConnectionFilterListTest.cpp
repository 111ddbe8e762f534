#include "config/filters/ConnectionFilterList.h"

#include <gtest/gtest.h>

#include "Library/VUtils/net/InternetAddress.h"

// A host made without a name is one whose name hasn't been looked up yet, which Check answers with
// NameNeeded once an entry depends on it.
static ResolvedHost Host(const char* address, const char* name = "",
                         std::vector<VString> aliases = {}) {
  return {VString(name), {CreateInternetAddressFromText(address, 50000)}, std::move(aliases)};
}

// A text that is refused fails the test, but the list is still returned without it.
static ConnectionFilterList List(std::initializer_list<const wchar_t*> texts) {
  ConnectionFilterList list;
  for (const wchar_t* text : texts) EXPECT_TRUE(list.AddEntry(text)) << VString(text);
  return list;
}

TEST(ConnectionFilterListEntry, TakesPortAndCommentFromItsText) {
  // The port may follow the address after a colon; the canonical text puts a comma there and drops
  // the brackets of an IPv6 address. Whatever comes after the port is the comment, with its
  // commas: "a, b" stays whole. The spelling of "Allow" is kept.
  struct {
    const wchar_t* text;
    const wchar_t* canonical;
    const wchar_t* comment;
  } cases[] = {
      {L"I,allow,10.1.2.3:22,office", L"I,allow,10.1.2.3,22,office", L"office"},
      {L"I,allow,[2001:db8::1]:22", L"I,allow,2001:db8::1,22", L""},
      {L"I,allow,10.1.2.3,22,a, b", L"I,allow,10.1.2.3,22,a, b", L"a, b"},
      {L"I,Allow,10.1.2.3,0", L"I,Allow,10.1.2.3,0", L""},
      {L"N,allow,0.0.0.0/0.0.0.0:0,All", L"N,allow,0.0.0.0/0.0.0.0,0,All", L"All"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(VString(c.text));
    const auto entry = ConnectionFilterListEntry::Create(c.text);
    // The entry is used through the pointer below, so the test has to stop here if there is none.
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->GetText(), c.canonical);
    EXPECT_EQ(entry->GetComment(), c.comment);
    EXPECT_TRUE(entry->IsAllow());
  }
}

TEST(ConnectionFilterListEntry, RefusesWhatItCannotMatch) {
  for (const wchar_t* text : {
           L"",
           L"I,allow,10.1.2.3",  // no port
           L"I,allow,10.1.2.3,65536",
           L"i,allow,10.1.2.3,0",
           L"I, allow,10.1.2.3,0",
           L"I,permit,10.1.2.3,0",
           L"I,allow,,0",
           L"I,allow,10.1.2,0",
           L"I,allow,host.example.test,0",
           L"H,allow,,0",
           L"D,deny,example.test,0",  // no '*'
           L"N,deny,10.0.0.0,0",
           L"N,deny,/8,0",
           L"N,deny,10.0.0.0/,0",
           L"N,deny,10.0.0.0/255.255.255.255,0",
           L"N,deny,10.0.0.0/255.0.255.0,0",
           L"N,deny,10.0.0.0/33,0",  // not every address
           L"N,deny,2001:db8::/129,0",
       }) {
    EXPECT_FALSE(ConnectionFilterListEntry::Create(text)) << VString(text);
  }
}

TEST(ConnectionFilterList, MatchesByKindPortAndFamily) {
  const ResolvedHost host = Host("10.1.2.3", "Host.Example.test", {"www.other.test"});
  const ResolvedHost host6 = Host("2001:db8::5", "six.test");
  struct {
    const wchar_t* entry;
    const ResolvedHost& host;
    uint16_t port;
    bool matches;
  } cases[] = {
      {L"I,allow,10.1.2.3,0", host, 22, true},
      {L"I,allow,10.1.2.4,0", host, 22, false},
      {L"I,allow,10.1.2.3,22", host, 22, true},
      {L"I,allow,10.1.2.3,22", host, 80, false},
      {L"I,allow,10.1.2.3,22", host, 0, true},  // the connection itself
      {L"I,allow,::ffff:10.1.2.3,0", host, 0, true},
      {L"I,allow,2001:db8:0::5,0", host6, 0, true},

      {L"N,allow,10.0.0.0/8,0", host, 0, true},
      {L"N,allow,10.0.0.0/255.0.0.0,0", host, 0, true},
      {L"N,allow,10.0.0.0/104,0", host, 0, true},
      {L"N,allow,::ffff:10.0.0.0/104,0", host, 0, true},
      {L"N,allow,10.1.2.0/31,0", host, 0, false},
      {L"N,allow,0.0.0.0/0,0", host, 0, true},
      {L"N,allow,0.0.0.0/0,0", host6, 0, false},
      {L"N,allow,::/0,0", host6, 0, true},
      {L"N,allow,::/0,0", host, 0, false},
      {L"N,allow,10.0.0.0/8,22", host, 80, false},

      {L"H,allow,host.example.test,0", host, 0, true},
      {L"H,allow,example.test,0", host, 0, false},
      {L"H,allow,www.other.test.,0", host, 0, true},
      {L"H,allow,host.example.test,22", host, 22, true},
      {L"H,allow,host.example.test,22", host, 0, false},

      {L"D,allow,*.EXAMPLE.test,0", host, 0, true},
      {L"D,allow,*.host.example.test,0", host, 0, false},
      {L"D,allow,*.other.test,0", host, 0, true},
      {L"D,allow,*.example.test,22", host, 80, false},
  };
  for (const auto& c : cases) {
    // With a single entry, Denied at position 0 can only mean that it didn't match.
    const FilterDecision decision = List({c.entry}).Check(c.host, c.port);
    EXPECT_EQ(decision.answer, c.matches ? FilterAnswer::Allowed : FilterAnswer::Denied)
        << VString(c.entry) << " port " << c.port;
    EXPECT_EQ(decision.position, c.matches ? 1u : 0u);
  }
}

TEST(ConnectionFilterList, FirstMatchDecides) {
  const auto list = List({L"I,deny,10.1.2.3,0", L"H,deny,bad.test,0", L"N,allow,10.0.0.0/8,0"});
  struct {
    ResolvedHost host;
    FilterAnswer answer;
    size_t position;
  } cases[] = {
      {Host("10.1.2.3"), FilterAnswer::Denied, 1},  // before any name is needed
      {Host("10.1.2.4"), FilterAnswer::NameNeeded, 0},
      {Host("10.1.2.4", "good.test"), FilterAnswer::Allowed, 3},
      {Host("10.1.2.4", "bad.test"), FilterAnswer::Denied, 2},
      {Host("192.0.2.1", "good.test"), FilterAnswer::Denied, 0},
      {{VString("good.test"), {}, {}}, FilterAnswer::Denied, 0},
  };
  for (const auto& c : cases) {
    const FilterDecision decision = list.Check(c.host, 0);
    // The difference of the pointers is the index of the case that failed.
    EXPECT_EQ(decision.answer, c.answer) << &c - cases;
    EXPECT_EQ(decision.position, c.position) << &c - cases;
  }
  EXPECT_EQ(ConnectionFilterList().Check(Host("10.1.2.3"), 0).answer, FilterAnswer::Denied);
}

TEST(ConnectionFilterList, DefaultEntriesAllowEveryoneAndTrustNobody) {
  ConnectionFilterList list;
  for (const VUnicodeString& entry : ConnectionFilterList::GetDefaultEntries()) {
    EXPECT_TRUE(list.AddEntry(entry));
  }
  EXPECT_EQ(list.Check(Host("203.0.113.9"), 0).answer, FilterAnswer::Allowed);
  // To be allowed by the default entries is not enough to be trusted.
  EXPECT_FALSE(list.IsTrustedAddress(Host("203.0.113.9")));
  if (IsIPv6Supported()) {
    EXPECT_EQ(list.Check(Host("2001:db8::1"), 0).answer, FilterAnswer::Allowed);
  }
}

TEST(ConnectionFilterList, TrustsAnAllowedAddressBehindNameEntries) {
  const auto list = List(
      {L"H,deny,bad.test,0", L"I,deny,10.1.2.4,0", L"I,allow,10.1.2.3,0", L"I,allow,10.1.2.4,0"});
  EXPECT_TRUE(list.IsTrustedAddress(Host("10.1.2.3")));
  EXPECT_FALSE(list.IsTrustedAddress(Host("10.1.2.4")));
  EXPECT_FALSE(list.IsTrustedAddress(Host("10.1.2.5")));
}
