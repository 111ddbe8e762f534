#pragma once

#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

// A server's text, made fit for a terminal: control characters but CR, LF and TAB become blanks. A
// byte that isn't UTF-8 stands for the character of its value.
VUnicodeString DecodeServerText(std::string_view bytes);
VUnicodeString ReadServerText(SSHPacket& packet);  // the next string

}  // namespace SSH2
