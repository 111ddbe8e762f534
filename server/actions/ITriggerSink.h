#pragma once

#include "Library/VUtils/objects/IUnknown.h"

class Trigger;

// Where running triggers report, and ask before each of their actions.
class ITriggerSink : public IUnknown {
 public:
  // False: the trigger waits, and is told to go on when there is room.
  virtual bool AdmitAction(Trigger& trigger) = 0;
  virtual void OnTriggerStarted(Trigger& trigger) = 0;
  virtual void OnActionFinished(Trigger& trigger) = 0;
  virtual void OnTriggerFinished(Trigger& trigger) = 0;
};
