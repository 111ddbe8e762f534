#pragma once

#include <optional>
#include <string>

#include "Library/VUtils/net/ISocket.h"

// The messages of SOCKS 4, and of SOCKS 5 (RFC 1928) with its log-in (RFC 1929).
namespace socks {

enum Command : char { kConnect = 1, kBind = 2 };
enum Method : char { kNoLogin = 0, kUserAndPassword = 2 };

inline constexpr size_t kLongestText = 255;  // a host name, a user, a password

struct Target {
  VString name;
  uint16_t port = 0;
  AddressPointer address;  // IPv4 with the port; when null, the proxy looks the name up
};

std::string MakeRequest4(Command command, const Target& target);  // needs the address
std::string MakeGreeting5(bool offersLogin);
VString MakeLogin5(const VString& user, const VString& password);
std::string MakeRequest5(Command command, const Target& target);

struct Reply {
  size_t length = 0;
  SocketStatus status = 0;
  Method method = kNoLogin;  // of the reply to the greeting
  AddressPointer address;    // of the reply to a request; 0.0.0.0 when the proxy gives a name
};

// Each reads the reply that the bytes begin with; nothing until all of it is there.
std::optional<Reply> ReadReply4(std::string_view bytes);
std::optional<Reply> ReadMethodReply5(std::string_view bytes);
std::optional<Reply> ReadLoginReply5(std::string_view bytes);
std::optional<Reply> ReadReply5(std::string_view bytes);

}  // namespace socks
