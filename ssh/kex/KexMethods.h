#pragma once

namespace SSH2 {

// Registers every key exchange but those of GSSAPI.
void RegisterKexMethods();

// Registers those for the mechanisms of the system's GSSAPI provider, if it has one, and adds them
// to the table of algorithms.
void RegisterGssapiKexMethods();

}  // namespace SSH2
