/*
 * Keeps the path of a Unix socket in a sockaddr_un. FromString and SetFromSockAddr both end in
 * SetRawAddress, which settles whether the address is valid; GetPath reads the path back for text
 * and comparison. The port flag of the text methods has no effect.
 */
#include "Library/VUtils/net/VAddressUnix.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "Library/VUtils/text/Encoding.h"

bool VAddressUnix::IsEqual(const IInternetAddress* other) const {
  const auto* right = dynamic_cast<const VAddressUnix*>(other);
  return right && valid_ && right->valid_ && GetPath() == right->GetPath();
}

bool VAddressUnix::FromString(const char* path) {
  valid_ = false;
  // Null gets a length that fails the test below. A path must leave room for its final zero: at
  // most 107 bytes where sun_path has 108.
  const size_t length = path ? std::strlen(path) : sizeof(address_.sun_path);
  return length < sizeof(address_.sun_path) && SetRawAddress(path, length);
}

bool VAddressUnix::FromString(const wchar_t* path) {
  valid_ = false;
  std::string native;
  return path && VFileNameToNative(path, native) && FromString(native.c_str());
}

bool VAddressUnix::SetFromSockAddr(const sockaddr* address, socklen_t length) {
  valid_ = false;
  constexpr size_t kPathOffset = offsetof(sockaddr_un, sun_path);
  if (!address || length < kPathOffset || address->sa_family != AF_UNIX) return false;
  // An unnamed socket, as most clients have, has no path at all.
  const size_t size = std::min(length - kPathOffset, sizeof(address_.sun_path));
  return SetRawAddress(reinterpret_cast<const char*>(address) + kPathOffset, size);
}

bool VAddressUnix::SetRawAddress(const void* bytes, size_t size) {
  valid_ = bytes && size <= sizeof(address_.sun_path);
  if (!valid_) return false;
  // Clears what a longer path may have left behind. The source must therefore not lie in sun_path
  // itself.
  std::memset(address_.sun_path, 0, sizeof(address_.sun_path));
  std::memcpy(address_.sun_path, bytes, size);
  return true;
}

VString VAddressUnix::ToNarrowString(bool) const {
  return VString(GetPath());
}

VUnicodeString VAddressUnix::ToString(bool) const {
  return VFileNameFromNative(GetPath());
}

// Gives the whole array, zeros after the path included, and not the path's length.
bool VAddressUnix::GetRawAddress(const void** bytes, int* size) const {
  if (!valid_) return false;
  *bytes = address_.sun_path;
  *size = sizeof(address_.sun_path);
  return true;
}

bool VAddressUnix::GetSockAddr(const sockaddr** address, socklen_t* size) const {
  if (!valid_) return false;
  *address = reinterpret_cast<const sockaddr*>(&address_);
  *size = sizeof(address_);
  return true;
}

std::string_view VAddressUnix::GetPath() const {
  if (!valid_) return {};
  // A path from SetFromSockAddr may fill the array without a final zero, so the search for one is
  // bounded. The view points into this object.
  return {address_.sun_path, strnlen(address_.sun_path, sizeof(address_.sun_path))};
}
