#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/Console.h"

// Writes the message to standard error. Returns false, for the caller that fails with it.
template <class... Inserts>
bool Complain(uint32_t id, const Inserts&... inserts) {
  VReportMessageParams message(id);
  (message.AddInsert(inserts), ...);
  VWriteStderr(message.GetText());
  return false;
}
