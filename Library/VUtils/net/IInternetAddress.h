#pragma once

#include <netdb.h>
#include <sys/socket.h>

#include <cstdint>
#include <vector>

#include "Library/VUtils/objects/VUnknownPointer.h"
#include "Library/VUtils/text/VBasicString.h"

// A socket address: IPv4, IPv6 or the path of a Unix socket. Ports are in host order. Text is
// numeric; names become addresses only through look-ups. One thread fills an address, afterwards it
// is only read.
class IInternetAddress : public IUnknown {
 public:
  virtual bool IsValid() const = 0;
  // A port of 0 on either side equals any port.
  virtual bool IsEqual(const IInternetAddress* other) const = 0;
  virtual bool IsInNetwork(const IInternetAddress* network, int prefix) const = 0;
  virtual bool IsAnyAddress() const = 0;                         // 0.0.0.0 or ::
  virtual bool IsLoopback() const = 0;                           // no program calls this yet
  virtual bool IsLess(const IInternetAddress* other) const = 0;  // no program calls this yet

  virtual bool FromString(const char* text) = 0;  // «192.0.2.7:22», «[::1]:22», or a Unix path
  virtual bool FromString(const wchar_t* text) = 0;
  virtual bool SetAddress(const char* host, uint16_t port) = 0;
  virtual bool SetAddress(const wchar_t* host, uint16_t port) = 0;
  virtual bool SetFromAddrInfo(const addrinfo* info) = 0;
  virtual bool SetFromSockAddr(const sockaddr* address, socklen_t length) = 0;
  virtual bool SetRawAddress(const void* bytes, size_t size) = 0;
  virtual void SetPort(uint16_t port) = 0;
  virtual void SetSocketType(int type) = 0;
  virtual void SetProtocol(int protocol) = 0;
  // No program calls this yet.
  virtual bool Increment() = 0;  // to the next address; false at the last one

  virtual VString ToNarrowString(bool withPort) const = 0;
  virtual VUnicodeString ToString(bool withPort) const = 0;
  virtual bool GetRawAddress(const void** bytes, int* size) const = 0;
  virtual bool GetSockAddr(const sockaddr** address, socklen_t* size) const = 0;
  virtual uint16_t GetPort() const = 0;
  virtual int GetFamily() const = 0;
  virtual int GetSocketType() const = 0;
  virtual int GetProtocol() const = 0;
};

using AddressPointer = VUnknownPointer<IInternetAddress>;

// What a look-up found.
struct HostnameResolution {
  VString name;  // canonical name of a forward look-up, found name of a reverse one
  std::vector<AddressPointer> addresses;
  std::vector<VString> aliases;  // from a forward look-up (MakeHostAlias)
  bool isNameless = false;       // a reverse look-up has found that there is no name
  // Further names from a reverse look-up. Nothing confirms them, so they may only deny access.
  std::vector<VString> otherNames = {};
};
