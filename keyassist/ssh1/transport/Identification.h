#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"

namespace SSH1 {

// The client's identification line for a server that sent `line`, which begins with "SSH-":
// protocol 1.5, or the server's when that is older. Empty, with the error, for a server that speaks
// no version from 1.3 to 1.99.
VString AnswerIdentification(const VString& line, VReportMessageParams& error);

}  // namespace SSH1
