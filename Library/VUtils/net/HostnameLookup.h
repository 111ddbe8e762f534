#pragma once

#include "Library/VUtils/net/IInternetAddress.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

// Look-ups that make the caller wait; whoever runs an event loop asks its IHostnameResolver. They
// answer 0 or a code of getaddrinfo(), and then leave `result` as it was. EAI_FAMILY also means
// that no address of a known family was found.
int ResolveHostName(const char* host, uint16_t port, int protocol, HostnameResolution& result);
int ResolveAddressName(const IInternetAddress* address, HostnameResolution& result);

// The canonical name's domain after the label that was asked for. False when the first labels are
// equal and the canonical name says it all.
bool MakeHostAlias(const char* requested, const char* canonical, VString& alias);

// The message for a code of getaddrinfo() or getnameinfo().
void SetLookupErrorMessage(int code, IReportMessageParams* status);
