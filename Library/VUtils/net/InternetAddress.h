#pragma once

#include "Library/VUtils/net/IInternetAddress.h"

// ---- Making addresses: a new object with one reference for the caller, or nothing. ----
AddressPointer CreateInternetAddressOfFamily(int family);
AddressPointer CreateInternetAddress(const sockaddr* address, socklen_t length);
AddressPointer CreateInternetAddressFromAddrInfo(const addrinfo* info);
// An empty host gives the wildcard address.
AddressPointer CreateInternetAddressFromText(const char* host, uint16_t port);
AddressPointer CreateInternetAddressFromText(const wchar_t* host, uint16_t port);
AddressPointer ParseInternetAddress(const char* text);  // with or without a port
AddressPointer ParseInternetAddress(const wchar_t* text);
AddressPointer WithPort(const IInternetAddress& address, uint16_t port);  // a copy

// ::ffff:a.b.c.d as the IPv4 address that it is, so that IPv4 rules match it; any other unchanged.
AddressPointer UnmapIPv4(AddressPointer address);

// ---- Text. ----
bool IsNumericAddress(const char* text);
bool IsNumericAddress(const wchar_t* text);
bool SplitHostPort(const VUnicodeString& text, VUnicodeString& host, uint16_t& port,
                   bool* hasPort = nullptr);
bool SplitHostPort(const VString& text, VString& host, uint16_t& port, bool* hasPort = nullptr);
VUnicodeString FormatHostPort(const wchar_t* host, const wchar_t* port);
VUnicodeString FormatHostPort(const wchar_t* host, uint16_t port);
VString FormatHostPort(const char* host, const char* port);
VString FormatHostPort(const char* host, uint16_t port);
// One file name per host: addresses get their canonical form, and `replacement` stands for
// characters that can't be in a file name.
VUnicodeString MakeHostFileName(const wchar_t* host, wchar_t replacement, bool lowerCase);
// One client has many addresses of IPv6, which begin with the same bits: «2001:db8:1:2::/64». Any
// other address stands for itself.
inline constexpr int kClientPrefix = 64;
VString FormatClientNetwork(const IInternetAddress& client, int prefix = kClientPrefix);

// ---- Comparing. ----
bool IsSameHost(const IInternetAddress& a, const IInternetAddress& b);
bool AreSameAddress(const char* a, const char* b);         // two hosts, without ports
bool AreSameAddress(const wchar_t* a, const wchar_t* b);   // a text without port matches any
bool IsLinkLocalAddress(const IInternetAddress* address);  // no program calls this yet

// ---- Network prefixes. ----
AddressPointer GetFirstOfNetwork(const IInternetAddress& address, int prefix);
// A number, or for IPv4 a mask without holes. `ok` tells whether it is one.
int ParsePrefixLength(const IInternetAddress* address, const wchar_t* text, bool& ok);
int ParseIPv4Netmask(const char* text, bool& ok);
VString FormatNetmask(int prefix);  // no program calls this yet

int SocketTypeForProtocol(int protocol);
bool IsIPv6Supported();
