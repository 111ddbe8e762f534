#pragma once

#include "ssh/packet/SSHPacket.h"

// Reads a password or an answer and converts it to the locale's encoding, which PAM and the user
// database expect. False if the text can't be read, if it has a NUL, or if it has characters that
// this encoding lacks: with replacements, different secrets would become equal.
bool ReadSecretText(SSH2::SSHPacket& packet, VString& secret);
// Reads a secret as it is, without a conversion. False if it can't be read or has a NUL.
bool ReadSecretBytes(SSH2::SSHPacket& packet, VString& secret);
