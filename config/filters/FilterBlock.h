#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/filters/BlockWords.h"

// Blocks of the configuration file as the texts of entries. A refusal leaves `out` and puts its
// message into the report. What is left in `words` has no effect.

// «netmask 10.0.0.0/8, access deny, port 22» gives «N,deny,10.0.0.0/8,22». Without `hasPort` the
// table knows no ports. What can't be understood is refused here: left out later, a deny entry
// would let its clients in.
bool ParseFilterBlock(VUnicodeString& out, BlockWords& words, const VUnicodeString& block,
                      bool hasPort, IReportMessageParams& report);

// «ip 10.1.2.3, comment office» gives «I,10.1.2.3,office».
bool ParseWhiteListBlock(VUnicodeString& out, BlockWords& words, const VUnicodeString& block,
                         IReportMessageParams& report);
