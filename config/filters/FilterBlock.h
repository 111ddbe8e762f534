#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/filters/BlockWords.h"

// These turn blocks of the configuration file into the texts of entries. An invalid block leaves
// `out` as it was and puts a message into the report. Words that remain in `words` have no effect.

// «netmask 10.0.0.0/8, access deny, port 22» gives «N,deny,10.0.0.0/8,22». Without `hasPort` the
// table knows no ports. An invalid entry must be refused here: if it were left out later and was to
// deny access, its clients would get in.
bool ParseFilterBlock(VUnicodeString& out, BlockWords& words, const VUnicodeString& block,
                      bool hasPort, IReportMessageParams& report);

// «ip 10.1.2.3, comment office» gives «I,10.1.2.3,office».
bool ParseWhiteListBlock(VUnicodeString& out, BlockWords& words, const VUnicodeString& block,
                         IReportMessageParams& report);
