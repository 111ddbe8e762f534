#pragma once

#include <exception>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ssh/algorithms/AlgorithmMessages.h"

namespace SSH2 {

// A failure together with the place that found it, which is shown to users of key files.
inline VReportMessageParams KeyError(uint32_t id, const char* file = __builtin_FILE(),
                                     int line = __builtin_LINE()) {
  return VReportMessageParams(id, file, line);
}

inline VReportMessageParams CryptoError(const std::exception& exception,
                                        const char* file = __builtin_FILE(),
                                        int line = __builtin_LINE()) {
  return KeyError(msg::UnexpectedCryptoException, file, line).With(exception.what());
}

}  // namespace SSH2
