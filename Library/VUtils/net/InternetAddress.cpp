/*
 * Turns text, sockaddrs and addrinfo entries into address objects, and builds host and port text,
 * comparisons and network prefixes on them. The creators pick a class by address family, let the
 * object fill itself and return an empty pointer if it refuses the value. Text goes through
 * SplitHostPort to ParseNumericAddress, which looks up no names, and the port is set last. Port 0
 * matches any port in comparisons, and several functions rely on that.
 */
#include "Library/VUtils/net/InternetAddress.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "Library/VUtils/net/AddrInfo.h"
#include "Library/VUtils/net/VAddressIPv4.h"
#include "Library/VUtils/net/VAddressIPv6.h"
#include "Library/VUtils/net/VAddressUnix.h"
#include "Library/VUtils/text/NumberText.h"

// ---- Making addresses. ----

AddressPointer CreateInternetAddressOfFamily(int family) {
  switch (family) {
    case AF_INET:
      return AddressPointer(new VAddressIPv4);
    case AF_INET6:
      return AddressPointer(new VAddressIPv6);
    case AF_UNIX:
      return AddressPointer(new VAddressUnix);
    default:
      return {};
  }
}

AddressPointer CreateInternetAddress(const sockaddr* address, socklen_t length) {
  if (!address || length < sizeof(sa_family_t)) return {};
  AddressPointer result = CreateInternetAddressOfFamily(address->sa_family);
  if (!result || !result->SetFromSockAddr(address, length)) return {};
  return result;
}

AddressPointer CreateInternetAddressFromAddrInfo(const addrinfo* info) {
  if (!info) return {};
  AddressPointer result = CreateInternetAddressOfFamily(info->ai_family);
  if (!result || !result->SetFromAddrInfo(info)) return {};
  return result;
}

// The one that the system prefers, IPv4 or IPv6.
static AddressPointer CreateWildcardAddress() {
  addrinfo hints{};
  // Passive without a host asks for the address to listen on. The service "0" is there because
  // getaddrinfo needs a host or a service, and naming one socket type avoids an entry for each
  // type.
  hints.ai_flags = AI_PASSIVE;
  hints.ai_socktype = SOCK_STREAM;
  AddrInfoList found;
  if (GetAddrInfo(nullptr, "0", hints, found) != 0) return {};
  return CreateInternetAddressFromAddrInfo(found.get());
}

static AddressPointer ParseNumericAddress(const char* host) {
  if (!*host) return CreateWildcardAddress();

  // Not by SetAddress, which refuses the broadcast address: an access list may name it.
  in_addr bytes;
  if (inet_pton(AF_INET, host, &bytes) == 1) {
    AddressPointer result = CreateInternetAddressOfFamily(AF_INET);
    result->SetRawAddress(&bytes, sizeof(bytes));
    return result;
  }

  // SetAddress serves here because it also takes a zone, as in fe80::1%eth0.
  AddressPointer result = CreateInternetAddressOfFamily(AF_INET6);
  if (!result->SetAddress(host, 0)) return {};
  return result;
}

AddressPointer CreateInternetAddressFromText(const char* host, uint16_t port) {
  if (!host) return {};
  AddressPointer result = ParseNumericAddress(host);
  if (result) result->SetPort(port);
  return result;
}

AddressPointer CreateInternetAddressFromText(const wchar_t* host, uint16_t port) {
  if (!host) return {};
  return CreateInternetAddressFromText(VString(host).c_str(), port);
}

// The host part may be empty: «:80» is the wildcard address with port 80.
AddressPointer ParseInternetAddress(const char* text) {
  VString host;
  uint16_t port;
  if (!text || !SplitHostPort(VString(text), host, port)) return {};
  return CreateInternetAddressFromText(host.c_str(), port);
}

AddressPointer ParseInternetAddress(const wchar_t* text) {
  if (!text) return {};
  return ParseInternetAddress(VString(text).c_str());
}

// The address must be valid, or there is no sockaddr to copy. A sockaddr holds neither socket type
// nor protocol, so the copy has the defaults of a new object.
AddressPointer WithPort(const IInternetAddress& address, uint16_t port) {
  const sockaddr* name = nullptr;
  socklen_t size = 0;
  address.GetSockAddr(&name, &size);
  const AddressPointer copy = CreateInternetAddress(name, size);
  copy->SetPort(port);
  return copy;
}

AddressPointer UnmapIPv4(AddressPointer address) {
  const void* bytes;
  int size;
  if (!address || address->GetFamily() != AF_INET6 || !address->GetRawAddress(&bytes, &size) ||
      !IN6_IS_ADDR_V4MAPPED(static_cast<const in6_addr*>(bytes))) {
    return address;
  }
  AddressPointer result = CreateInternetAddressOfFamily(AF_INET);
  result->SetRawAddress(static_cast<const uint8_t*>(bytes) + 12, sizeof(in_addr));
  result->SetPort(address->GetPort());
  result->SetSocketType(address->GetSocketType());
  result->SetProtocol(address->GetProtocol());
  return result;
}

// ---- Text. ----

bool IsNumericAddress(const char* text) {
  // Empty text would parse as the wildcard address, so it is ruled out first.
  return text && *text && ParseNumericAddress(text);
}

bool IsNumericAddress(const wchar_t* text) {
  return text && IsNumericAddress(VString(text).c_str());
}

// One colon separates a port. More of them make an IPv6 address, which needs brackets for a port.
template <class C>
static bool Split(const VBasicString<C>& text, VBasicString<C>& host, uint16_t& port,
                  bool* hasPort) {
  using View = std::basic_string_view<C>;
  const View view = text;
  const size_t colon = view.rfind(C(':'));
  View hostPart = view;
  View portPart;
  bool withPort = false;

  // Host and port are passed on as C strings, which a zero character would cut short.
  if (view.find(C(0)) != View::npos) return false;
  if (colon != View::npos && view.find(C(':')) == colon) {
    hostPart = view.substr(0, colon);
    withPort = true;
  } else if (colon != View::npos &&
             view.find_first_of(std::basic_string<C>{'[', ']'}) != View::npos) {
    // In «[::1]:80» the bracket closes at 4 and the last colon is at 5, so a port follows the host
    // «::1». In «[::1]» the last colon is inside the brackets and there is no port. A bare «::1»
    // doesn't get here and stays whole.
    const size_t close = view.rfind(C(']'));
    if (view[0] != C('[') || close == View::npos) return false;
    hostPart = view.substr(1, close - 1);
    withPort = close < colon;
  }
  if (withPort) portPart = view.substr(colon + 1);

  uint16_t number = 0;
  if (withPort && !VParseUInt16(std::basic_string<C>(portPart).c_str(), &number)) return false;
  // Nothing is assigned before the port has parsed, so on false the caller's variables keep their
  // values.
  host = VBasicString<C>(hostPart);
  port = number;
  if (hasPort) *hasPort = withPort;
  return true;
}

bool SplitHostPort(const VUnicodeString& text, VUnicodeString& host, uint16_t& port,
                   bool* hasPort) {
  return Split(text, host, port, hasPort);
}

bool SplitHostPort(const VString& text, VString& host, uint16_t& port, bool* hasPort) {
  return Split(text, host, port, hasPort);
}

template <class C>
static VBasicString<C> Format(std::basic_string<C> host, const C* port) {
  // A colon in the host would run into the one before the port: ::1 and 80 give «[::1]:80». The
  // brackets come without a port too; a null or empty port adds nothing.
  if (host.empty() || host.find(C(':')) != host.npos) host = C('[') + host + C(']');
  if (port && *port) host = host + C(':') + port;
  return VBasicString<C>(host);
}

VUnicodeString FormatHostPort(const wchar_t* host, const wchar_t* port) {
  return Format<wchar_t>(host, port);
}

VUnicodeString FormatHostPort(const wchar_t* host, uint16_t port) {
  return Format<wchar_t>(host, std::to_wstring(port).c_str());
}

VString FormatHostPort(const char* host, const char* port) {
  return Format<char>(host, port);
}

VString FormatHostPort(const char* host, uint16_t port) {
  return Format<char>(host, std::to_string(port).c_str());
}

VUnicodeString MakeHostFileName(const wchar_t* host, wchar_t replacement, bool lowerCase) {
  VUnicodeString name(host);
  if (IsNumericAddress(host)) {
    // Different spellings of an address must share a name: with «-», 2001:DB8:0::1 first becomes
    // 2001:db8::1 and then «2001-db8--1».
    name = CreateInternetAddressFromText(host, 0)->ToString(false);
  } else if (lowerCase) {
    name.MakeLower();
  }
  for (const wchar_t separator : {L':', L'\\', L'/'}) name.Replace(separator, replacement);
  return name;
}

VString FormatClientNetwork(const IInternetAddress& client, int prefix) {
  const void* bytes;
  int size;
  // Behind a translator the whole of IPv4 has one network (RFC 6052).
  static constexpr uint8_t kTranslated[12] = {0x00, 0x64, 0xFF, 0x9B};
  if (client.GetFamily() != AF_INET6 || !client.GetRawAddress(&bytes, &size) ||
      memcmp(bytes, kTranslated, sizeof kTranslated) == 0) {
    return client.ToNarrowString(false);
  }
  return GetFirstOfNetwork(client, prefix)->ToNarrowString(false) + "/" +
         std::to_string(prefix).c_str();
}

// ---- Comparing. ----

bool IsSameHost(const IInternetAddress& a, const IInternetAddress& b) {
  // IsEqual takes port 0 for any port, so clearing it on one side is enough. The copy needs a
  // valid `a`.
  return WithPort(a, /*any*/ 0)->IsEqual(&b);
}

bool AreSameAddress(const char* a, const char* b) {
  const AddressPointer left = CreateInternetAddressFromText(a, 0);
  const AddressPointer right = CreateInternetAddressFromText(b, 0);
  return left && right && left->IsEqual(right.Get());
}

bool AreSameAddress(const wchar_t* a, const wchar_t* b) {
  const AddressPointer left = ParseInternetAddress(a);
  const AddressPointer right = ParseInternetAddress(b);
  return left && right && left->IsEqual(right.Get());
}

bool IsLinkLocalAddress(const IInternetAddress* address) {
  // Both networks carry port 0, so the port of the address has no say. The network of the other
  // family never matches.
  return address &&
         (address->IsInNetwork(CreateInternetAddressFromText("169.254.0.0", 0).Get(), 16) ||
          address->IsInNetwork(CreateInternetAddressFromText("fe80::", 0).Get(), 64));
}

// ---- Network prefixes. ----

AddressPointer GetFirstOfNetwork(const IInternetAddress& address, int prefix) {
  const void* bytes;
  int size;
  const AddressPointer first = CreateInternetAddressOfFamily(address.GetFamily());
  if (!address.GetRawAddress(&bytes, &size)) return first;
  std::vector<uint8_t> network(size);
  memcpy(network.data(), bytes, network.size());
  for (int bit = prefix; bit < size * 8; ++bit) network[bit / 8] &= ~(0x80 >> bit % 8);
  first->SetRawAddress(network.data(), network.size());
  return first;
}

int ParsePrefixLength(const IInternetAddress* address, const wchar_t* text, bool& ok) {
  ok = false;
  if (!text) return 0;
  if (address && address->GetFamily() == AF_INET) {
    return ParseIPv4Netmask(VString(text).c_str(), ok);
  }
  uint32_t prefix;
  if (!VParseUInt32(text, &prefix) || prefix > 128) return 0;
  ok = true;
  return static_cast<int>(prefix);
}

int ParseIPv4Netmask(const char* text, bool& ok) {
  ok = false;
  if (!text) return 0;

  in_addr bytes;
  if (inet_pton(AF_INET, text, &bytes) == 1) {
    const uint32_t mask = ntohl(bytes.s_addr);
    const int prefix = std::countl_one(mask);
    // A single host is written as 32: the full mask is more likely an address in the wrong place.
    ok = prefix < 32 && mask << prefix == 0;
    return ok ? prefix : 0;
  }

  uint32_t prefix;
  if (!VParseUInt32(text, &prefix)) return 0;
  // 96 to 128 are prefixes of the network ::ffff:0:0/96, which holds the IPv4 addresses.
  if (prefix >= 96)
    prefix -= 96;
  else if (prefix > 32)
    return 0;
  // Here 120 has become 24 and 128 has become 32; 129 gives 33 and fails.
  ok = prefix <= 32;
  return ok ? static_cast<int>(prefix) : 0;
}

VString FormatNetmask(int prefix) {
  const int bits = std::clamp(prefix, 0, 32);
  // For 20 the shift is by 12, which gives 0xFFFFF000 or 255.255.240.0. For 0 it would be by 32,
  // which is undefined, hence the separate case.
  const in_addr mask{htonl(bits == 0 ? 0 : ~0u << (32 - bits))};
  char text[INET_ADDRSTRLEN];
  return VString(inet_ntop(AF_INET, &mask, text, sizeof(text)));
}

int SocketTypeForProtocol(int protocol) {
  if (protocol == IPPROTO_TCP) return SOCK_STREAM;
  if (protocol == IPPROTO_UDP) return SOCK_DGRAM;
  return 0;
}

// Tells whether the kernel makes such sockets, not whether a route exists. It is also false when
// the process has no descriptor left.
bool IsIPv6Supported() {
  const int fd = socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (fd < 0) return false;
  close(fd);
  return true;
}
