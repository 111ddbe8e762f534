#pragma once

#include <string_view>
#include <vector>

#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

// The DER that names the hash, then the hash of the data. Empty for a name that isn't one of RSA's.
std::vector<uint8_t> EncodeDigestInfo(std::string_view signatureName, SSHPacket::Bytes data);

// The block that an RSA key signs: the hash of the data in the encoding of PKCS #1 v1.5, as
// long as the modulus. The name of the signature chooses the hash; empty for a name that isn't one
// of RSA's, and when the modulus is too short for it.
std::vector<uint8_t> EncodeRsaMessage(std::string_view signatureName, SSHPacket::Bytes data,
                                      size_t modulusLength);

}  // namespace SSH2
