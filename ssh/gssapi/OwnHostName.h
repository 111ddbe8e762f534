#pragma once

#include <optional>

#include "Library/VUtils/net/IHostnameResolver.h"

// A server's name for Kerberos is the canonical name of its machine.
namespace SSH2 {

// Looked up once in a process; a machine that no name service knows keeps its plain name. None
// while the look-up runs: `waiter`, which may be null, is told when to ask again.
std::optional<VString> GetOwnHostName(IHostnameResolverSink* waiter);

// The same look-up, blocking. False when it fails.
bool ResolveOwnHostName(VString& name, VReportMessageParams& error);

}  // namespace SSH2
