#pragma once

#include "Library/VUtils/objects/IUnknown.h"

class Trigger;

// Is asked before each action of a trigger starts, and told when it has ended.
class ITriggerSink : public IUnknown {
 public:
  // False: too many actions are running; the trigger is resumed when one has ended.
  virtual bool AdmitAction(Trigger& trigger) = 0;
  virtual void OnTriggerStarted(Trigger& trigger) = 0;
  virtual void OnActionFinished(Trigger& trigger) = 0;
  virtual void OnTriggerFinished(Trigger& trigger) = 0;
};
