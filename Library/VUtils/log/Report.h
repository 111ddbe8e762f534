#pragma once

#include "Library/VUtils/log/VReportMessageRouter.h"

// The functions through which all components log.

VReportMessageRouter& GetReportRouter();

// The caller's message isn't changed.
void ReportMessage(int32_t topic, const IReportMessageParams& message);
void PostLogEvent(const VLogEvent& event);

// A message with text inserts: Report(topic::kError, msg::ConfigFileNotOpened, path, error).
template <class... Inserts>
void Report(int32_t topic, uint32_t id, const Inserts&... inserts) {
  VReportMessageParams message(id);
  (message.AddInsert(inserts), ...);
  ReportMessage(topic, message);
}
