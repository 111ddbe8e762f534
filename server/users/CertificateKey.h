#pragma once

#include <span>

#include "server/interfaces/IClientSession.h"

// Whether an X.509 certificate, in DER, belongs to the session's user: the map file, if one is
// named, lists it for him, or its public key is among his keys. Logs what it finds. The chain, and
// the proof that the client has the private key, are the caller's to check.
bool CheckCertificateKey(std::span<const uint8_t> certificate, IClientSession& session,
                         const VUnicodeString& mapFile = {});
