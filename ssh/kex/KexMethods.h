#pragma once

namespace SSH2 {

// Registers every key exchange but those of GSSAPI.
void RegisterKexMethods();

}  // namespace SSH2
