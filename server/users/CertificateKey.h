#pragma once

#include <span>

#include "server/interfaces/IClientSession.h"

// Whether an X.509 certificate, in DER, belongs to the session's user. That is so if the map file
// lists the certificate for the user, or if its public key is among the user's keys. Logs what it
// finds. The caller checks the chain, and that the client has the private key. No program gives a
// map file yet.
bool CheckCertificateKey(std::span<const uint8_t> certificate, IClientSession& session,
                         const VUnicodeString& mapFile = {});
