#pragma once

#include <span>

#include "server/interfaces/IClientSession.h"

// Whether an X.509 certificate, in DER, belongs to the session's user: the map file, if there is
// one, lists it for the user, or its public key is among the user's keys. Logs what it finds. The
// caller checks the chain, and that the client has the private key.
bool CheckCertificateKey(std::span<const uint8_t> certificate, IClientSession& session,
                         const VUnicodeString& mapFile = {});
