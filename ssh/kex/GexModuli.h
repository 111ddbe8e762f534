#pragma once

#include <cryptopp/integer.h>

#include "Library/VUtils/reports/VReportMessageParams.h"

namespace SSH2 {

// A group that this server offers in group exchanges.
struct GexModulus {
  uint32_t bits;
  CryptoPP::Integer prime, generator;
};

// Reads the process's table from a file in the format of moduli(5). A null path leaves it empty.
// False, with the system's error, when the file can't be opened; a line that can't be used is
// passed over and named in `report` (msg::PrimesLineUnusable).
bool LoadGexModuliTable(const wchar_t* path, VReportMessageParams& report);
bool HasGexModuli();

// One of the smallest size that reaches `preferred` bits, else of the largest there is; at random
// among equals. Null when none lies within the bounds. Valid until the table is loaded anew.
const GexModulus* ChooseGexModulus(uint32_t minimum, uint32_t preferred, uint32_t maximum,
                                   CryptoPP::RandomNumberGenerator& rng);

}  // namespace SSH2
