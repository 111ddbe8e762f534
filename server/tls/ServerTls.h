#pragma once

#include "OpenSSL/ISocketCredentials.h"
#include "server/interfaces/IClientSession.h"

// What the FTPS and HTTPS daemons share about TLS. A room of its own, so that the SSH daemon
// doesn't load libssl.

void CarryTlsMessages();  // this room's and the TLS library's

// Loads the address's certificate, null when it names none, and logs the outcome. False: don't
// listen there; `ignoredMessage` has been logged with the address and the path.
bool LoadListenCertificate(const ListenAddress& address, uint32_t ignoredMessage,
                           CertificatePointer& certificate);

// The protocol bits of "Enabled TLS Versions"; TLS 1.2 and 1.3 when that is malformed.
uint32_t GetEnabledTlsVersions();

// Debug lines on what the server offered and what the handshake has chosen.
void LogTlsNegotiation(const IClientSession& session, ISocketCredentials& credentials,
                       uint32_t enabledVersions);
