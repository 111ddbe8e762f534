#include "server/actions/TriggerQueue.h"

#include <unistd.h>

#include <algorithm>
#include <deque>
#include <map>
#include <optional>
#include <utility>

#include "Library/VUtils/loop/Deadline.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "config/ConfigDefaults.h"
#include "config/ServerConfig.h"
#include "server/actions/Trigger.h"

// All of this process, whatever queue they came by.
static size_t activeTriggers = 0;
struct WaitingTriggers {
  std::deque<VUnknownPointer<Trigger>> triggers;
  size_t size = 0;  // in memory
};
static std::map<ActionPlaces::Owner, WaitingTriggers> waitingTriggers;
static bool hasPlaceForFirst = false;  // of them, which is about to go on

size_t GetActiveTriggerCount() {
  return activeTriggers;
}

void ForgetActiveTriggers() {
  activeTriggers = 0;
  waitingTriggers.clear();
}

void TriggerQueue::OnTriggerStarted(Trigger&) {
  ++activeTriggers;
}

void TriggerQueue::OnTriggerFinished(Trigger&) {
  --activeTriggers;
}

// None where the owner has no limit. Strangers always have one: they would fill the table of
// processes.
static std::optional<uint32_t> FindLimit(const ActionPlaces::Owner& owner) {
  const auto config = GetServerConfig();
  // With a limit of 0, as on a machine that doesn't tell its processors, nothing would ever run.
  if (config->ConcurrentTriggerActionLimitEnabled) {
    return std::max(1u, config->ConcurrentTriggerActionLimit.GetValue());
  }
  if (owner != ActionPlaces::kStrangers) return {};
  return std::max(1u, defaults::ConcurrentTriggerActions());
}

static bool TakePlace(const ActionPlaces::Owner& owner) {
  const auto limit = FindLimit(owner);
  return !limit || ActionPlaces::Take(owner, *limit);
}

// No signal comes from a process that was killed.
static void LookAgainLater() {
  constexpr uint32_t kSeconds = 5;
  static Deadline nextLook;
  nextLook.Set(kSeconds, ResumeWaitingTriggers);
}

static void KeepWaiting(Trigger& trigger) {
  WaitingTriggers& waiting = waitingTriggers[trigger.GetOwner()];
  trigger.Wait();
  waiting.size += trigger.GetWaitingSize();
  ActionPlaces::SetWaitingSize(trigger.GetOwner(), waiting.size);
}

bool TriggerQueue::AdmitAction(Trigger& trigger) {
  if (std::exchange(hasPlaceForFirst, false)) return true;
  const ActionPlaces::Owner& owner = trigger.GetOwner();
  const auto found = waitingTriggers.find(owner);
  const bool isFirst = found == waitingTriggers.end() || found->second.triggers.empty();
  if (isFirst && TakePlace(owner)) return true;
  if (waitingTriggers.empty()) LookAgainLater();
  auto& triggers = waitingTriggers[owner].triggers;
  KeepWaiting(**triggers.insert(triggers.end(), VUnknownPointer<Trigger>::Retain(&trigger)));
  return false;
}

void TriggerQueue::PostponeAction(Trigger& trigger) {
  const ActionPlaces::Owner& owner = trigger.GetOwner();
  if (FindLimit(owner)) {
    ActionPlaces::GiveBack(owner);  // the next one would fail as well, and isn't told
    ActionPlaces::Take(owner, 0);   // waits
  }
  LookAgainLater();
  waitingTriggers[owner].triggers.push_front(VUnknownPointer<Trigger>::Retain(&trigger));
  KeepWaiting(trigger);
}

void TriggerQueue::OnActionFinished(Trigger& trigger) {
  const pid_t next = ActionPlaces::GiveBack(trigger.GetOwner());
  if (next == getpid()) {
    GetDeferredProcedureDispatcher()->QueueCall(ResumeWaitingTriggers);
  } else if (next != 0) {
    kill(next, kActionEndedSignal);
  }
}

void ResumeWaitingTriggers() {
  for (auto& [owner, waiting] : waitingTriggers) {
    auto& triggers = waiting.triggers;
    while (!triggers.empty() && TakePlace(owner)) {
      const VUnknownPointer<Trigger> trigger = std::move(triggers.front());
      triggers.pop_front();
      waiting.size -= trigger->GetWaitingSize();
      hasPlaceForFirst = true;
      trigger->RunNextActions();
      if (!triggers.empty() && triggers.front().Get() == trigger.Get()) break;  // postponed
    }
    ActionPlaces::SetWaitingSize(owner, waiting.size);
  }
  std::erase_if(waitingTriggers, [](const auto& entry) { return entry.second.triggers.empty(); });
  if (!waitingTriggers.empty()) LookAgainLater();
}

bool DoTooManyTriggersWait(const VUnicodeString& user) {
  if (waitingTriggers.empty()) return false;
  const ActionPlaces::Owner owner = ActionPlaces::Identify(user);
  return waitingTriggers.contains(owner) && ActionPlaces::IsFull(owner);
}
