#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/text/VStringMap.h"

// Blocks of the configuration file as the texts of entries. Keywords come in any order and case. A
// refusal leaves `out` and puts its message into the report.

// «netmask 10.0.0.0/8, access deny, port 22» gives «N,deny,10.0.0.0/8,22». Without `hasPort` the
// table knows no ports. An address that can't be understood is refused here: left out later, a deny
// entry would let its clients in.
bool ParseFilterBlock(VUnicodeString& out, const VUnicodeString& block, bool hasPort,
                      IReportMessageParams& report);

// «ip 10.1.2.3, comment office» gives «I,10.1.2.3,office».
bool ParseWhiteListBlock(VUnicodeString& out, const VUnicodeString& block,
                         IReportMessageParams& report);

// The parts of a block by their lower-cased keywords; the last of equal ones counts. False when a
// keyword has no value.
bool ReadKeywords(const VUnicodeString& block, VStringMap& keywords);
