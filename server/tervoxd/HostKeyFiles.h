#pragma once

#include "config/KovelConfig.h"

// Makes the keys of "Host Key Filenames" the server's own, one for each algorithm, and logs their
// fingerprints. If there is none, that is only a fault if none may be generated.
void LoadHostKeyFiles(KovelConfig& config, bool mayGenerate);

// Loads the keys as the daemon does at its start, or when it reloads its configuration. 0, or the
// logged message of a fault that would let no client in.
uint32_t TestHostKeyFiles(KovelConfig& config, bool isForReload);

// Makes the first of these files, and the public key beside it. 0, or the message that was logged.
// What a file holds already is never replaced.
uint32_t GenerateHostKeyFile(const KovelConfig& config);
