#pragma once

#include "config/KovelConfig.h"

// Replaces the server's host keys by those of "Host Key Filenames", one for each algorithm, and
// logs their fingerprints. Having no usable key is reported only if `mayLackKey` is false.
void LoadHostKeyFiles(KovelConfig& config, bool mayLackKey);

// Loads the keys that the daemon would load at its start or, with `isForReload`, at a reload.
// Returns 0, or a message identifier if no client could connect with them; the reason has been
// logged.
uint32_t LoadAndTestHostKeyFiles(KovelConfig& config, bool isForReload);

// Generates a key for the first of "Host Key Filenames", and writes the public key to a file beside
// it. An existing key is never replaced. Returns 0, or a message identifier if that fails; the
// reason has been logged.
uint32_t GenerateHostKeyFile(const KovelConfig& config);
