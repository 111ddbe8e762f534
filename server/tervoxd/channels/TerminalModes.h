#pragma once

#include <termios.h>

#include "ssh/packet/SSHPacket.h"

// Applies a client's encoded terminal modes (RFC 4254, section 8); those Linux lacks are skipped.
void ApplyTerminalModes(SSH2::SSHPacket::Bytes modes, termios& attributes);
