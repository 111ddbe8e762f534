#include "keyassist/proxy/SocksProtocol.h"

#include <span>

#include "Library/VUtils/net/InternetAddress.h"
#include "keyassist/proxy/ProxyMessages.h"

namespace socks {

namespace {

constexpr char kVersion4 = 4, kVersion5 = 5, kLoginVersion = 1;
enum AddressType : char { kIPv4 = 1, kName = 3, kIPv6 = 4 };
constexpr size_t kIPv4Size = 4, kIPv6Size = 16, kPortSize = 2;

constexpr uint8_t kGranted4 = 0x5A;
constexpr SocketStatus kStatuses4[] = {0, msg::Socks4Failed, msg::Socks4IdentdUnreachable,
                                       msg::Socks4UserMismatch};
constexpr SocketStatus kStatuses5[] = {0,
                                       msg::Socks5Failed,
                                       msg::Socks5NotAllowed,
                                       msg::Socks5NetworkUnreachable,
                                       msg::Socks5HostUnreachable,
                                       msg::Socks5Refused,
                                       msg::Socks5TimedOut,
                                       msg::Socks5CommandUnsupported,
                                       msg::Socks5AddressUnsupported};

SocketStatus ToStatus(std::span<const SocketStatus> statuses, uint8_t index) {
  return index < statuses.size() ? statuses[index] : msg::SocksReplyUnknown;
}

std::string PortBytes(uint16_t port) {
  return {static_cast<char>(port >> 8), static_cast<char>(port)};
}

std::string AddressBytes(const IInternetAddress& address) {
  const void* bytes;
  int size;
  address.GetRawAddress(&bytes, &size);
  return {static_cast<const char*>(bytes), static_cast<size_t>(size)};
}

AddressPointer MakeAddress(std::string_view bytes, std::string_view port) {
  AddressPointer address =
      CreateInternetAddressOfFamily(bytes.size() == kIPv4Size ? AF_INET : AF_INET6);
  address->SetRawAddress(bytes.data(), bytes.size());
  address->SetPort(static_cast<uint8_t>(port[0]) << 8 | static_cast<uint8_t>(port[1]));
  return address;
}

Reply Failure(SocketStatus status) {
  Reply reply;
  reply.status = status;
  return reply;
}

}  // namespace

std::string MakeRequest4(Command command, const Target& target) {
  const char noUser = '\0';
  return std::string{kVersion4, command} + PortBytes(target.port) + AddressBytes(*target.address) +
         noUser;
}

std::string MakeGreeting5(bool offersLogin) {
  return offersLogin ? std::string{kVersion5, 2, kNoLogin, kUserAndPassword}
                     : std::string{kVersion5, 1, kNoLogin};
}

VString MakeLogin5(const VString& user, const VString& password) {
  VString message(kLoginVersion, StringMode::Secure);
  for (const VString& text : {user, password}) {
    message.Append(static_cast<char>(text.length()));
    message += text;
  }
  return message;
}

std::string MakeRequest5(Command command, const Target& target) {
  std::string request{kVersion5, command, 0, target.address ? kIPv4 : kName};
  if (target.address) {
    request += AddressBytes(*target.address);
  } else {
    request += static_cast<char>(target.name.length());
    request += std::string_view(target.name);
  }
  return request + PortBytes(target.port);
}

std::optional<Reply> ReadReply4(std::string_view bytes) {
  constexpr size_t kLength = 2 + kPortSize + kIPv4Size;
  if (bytes.size() < kLength) return {};
  if (bytes[0] != 0 && bytes[0] != kVersion4) return Failure(msg::SocksVersionUnexpected);
  return Reply{.length = kLength,
               .status = ToStatus(kStatuses4, bytes[1] - kGranted4),
               .address = MakeAddress(bytes.substr(2 + kPortSize, kIPv4Size), bytes.substr(2))};
}

std::optional<Reply> ReadMethodReply5(std::string_view bytes) {
  if (bytes.size() < 2) return {};
  if (bytes[0] != kVersion5) return Failure(msg::SocksVersionUnexpected);
  if (bytes[1] != kNoLogin && bytes[1] != kUserAndPassword) return Failure(msg::SocksMethodRefused);
  return Reply{.length = 2, .method = static_cast<Method>(bytes[1]), .address = {}};
}

std::optional<Reply> ReadLoginReply5(std::string_view bytes) {
  if (bytes.size() < 2) return {};
  return Reply{.length = 2, .status = bytes[1] == 0 ? 0 : msg::SocksLoginInvalid, .address = {}};
}

std::optional<Reply> ReadReply5(std::string_view bytes) {
  constexpr size_t kHeadSize = 4;  // version, code, reserved, address type
  if (bytes.size() <= kHeadSize) return {};
  if (bytes[0] != kVersion5) return Failure(msg::SocksVersionUnexpected);
  if (const SocketStatus status = ToStatus(kStatuses5, bytes[1])) return Failure(status);

  const char type = bytes[3];
  size_t size = type == kIPv4 ? kIPv4Size : kIPv6Size;
  if (type == kName) {
    size = 1 + static_cast<uint8_t>(bytes[kHeadSize]);
  } else if (type != kIPv4 && type != kIPv6) {
    return Failure(msg::SocksAddressUnrecognized);
  }
  const size_t length = kHeadSize + size + kPortSize;
  if (bytes.size() < length) return {};
  return Reply{.length = length,
               .address = type == kName ? CreateInternetAddressFromText("0.0.0.0", 0)
                                        : MakeAddress(bytes.substr(kHeadSize, size),
                                                      bytes.substr(kHeadSize + size))};
}

}  // namespace socks
