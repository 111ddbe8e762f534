#pragma once

#include "ssh/packet/SSHPacket.h"
#include "ssh/pkcs11/TokenSession.h"

namespace SSH2 {

// Has the token sign with its private key of that identifier, and appends two strings to `out`: the
// signature's name and its bytes. `algorithm` is the key's SSH name, plain or X.509, which also
// fixes the hash.
bool SignOnToken(const TokenSession& session, const TokenBytes& id, std::string_view algorithm,
                 SSHPacket::Bytes data, SSHPacket& out, VReportMessageParams& error);

TokenBytes ComputeTokenDigest(const char* hash, SSHPacket::Bytes data);

}  // namespace SSH2
