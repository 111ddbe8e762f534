#pragma once

#include "Library/VUtils/net/IInternetAddress.h"

// The latest addresses of hosts that port forwards are denied, as all sessions have found them. A
// name server may fail, or answer by half, just when a client asks for one of them by another name.
namespace known_addresses {

// For the master, before its first fork. Without a table, which is told by an errno, only what a
// session finds itself counts.
inline constexpr char kTablePath[] = "/run/tervox-hosts";
bool OpenTable(int* error, const char* path = kTablePath);

void Add(const VString& host, const std::vector<AddressPointer>& found);
std::vector<AddressPointer> Find(const VString& host);
// Then it may well have no other addresses, and nobody who answers for it.
bool IsInHostsFile(const VString& host);

}  // namespace known_addresses
