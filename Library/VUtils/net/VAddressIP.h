/*
 * Keeps an IPv4 or IPv6 address in the very sockaddr that system calls take, with one template for
 * both. A Layout names the sockaddr type and points to its family, port and address fields; the
 * subclasses add Parse and IsLoopback. Each attempt to fill in an address decides anew whether the
 * object is valid.
 */
#pragma once

#include <netinet/in.h>

#include <array>
#include <bit>

#include "Library/VUtils/net/IInternetAddress.h"
#include "Library/VUtils/objects/VUnknown.h"

// Pointers to members let one body reach fields whose names differ: address_.*Layout::kPortField
// is sin_port here and sin6_port with the IPv6 layout.
struct IPv4Layout {
  using SockAddr = sockaddr_in;
  static constexpr int kFamily = AF_INET;
  static constexpr auto kFamilyField = &sockaddr_in::sin_family;
  static constexpr auto kPortField = &sockaddr_in::sin_port;
  static constexpr auto kAddressField = &sockaddr_in::sin_addr;
};

struct IPv6Layout {
  using SockAddr = sockaddr_in6;
  static constexpr int kFamily = AF_INET6;
  static constexpr auto kFamilyField = &sockaddr_in6::sin6_family;
  static constexpr auto kPortField = &sockaddr_in6::sin6_port;
  static constexpr auto kAddressField = &sockaddr_in6::sin6_addr;
};

// What IPv4 and IPv6 addresses have in common. A new one is the valid wildcard address with port 0,
// for TCP. After a value that it can't take, an address is invalid until it is filled again.
template <class Layout>
class VAddressIP : public VUnknown<IInternetAddress> {
 public:
  // The rest of the sockaddr is zero, which makes the wildcard address and port 0. SetRawAddress
  // leaves the family alone, so it has to be set here.
  VAddressIP() { address_.*Layout::kFamilyField = Layout::kFamily; }

  bool IsValid() const override { return valid_; }
  bool IsEqual(const IInternetAddress* other) const override;
  bool IsInNetwork(const IInternetAddress* network, int prefix) const override;
  bool IsAnyAddress() const override { return valid_ && GetBytes() == Bytes{}; }
  bool IsLess(const IInternetAddress* other) const override;

  bool FromString(const char* text) override;
  bool FromString(const wchar_t* text) override;
  bool SetAddress(const char* host, uint16_t port) override;
  bool SetAddress(const wchar_t* host, uint16_t port) override;
  bool SetFromAddrInfo(const addrinfo* info) override;
  bool SetFromSockAddr(const sockaddr* address, socklen_t length) override;
  bool SetRawAddress(const void* bytes, size_t size) override;
  // Ports are in host order outside and in network order in the sockaddr. Neither this nor the two
  // setters below make an invalid address valid again.
  void SetPort(uint16_t port) override { address_.*Layout::kPortField = htons(port); }
  void SetSocketType(int type) override { socketType_ = type; }
  void SetProtocol(int protocol) override { protocol_ = protocol; }
  bool Increment() override;

  VString ToNarrowString(bool withPort) const override;
  VUnicodeString ToString(bool withPort) const override;
  bool GetRawAddress(const void** bytes, int* size) const override;
  bool GetSockAddr(const sockaddr** address, socklen_t* size) const override;
  uint16_t GetPort() const override { return ntohs(address_.*Layout::kPortField); }
  int GetFamily() const override { return Layout::kFamily; }
  int GetSocketType() const override { return socketType_; }
  int GetProtocol() const override { return protocol_; }

 protected:
  using Address = std::remove_cvref_t<decltype(typename Layout::SockAddr{}.*Layout::kAddressField)>;
  using Bytes = std::array<uint8_t, sizeof(Address)>;  // in network order

  // Fills address_ from numeric text without a port.
  virtual bool Parse(const char* host) = 0;

  // A copy, so Increment can work on it and leave address_ alone on failure. It doesn't look at
  // valid_.
  Bytes GetBytes() const { return std::bit_cast<Bytes>(address_.*Layout::kAddressField); }

  typename Layout::SockAddr address_{};

 private:
  // Out of reach for Parse, whose result SetAddress stores here.
  bool valid_ = true;
  int socketType_ = SOCK_STREAM;
  int protocol_ = IPPROTO_TCP;
};

extern template class VAddressIP<IPv4Layout>;
extern template class VAddressIP<IPv6Layout>;
