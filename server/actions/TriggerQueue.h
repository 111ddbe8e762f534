#pragma once

#include <csignal>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/text/VBasicString.h"
#include "server/actions/ITriggerSink.h"

// Keeps the number of a user's trigger actions that run at a time within "Concurrent Trigger Action
// Limit", whatever sessions they are of. Triggers of a session that must wait go on in the order in
// which they came.
class TriggerQueue final : public VUnknown<ITriggerSink> {
 public:
  bool AdmitAction(Trigger& trigger) override;
  void PostponeAction(Trigger& trigger) override;
  void OnTriggerStarted(Trigger& trigger) override;
  void OnActionFinished(Trigger& trigger) override;
  void OnTriggerFinished(Trigger& trigger) override;
};

// Triggers of this process that haven't ended: the process stays as long as there are any.
size_t GetActiveTriggerCount();
void ForgetActiveTriggers();  // after a fork: their commands are the parent's children
// Whether so much waits for the user, in all his sessions, that he may cause no further ones until
// some have run. While none of this process wait, that is false, and costs nothing.
bool DoTooManyTriggersWait(const VUnicodeString& user);

// Another process has sent this signal: an action of its own has ended, for which one here waits.
inline constexpr int kActionEndedSignal = SIGURG;  // harmless where nobody expects it
void ResumeWaitingTriggers();
