#pragma once

#include "config/KovelConfig.h"

// Makes the keys of "Host Key Filenames" the server's own, one for each algorithm, and tells their
// fingerprints. A first file that is missing is no fault while it may still be generated.
void LoadHostKeyFiles(KovelConfig& config, bool mayGenerate);

// Loads the keys as a daemon would that starts, or reads its configuration again. 0, or the logged
// message of what would let no client in.
uint32_t TestHostKeyFiles(KovelConfig& config, bool isForReload);

// Makes the first of these files, and the public key beside it. 0, or the message that was logged.
// What a file holds already is never replaced.
uint32_t GenerateHostKeyFile(const KovelConfig& config);
