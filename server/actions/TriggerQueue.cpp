#include "server/actions/TriggerQueue.h"

#include <algorithm>
#include <utility>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "config/ServerConfig.h"
#include "server/actions/Trigger.h"

TriggerQueue::TriggerQueue() = default;
TriggerQueue::~TriggerQueue() = default;

bool TriggerQueue::HasRoom() const {
  const auto config = GetServerConfig();
  if (!config->ConcurrentTriggerActionLimitEnabled) return true;
  // With a limit of 0 nothing would ever run.
  return running_ < std::max(1u, config->ConcurrentTriggerActionLimit.GetValue());
}

bool TriggerQueue::AdmitAction(Trigger& trigger) {
  if (!HasRoom()) {
    waiting_.push_back(VUnknownPointer<Trigger>::Retain(&trigger));
    return false;
  }
  ++running_;
  return true;
}

void TriggerQueue::OnActionEnded() {
  --running_;
  if (waiting_.empty()) return;
  GetDeferredProcedureDispatcher()->QueueCall(
      [self = VUnknownPointer<TriggerQueue>::Retain(this)] { self->ResumeWaiting(); });
}

void TriggerQueue::ResumeWaiting() {
  while (!waiting_.empty() && HasRoom()) {
    const VUnknownPointer<Trigger> trigger = std::move(waiting_.front());
    waiting_.pop_front();
    trigger->RunNextActions();
  }
}
