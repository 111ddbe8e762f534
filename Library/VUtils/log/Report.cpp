/*
 * Sends reports and events through one router for the whole process, built when GetReportRouter is
 * first called.
 */
#include "Library/VUtils/log/Report.h"

VReportMessageRouter& GetReportRouter() {
  static VReportMessageRouter router;
  return router;
}

void ReportMessage(int32_t topic, const IReportMessageParams& message) {
  VReportMessageParams copy = message.GetImplementation();
  copy.SetTopic(topic);
  GetReportRouter().ReportMessage(copy);
}

void PostLogEvent(const VLogEvent& event) {
  GetReportRouter().LogEvent(event);
}
