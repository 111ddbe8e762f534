#pragma once

#include "Library/VUtils/objects/IUnknown.h"

class Trigger;

// The queue of a session's triggers. A trigger asks it before each of its actions starts, and tells
// it when one has ended.
class ITriggerSink : public IUnknown {
 public:
  // False: too many actions are running; the queue resumes the trigger when one has ended.
  virtual bool AdmitAction(Trigger& trigger) = 0;
  virtual void OnTriggerStarted(Trigger& trigger) = 0;
  virtual void OnActionFinished(Trigger& trigger) = 0;
  virtual void OnTriggerFinished(Trigger& trigger) = 0;
};
