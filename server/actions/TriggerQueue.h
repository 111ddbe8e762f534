#pragma once

#include <deque>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"

class Trigger;

// Keeps the number of a session's trigger actions that run at a time within "Concurrent Trigger
// Action Limit". Triggers that must wait go on in the order in which they came.
class TriggerQueue final : public VUnknown<IUnknown> {
 public:
  TriggerQueue();
  ~TriggerQueue() override;

  // A trigger asks before each of its actions. False: too many are running; the queue resumes the
  // trigger when one has ended.
  bool AdmitAction(Trigger& trigger);
  void OnActionEnded();

 private:
  bool HasRoom() const;
  void ResumeWaiting();

  size_t running_ = 0;
  std::deque<VUnknownPointer<Trigger>> waiting_;
};
