#pragma once

#include "ssh/packet/SSHPacket.h"

// Reads a password or an answer and converts it to the locale's encoding, which PAM and the user
// database expect. False if the text can't be read, or has characters that this encoding lacks:
// with replacements, different secrets would become equal.
bool ReadSecretText(SSH2::SSHPacket& packet, VString& secret);
// Reads a password or an answer as it is, without a conversion.
bool ReadSecretBytes(SSH2::SSHPacket& packet, VString& secret);
