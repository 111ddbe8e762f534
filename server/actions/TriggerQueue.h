#pragma once

#include <deque>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"

class Trigger;

// Lets no more of a session's trigger actions run at a time than "Concurrent Trigger Action Limit"
// allows. Triggers that must wait go on in the order in which they came.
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
