#pragma once

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

namespace SSH2 {

using CryptUtils::Hasher;

// For an unknown name, the hasher converts to false, and `error` is msg::AlgorithmNotSupported.
Hasher CreateHasher(const char* name, VReportMessageParams& error);

}  // namespace SSH2
