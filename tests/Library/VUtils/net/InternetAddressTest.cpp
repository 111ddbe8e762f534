/*
 * Covers the address classes for IPv4, IPv6 and Unix sockets and the helpers that parse, compare
 * and print them. Most tests are tables: text goes in through a parsing function, and the
 * resulting object is judged by its text, its comparisons or a refusal. Text that can't be taken
 * yields an empty pointer from the parsing functions, but turns an existing object invalid. Port 0
 * stands for "no port" in an address, while the splitting of host and port keeps the two apart.
 */
#include "Library/VUtils/net/InternetAddress.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/un.h>

#include <cstddef>
#include <cstring>
#include <string>

#include "Library/VUtils/net/VAddressIPv4.h"
#include "Library/VUtils/net/VAddressIPv6.h"
#include "Library/VUtils/net/VAddressUnix.h"

namespace {

// Makes a refused address comparable in the tables: an empty pointer becomes "none". The argument
// true asks for the port as well.
std::string Text(const AddressPointer& address) {
  return address ? address->ToNarrowString(true).c_str() : "none";
}

TEST(InternetAddress, TakesNumericTextOnly) {
  // Only full dotted quads count as IPv4: short, hexadecimal and zero-led forms, which some system
  // parsers accept, are refused. Brackets are for IPv6 alone.
  const struct {
    const char* text;
    const char* address;
  } kCases[] = {
      {"192.0.2.7:2222", "192.0.2.7:2222"},
      {"192.0.2.7", "192.0.2.7:0"},
      {"255.255.255.255", "255.255.255.255:0"},
      {"2001:DB8:0::7", "[2001:db8::7]:0"},
      {"[2001:db8::7]:22", "[2001:db8::7]:22"},
      {"[::ffff:192.0.2.7]:22", "[::ffff:192.0.2.7]:22"},
      {"127.1", "none"},
      {"0x7f.0.0.1", "none"},
      {"010.0.0.1", "none"},
      {"1.2.3.4x", "none"},
      {"[192.0.2.7]:22", "none"},
      {"192.0.2.7:65536", "none"},
      {"localhost", "none"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(Text(ParseInternetAddress(test.text)), test.address) << test.text;
    // The wide overload must agree with the narrow one on each case.
    EXPECT_EQ(Text(ParseInternetAddress(VUnicodeString(test.text).c_str())), test.address)
        << test.text;
  }
  // A server that listens on "" listens on every address.
  const AddressPointer any = CreateInternetAddressFromText("", 22);
  ASSERT_TRUE(any);
  EXPECT_TRUE(any->IsAnyAddress());
  EXPECT_EQ(any->GetPort(), 22);
}

TEST(InternetAddress, IsInvalidAfterTextThatItCannotTake) {
  VAddressIPv4 v4;
  VAddressIPv6 v6;
  for (IInternetAddress* address :
       {static_cast<IInternetAddress*>(&v4), static_cast<IInternetAddress*>(&v6)}) {
    // A new object is valid and stands for any address, so the failed FromString below is what
    // makes it invalid.
    EXPECT_TRUE(address->IsValid() && address->IsAnyAddress());
    EXPECT_FALSE(address->FromString("nonsense"));
    const sockaddr* unused;
    socklen_t size;
    // An invalid address isn't equal even to itself, and it hands out no socket address.
    EXPECT_FALSE(address->IsValid() || address->IsAnyAddress() || address->Increment() ||
                 address->IsEqual(address) || address->GetSockAddr(&unused, &size));
    EXPECT_EQ(address->ToString(true), L"");
  }
  // SetAddress refuses the broadcast address, although ParseInternetAddress accepts the same text.
  EXPECT_FALSE(v4.SetAddress("255.255.255.255", 0));
  EXPECT_FALSE(v4.SetAddress("::1", 0));
  EXPECT_FALSE(v6.SetAddress("127.0.0.1", 0));
  EXPECT_TRUE(v4.FromString(L"127.9.9.9:22") && v4.IsLoopback());
  EXPECT_TRUE(v6.FromString(L"[::1]:22") && v6.IsLoopback());
}

TEST(InternetAddress, KeepsTheZoneButDoesNotShowIt) {
  sockaddr_in6 raw{};
  raw.sin6_family = AF_INET6;
  raw.sin6_port = htons(22);
  raw.sin6_addr.s6_addr[0] = 0xFE;
  raw.sin6_addr.s6_addr[1] = 0x80;
  raw.sin6_addr.s6_addr[15] = 1;
  raw.sin6_scope_id = 2;
  const auto* generic = reinterpret_cast<const sockaddr*>(&raw);
  // One byte short of a full sockaddr_in6, so reading the whole structure would run past the given
  // size.
  EXPECT_FALSE(CreateInternetAddress(generic, sizeof(raw) - 1));

  const AddressPointer address = CreateInternetAddress(generic, sizeof(raw));
  EXPECT_EQ(Text(address), "[fe80::1]:22");
  const sockaddr* kept;
  socklen_t size;
  ASSERT_TRUE(address->GetSockAddr(&kept, &size));
  ASSERT_EQ(size, sizeof(raw));
  // The text has no zone, but the socket address still carries scope 2, which a connection to a
  // link-local address needs.
  EXPECT_EQ(std::memcmp(kept, &raw, size), 0);
}

// A missing port matches any port, and text that is no address equals nothing, not even the same
// text. Address families are kept apart, so an IPv4 address differs from its mapped IPv6 form.
TEST(InternetAddress, Compares) {
  const struct {
    const wchar_t* a;
    const wchar_t* b;
    bool equal;
  } kEqual[] = {
      {L"192.0.2.1", L"192.0.2.1:22", true},  // no port: any
      {L"192.0.2.1:21", L"192.0.2.1:22", false},
      {L"192.0.2.1", L"192.0.2.2", false},
      {L"192.0.2.1", L"::ffff:192.0.2.1", false},
      {L"[::1]:22", L"0:0::1", true},
      {L"host", L"host", false},
  };
  for (const auto& test : kEqual) EXPECT_EQ(AreSameAddress(test.a, test.b), test.equal) << test.a;

  // Prefixes count leading bits: 129 and 0 differ in the first bit of the last byte, so /25
  // separates them. In 2001:db8:1:: the 1 is bit 48, so /47 still contains it and /48 doesn't.
  // Lengths above 32 act as 32 for IPv4, and even /0 admits only its own family.
  const struct {
    const char* address;
    const char* network;
    int prefix;
    bool inside;
  } kNetworks[] = {
      {"10.200.3.4", "10.0.0.0", 8, true},       {"11.0.0.1", "10.0.0.0", 8, false},
      {"192.0.2.129", "192.0.2.0", 25, false},   {"192.0.2.127", "192.0.2.0", 25, true},
      {"203.0.113.9", "10.0.0.0", 0, true},      {"192.0.2.1", "192.0.2.1", 40, true},
      {"192.0.2.1", "192.0.2.0", 40, false},     {"::1", "10.0.0.0", 0, false},
      {"2001:db8:1::1", "2001:db8::", 47, true}, {"2001:db8:1::1", "2001:db8::", 48, false},
  };
  for (const auto& test : kNetworks) {
    const AddressPointer address = CreateInternetAddressFromText(test.address, 0);
    const AddressPointer network = CreateInternetAddressFromText(test.network, 0);
    EXPECT_EQ(address->IsInNetwork(network.Get(), test.prefix), test.inside)
        << test.address << " in " << test.network << "/" << test.prefix;
  }
  EXPECT_TRUE(IsLinkLocalAddress(ParseInternetAddress("169.254.7.7").Get()));
  EXPECT_TRUE(IsLinkLocalAddress(ParseInternetAddress("fe80::7").Get()));
  // Only fe80::/64 counts as link-local here; a nonzero bit in the rest of the first 64 is enough
  // to be refused.
  EXPECT_FALSE(IsLinkLocalAddress(ParseInternetAddress("fe80:0:0:1::7").Get()));
}

TEST(InternetAddress, CountsUpToTheLastOne) {
  const struct {
    const char* address;
    const char* next;
  } kCases[] = {
      {"192.0.2.255", "192.0.3.0"},
      {"127.255.255.255", "128.0.0.0"},
      {"::ff", "::100"},
      {"::ffff:ffff:ffff:ffff", "0:0:0:1::"},
      {"255.255.255.255", nullptr},
      {"ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff", nullptr},
  };
  for (const auto& test : kCases) {
    // Increment works in place, so a second object keeps the starting value for the comparison.
    const AddressPointer before = CreateInternetAddressFromText(test.address, 0);
    const AddressPointer address = CreateInternetAddressFromText(test.address, 0);
    EXPECT_EQ(address->Increment(), test.next != nullptr) << test.address;
    EXPECT_EQ(before->IsLess(address.Get()), test.next != nullptr) << test.address;
    EXPECT_FALSE(address->IsLess(before.Get())) << test.address;
    EXPECT_TRUE(AreSameAddress(address->ToNarrowString(false).c_str(),
                               test.next ? test.next : test.address))
        << test.address;
  }
}

TEST(InternetAddress, MappedIPv4AddressBecomesIPv4) {
  AddressPointer mapped = ParseInternetAddress("[::ffff:192.0.2.7]:22");
  // Neither setting is part of the text, so finding them on the result shows that they were
  // carried over to the new object.
  mapped->SetSocketType(SOCK_DGRAM);
  mapped->SetProtocol(IPPROTO_UDP);
  const AddressPointer address = UnmapIPv4(mapped);
  EXPECT_EQ(Text(address), "192.0.2.7:22");
  EXPECT_EQ(address->GetSocketType(), SOCK_DGRAM);
  EXPECT_EQ(address->GetProtocol(), IPPROTO_UDP);

  for (const char* other : {"[2001:db8::7]:22", "[::192.0.2.7]:22", "192.0.2.7:22"}) {
    const AddressPointer same = ParseInternetAddress(other);
    EXPECT_EQ(UnmapIPv4(same).Get(), same.Get()) << other;
  }
}

TEST(InternetAddress, ParsesPrefixLengthsAndNetmasks) {
  const struct {
    const char* address;
    const wchar_t* text;
    int prefix;  // -1: refused
  } kCases[] = {
      {"10.0.0.1", L"0", 0},
      {"10.0.0.1", L"24", 24},
      {"10.0.0.1", L"32", 32},
      {"10.0.0.1", L"33", -1},
      {"10.0.0.1", L"95", -1},
      {"10.0.0.1", L"96", 0},
      {"10.0.0.1", L"120", 24},
      {"10.0.0.1", L"128", 32},
      {"10.0.0.1", L"129", -1},
      {"10.0.0.1", L"4294967320", -1},
      {"10.0.0.1", L"-1", -1},
      {"10.0.0.1", L"", -1},
      {"10.0.0.1", L"0.0.0.0", 0},
      {"10.0.0.1", L"255.255.128.0", 17},
      {"10.0.0.1", L"255.0.255.0", -1},
      {"10.0.0.1", L"0.0.0.255", -1},
      {"10.0.0.1", L"255.255.255.255", -1},
      {"::1", L"64", 64},
      {"::1", L"128", 128},
      {"::1", L"129", -1},
      {"::1", L"255.255.0.0", -1},
  };
  for (const auto& test : kCases) {
    bool ok;
    const int prefix = ParsePrefixLength(ParseInternetAddress(test.address).Get(), test.text, ok);
    // The returned number counts only if ok is true, so a refusal is mapped to -1 for the table.
    EXPECT_EQ(ok ? prefix : -1, test.prefix) << test.address << "/" << VString(test.text);
  }
  EXPECT_EQ(FormatNetmask(0), "0.0.0.0");
  EXPECT_EQ(FormatNetmask(17), "255.255.128.0");
  EXPECT_EQ(FormatNetmask(40), "255.255.255.255");
}

TEST(InternetAddress, SplitsAndJoinsHostAndPort) {
  // Two or more colons without brackets mean a bare IPv6 address, so "::1" has no port. The last
  // text has 18 characters with a zero in the middle; a function that stops there would see just
  // 192.0.2.1.
  const struct {
    VString text;
    const char* host;  // null: refused
    int port;          // -1: none
  } kCases[] = {
      {"name", "name", -1},
      {"name:22", "name", 22},
      {":22", "", 22},
      {"name:0", "name", 0},
      {"::1", "::1", -1},
      {"[::1]", "::1", -1},
      {"[::1]:22", "::1", 22},
      {"name:", nullptr, 0},
      {"name:65536", nullptr, 0},
      {"name:-1", nullptr, 0},
      {"x[::1]:22", nullptr, 0},
      {"[::1", nullptr, 0},
      {"::1]", nullptr, 0},
      {VString("192.0.2.1\0.example", 18), nullptr, 0},
  };
  for (const auto& test : kCases) {
    VString host;
    uint16_t port = 0;
    bool hasPort = false;
    const bool ok = SplitHostPort(test.text, host, port, &hasPort);
    ASSERT_EQ(ok, test.host != nullptr) << test.text;
    if (!ok) continue;
    EXPECT_EQ(host, test.host) << test.text;
    // hasPort tells "name:0" from "name", which the port number alone can't do.
    EXPECT_EQ(hasPort ? port : -1, test.port) << test.text;
  }
  // The type is spelled out because a plain 0 would fit the overload that takes the port as a
  // pointer just as well.
  EXPECT_EQ(FormatHostPort("name", uint16_t{0}), "name:0");
  EXPECT_EQ(FormatHostPort(L"::1", 22), L"[::1]:22");
  // An empty host gets brackets too, although SplitHostPort reads one from ":22" without them.
  EXPECT_EQ(FormatHostPort(L"", 22), L"[]:22");
  EXPECT_EQ(FormatHostPort("::1", static_cast<const char*>(nullptr)), "[::1]");
}

TEST(InternetAddress, NamesOneFilePerHost) {
  EXPECT_EQ(MakeHostFileName(L"Host/..\\X:1", L'_', true), L"host_.._x_1");
  EXPECT_EQ(MakeHostFileName(L"Host", L'_', false), L"Host");
  // An IPv6 address is first brought to its short lower-case form, even with the last argument
  // false, so different spellings lead to one file.
  EXPECT_EQ(MakeHostFileName(L"2001:DB8:0::7", L'_', false), L"2001_db8__7");
}

TEST(InternetAddress, UnixPathIsKeptWholeOrRefused) {
  VAddressUnix address;
  EXPECT_FALSE(address.IsValid());
  // On Linux a Unix socket path has room for 108 bytes including the final zero, so 107 characters
  // fit. One more is refused rather than cut, since a shortened path would name another socket.
  const std::string longest(107, 'p');
  EXPECT_TRUE(address.FromString(longest.c_str()));
  EXPECT_EQ(address.ToNarrowString(true), longest.c_str());
  EXPECT_FALSE(address.FromString((longest + "p").c_str()));
  EXPECT_FALSE(address.IsValid());

  ASSERT_TRUE(address.FromString("/run/caf\xE9"));  // no UTF-8
  VAddressUnix same;
  // The byte E9 isn't valid UTF-8, yet the way through wide text and back must restore it, or the
  // path would name another file.
  ASSERT_TRUE(same.FromString(address.ToString(false).c_str()));
  EXPECT_TRUE(same.IsEqual(&address));

  // The peer of an accepted connection has no name as a rule.
  const sockaddr unnamed{AF_UNIX, "/stale"};
  // The size covers the family field alone, so the "/stale" bytes behind it must not be taken for
  // a path.
  const AddressPointer peer = CreateInternetAddress(&unnamed, sizeof(sa_family_t));
  ASSERT_TRUE(peer);
  EXPECT_EQ(peer->ToNarrowString(false), "");
}

}  // namespace
