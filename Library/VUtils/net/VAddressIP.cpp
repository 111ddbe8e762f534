/*
 * Implements what both IP families share. The setters store into one sockaddr and record in valid_
 * whether they took the value; while it is false, no text, bytes or sockaddr can be had. Text is
 * split by SplitHostPort, then SetAddress has the subclass's Parse read the host and adds the
 * port.
 */
#include "Library/VUtils/net/VAddressIP.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cstring>

#include "Library/VUtils/net/InternetAddress.h"

template <class Layout>
bool VAddressIP<Layout>::IsEqual(const IInternetAddress* other) const {
  return IsInNetwork(other, 8 * sizeof(Address));
}

template <class Layout>
bool VAddressIP<Layout>::IsInNetwork(const IInternetAddress* network, int prefix) const {
  const auto* other = dynamic_cast<const VAddressIP*>(network);
  if (!other || !valid_ || !other->valid_ || prefix < 0) return false;

  const uint16_t port = GetPort();
  const uint16_t otherPort = other->GetPort();
  if (port != 0 && otherPort != 0 && port != otherPort) return false;

  const Bytes a = GetBytes();
  const Bytes b = other->GetBytes();
  const size_t bits = std::min<size_t>(prefix, 8 * a.size());
  const size_t whole = bits / 8;
  if (!std::equal(a.begin(), a.begin() + whole, b.begin())) return false;
  return bits % 8 == 0 || (a[whole] ^ b[whole]) >> (8 - bits % 8) == 0;
}

template <class Layout>
bool VAddressIP<Layout>::IsLess(const IInternetAddress* other) const {
  const auto* right = dynamic_cast<const VAddressIP*>(other);
  // Network order puts the highest byte first, so this is numeric order. Ports don't count, and an
  // address of the other family is never less or greater.
  return right && GetBytes() < right->GetBytes();
}

template <class Layout>
bool VAddressIP<Layout>::FromString(const char* text) {
  valid_ = false;
  VString host;
  uint16_t port;
  return text && SplitHostPort(VString(text), host, port) && SetAddress(host.c_str(), port);
}

template <class Layout>
bool VAddressIP<Layout>::FromString(const wchar_t* text) {
  valid_ = false;
  return text && FromString(VString(text).c_str());
}

template <class Layout>
bool VAddressIP<Layout>::SetAddress(const char* host, uint16_t port) {
  // Parse may overwrite the whole sockaddr, port included, so the port is set after it.
  valid_ = host && Parse(host);
  SetPort(port);
  return valid_;
}

template <class Layout>
bool VAddressIP<Layout>::SetAddress(const wchar_t* host, uint16_t port) {
  return SetAddress(host ? VString(host).c_str() : nullptr, port);
}

template <class Layout>
bool VAddressIP<Layout>::SetFromAddrInfo(const addrinfo* info) {
  valid_ = false;
  if (!info || !SetFromSockAddr(info->ai_addr, info->ai_addrlen)) return false;
  socketType_ = info->ai_socktype;
  protocol_ = info->ai_protocol;
  return true;
}

template <class Layout>
bool VAddressIP<Layout>::SetFromSockAddr(const sockaddr* address, socklen_t length) {
  // A longer buffer, such as a sockaddr_storage, will do; only this family's part is copied.
  valid_ = address && length >= sizeof(address_) && address->sa_family == Layout::kFamily;
  if (valid_) std::memcpy(&address_, address, sizeof(address_));
  return valid_;
}

template <class Layout>
bool VAddressIP<Layout>::SetRawAddress(const void* bytes, size_t size) {
  valid_ = bytes && size == sizeof(Address);
  if (valid_) std::memcpy(&(address_.*Layout::kAddressField), bytes, size);
  return valid_;
}

template <class Layout>
bool VAddressIP<Layout>::Increment() {
  Bytes bytes = GetBytes();
  auto digit = std::find_if(bytes.rbegin(), bytes.rend(), [](uint8_t b) { return b != 0xFF; });
  if (!valid_ || digit == bytes.rend()) return false;

  ++*digit;
  std::fill(bytes.rbegin(), digit, 0);
  address_.*Layout::kAddressField = std::bit_cast<Address>(bytes);
  return true;
}

template <class Layout>
VString VAddressIP<Layout>::ToNarrowString(bool withPort) const {
  char text[INET6_ADDRSTRLEN];
  if (!valid_ ||
      !inet_ntop(Layout::kFamily, &(address_.*Layout::kAddressField), text, sizeof(text))) {
    return {};
  }
  return withPort ? FormatHostPort(text, GetPort()) : VString(text);
}

template <class Layout>
VUnicodeString VAddressIP<Layout>::ToString(bool withPort) const {
  return VUnicodeString(ToNarrowString(withPort));
}

template <class Layout>
bool VAddressIP<Layout>::GetRawAddress(const void** bytes, int* size) const {
  // On success the pointer leads into this object: it lasts no longer than the object, and later
  // changes show through it.
  if (!valid_) return false;
  *bytes = &(address_.*Layout::kAddressField);
  *size = sizeof(Address);
  return true;
}

template <class Layout>
bool VAddressIP<Layout>::GetSockAddr(const sockaddr** address, socklen_t* size) const {
  if (!valid_) return false;
  *address = reinterpret_cast<const sockaddr*>(&address_);
  *size = sizeof(address_);
  return true;
}

// The template bodies are visible only here, so a further layout would need its own line.
template class VAddressIP<IPv4Layout>;
template class VAddressIP<IPv6Layout>;
