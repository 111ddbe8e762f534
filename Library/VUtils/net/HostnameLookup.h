#pragma once

#include "Library/VUtils/net/IInternetAddress.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

// Blocking look-ups; code on an event loop uses IHostnameResolver instead. They return 0, or a
// getaddrinfo() code with `result` unchanged. EAI_FAMILY also means that no address of a known
// family was found.
int ResolveHostName(const char* host, uint16_t port, int protocol, HostnameResolution& result);
int ResolveAddressName(const IInternetAddress* address, HostnameResolution& result);

// Joins the first label of `requested` and the domain of `canonical`: «www», found as
// «web1.example.com», is also «www.example.com». False when both names have the same first label,
// so that no alias is needed.
bool MakeHostAlias(const char* requested, const char* canonical, VString& alias);

// The message for a code of getaddrinfo() or getnameinfo().
void SetLookupErrorMessage(int code, IReportMessageParams* status);
