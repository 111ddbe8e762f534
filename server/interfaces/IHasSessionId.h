#pragma once

#include "Library/VUtils/log/VLogEvent.h"

// A session or its user. Most log messages about them begin with the session's number.
class IHasSessionId : public IUnknown {
 public:
  virtual uint32_t GetSessionId() const = 0;

  void InsertSessionId(IReportMessageParams& message) const;  // as the next insert, «00007»
  void InsertSessionId(VLogEvent& event) const { event.SetSessionId(GetSessionId()); }
};
