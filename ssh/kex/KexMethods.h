#pragma once

namespace SSH2 {

// Registers every key exchange but those of GSSAPI.
void RegisterKexMethods();

// Registers the key exchanges of GSSAPI for each mechanism of the system's provider, if it has one,
// and adds them to the table of algorithms.
void RegisterGssapiKexMethods();

}  // namespace SSH2
