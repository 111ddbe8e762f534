#pragma once

#include "OpenSSL/ISocketCredentials.h"
#include "server/interfaces/IClientSession.h"

// What the FTPS and HTTPS daemons share about TLS. A room of its own, so that the SSH daemon
// doesn't load libssl.

void CarryTlsMessages();  // registers the texts of this room and of the TLS library

// Loads the certificate of a listen address, and logs the outcome. If the address names none,
// `certificate` is null. If loading fails, logs `failureMessage` and returns false: the daemon must
// then ignore the address.
bool LoadListenCertificate(const ListenAddress& address, uint32_t failureMessage,
                           CertificatePointer& certificate);

// The protocol bits of "Enabled TLS Versions", or TLS 1.2 and 1.3 if that option is malformed.
uint32_t GetEnabledTlsVersions();

// Logs for debugging what the server offers and what the handshake has chosen.
void LogTlsNegotiation(const IClientSession& session, ISocketCredentials& credentials,
                       uint32_t enabledVersions);
