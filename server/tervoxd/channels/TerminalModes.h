#pragma once

#include <termios.h>

#include "ssh/packet/SSHPacket.h"

// Sets what a client wants of its terminal (RFC 4254, section 8), as far as there is such a thing
// here.
void ApplyTerminalModes(SSH2::SSHPacket::Bytes modes, termios& attributes);
