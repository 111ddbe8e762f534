#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"

// Trims an entry of a list of extensions and checks it: not empty, no «*», and no dot but a leading
// one. The report may be null.
bool ValidateExtension(VUnicodeString& entry, IReportMessageParams* report);
