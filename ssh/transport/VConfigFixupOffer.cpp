/*
 * Stores an offer whole; once the report is in, IsSet says true.
 */
#include "ssh/transport/VConfigFixupOffer.h"

void VConfigFixupOffer::Set(Code code, const VReportMessageParams& report, std::string text) {
  code_ = code;
  report_ = report;
  text_ = std::move(text);
}
