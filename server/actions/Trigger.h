#pragma once

#include <vector>

#include "config/triggers/TriggerGroupMap.h"
#include "server/actions/TriggerQueue.h"
#include "server/actions/TriggerSubstitutions.h"
#include "server/interfaces/ITervox.h"

// One run of a configured trigger. It starts the actions in their order, each when the queue has
// room for it, and lives until the last one has ended. Commands run as the daemon; actions of any
// other kind fail.
class Trigger final : public VUnknown<IChildNotify> {
 public:
  // `record` is the template for the trigger's log lines: it has the session, the addresses, the
  // user and, for an event of a file, the file. Lines have its topic, or the one for debugging.
  static void Fire(TriggerEvent event, const TriggerInfo& info, TriggerQueue& queue,
                   const VLogEvent& record, const TriggerSubstitutions& substitutions);

  // Called by the queue when a slot is free. The caller holds a reference.
  void RunNextActions();

  void OnChildExit(pid_t pid, int status) override;

 private:
  struct Action {
    TriggerCommandLine command;  // no arguments: the action is not a command
    bool wait;                   // the next action starts when this one has ended
    pid_t pid = 0;               // while it runs
  };

  Trigger(TriggerEvent event, const TriggerInfo& info, TriggerQueue& queue, const VLogEvent& record,
          const TriggerSubstitutions& substitutions);

  bool Start(Action& action);  // false if the action has failed, and so has ended already
  void OnActionEnded();
  void Log(int32_t topic, uint32_t id, const wchar_t* text, const wchar_t* error = nullptr) const;

  const TriggerEvent event_;
  const VUnknownPointer<TriggerQueue> queue_;
  VLogEvent record_;
  std::vector<Action> actions_;
  size_t next_ = 0, ended_ = 0;
};

// How many triggers of this process still have actions to end. The process exits only at 0.
size_t GetActiveTriggerCount();
// Called in a new session process, as fork has copied the master's count.
void ForgetActiveTriggers();
