#pragma once

#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

// Appends an element of DER.
void PutDer(SSHPacket& out, uint8_t tag, SSHPacket::Bytes content);
void PutDerInteger(SSHPacket& out, const CryptoPP::Integer& value);  // not below 0

}  // namespace SSH2
