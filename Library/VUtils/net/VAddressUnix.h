#pragma once

#include <sys/un.h>

#include "Library/VUtils/net/IInternetAddress.h"
#include "Library/VUtils/objects/VUnknown.h"

// The path of a Unix socket; invalid until it has one. A path that is too long for a socket is
// refused.
class VAddressUnix final : public VUnknown<IInternetAddress> {
 public:
  VAddressUnix() { address_.sun_family = AF_UNIX; }

  bool IsValid() const override { return valid_; }
  bool IsEqual(const IInternetAddress* other) const override;
  bool IsInNetwork(const IInternetAddress*, int) const override { return false; }
  bool IsAnyAddress() const override { return false; }
  bool IsLoopback() const override { return false; }
  bool IsLess(const IInternetAddress*) const override { return false; }

  bool FromString(const char* path) override;
  bool FromString(const wchar_t* path) override;
  bool SetAddress(const char*, uint16_t) override { return false; }
  bool SetAddress(const wchar_t*, uint16_t) override { return false; }
  bool SetFromAddrInfo(const addrinfo*) override { return false; }
  bool SetFromSockAddr(const sockaddr* address, socklen_t length) override;
  bool SetRawAddress(const void* bytes, size_t size) override;
  void SetPort(uint16_t) override {}
  void SetSocketType(int) override {}
  void SetProtocol(int) override {}
  bool Increment() override { return false; }

  VString ToNarrowString(bool withPort) const override;
  VUnicodeString ToString(bool withPort) const override;
  bool GetRawAddress(const void** bytes, int* size) const override;
  bool GetSockAddr(const sockaddr** address, socklen_t* size) const override;
  uint16_t GetPort() const override { return 0; }
  int GetFamily() const override { return AF_UNIX; }
  int GetSocketType() const override { return SOCK_STREAM; }
  int GetProtocol() const override { return 0; }

 private:
  std::string_view GetPath() const;

  bool valid_ = false;
  sockaddr_un address_{};
};
