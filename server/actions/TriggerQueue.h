#pragma once

#include <deque>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"
#include "server/actions/ITriggerSink.h"

// Keeps the number of a session's trigger actions that run at a time within "Concurrent Trigger
// Action Limit". Triggers that must wait go on in the order in which they came.
class TriggerQueue final : public VUnknown<ITriggerSink> {
 public:
  TriggerQueue();
  ~TriggerQueue() override;

  bool AdmitAction(Trigger& trigger) override;
  void OnTriggerStarted(Trigger& trigger) override;
  void OnActionFinished(Trigger& trigger) override;
  void OnTriggerFinished(Trigger& trigger) override;

 private:
  bool HasRoom() const;
  void ResumeWaiting();

  size_t running_ = 0;
  std::deque<VUnknownPointer<Trigger>> waiting_;
};

// Triggers of this process that haven't ended: the process stays as long as there are any.
size_t GetActiveTriggerCount();
void ForgetActiveTriggers();  // for a new session process: their commands are the master's children
