#pragma once

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

namespace SSH2 {

using CryptUtils::Hasher;

// A hasher that is false, with msg::AlgorithmNotSupported in `error`, when the name stands for
// none.
Hasher CreateHasher(const char* name, VReportMessageParams& error);

}  // namespace SSH2
