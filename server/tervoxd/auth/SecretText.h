#pragma once

#include "ssh/packet/SSHPacket.h"

// Reads a password or an answer, in the locale's encoding as PAM and the user database want it.
// False when there is none to read, and for one that has no exact form there: what stands in for a
// character would make different secrets equal.
bool ReadSecretText(SSH2::SSHPacket& packet, VString& secret);
// The same for bytes that are taken as they come.
bool ReadSecretBytes(SSH2::SSHPacket& packet, VString& secret);
