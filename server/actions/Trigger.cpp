#include "server/actions/Trigger.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/messages/LastError.h"
#include "server/actions/ActionMessages.h"
#include "server/actions/StartTriggerCommand.h"
#include "server/interfaces/RunAs.h"

static constexpr int kSuccessDebugLevel = 5;

static size_t activeTriggers = 0;

size_t GetActiveTriggerCount() {
  return activeTriggers;
}

void ForgetActiveTriggers() {
  activeTriggers = 0;
}

void Trigger::Fire(TriggerEvent event, const TriggerInfo& info, TriggerQueue& queue,
                   const VLogEvent& record, const TriggerSubstitutions& substitutions) {
  if (info.actions.empty()) return;
  const VUnknownPointer<Trigger> trigger(new Trigger(event, info, queue, record, substitutions));
  ++activeTriggers;
  trigger->RunNextActions();
}

Trigger::Trigger(TriggerEvent event, const TriggerInfo& info, TriggerQueue& queue,
                 const VLogEvent& record, const TriggerSubstitutions& substitutions)
    : event_(event), queue_(VUnknownPointer<TriggerQueue>::Retain(&queue)), record_(record) {
  for (const TriggerActionInfo& action : info.actions) {
    const auto* command = std::get_if<ActionInfoCommand>(&action.action);
    actions_.push_back({command ? substitutions.SubstituteCommandLine(command->command)
                                : TriggerCommandLine{action.GetDisplayText(), {}},
                        action.wait});
  }
  // The transfer's own log record has the number of bytes. A sum over the log must not count them
  // twice.
  record_.SetBytesReceived(0);
  record_.SetBytesSent(0);
}

void Trigger::RunNextActions() {
  while (next_ < actions_.size()) {
    Action& action = actions_[next_];
    if (!queue_->AdmitAction(*this)) {
      return Log(topic::kDebug, msg::TriggerCommandQueued, action.command.text.c_str());
    }
    ++next_;
    if (Start(action) && action.wait) return;
  }
}

bool Trigger::Start(Action& action) {
  const wchar_t* const command = action.command.text.c_str();
  Log(topic::kDebug, msg::TriggerCommandExecuted, command);
  if (action.command.lacksFiles) Log(record_.GetTopic(), msg::TriggerFilesLeftOut, command);
  pid_t pid;
  RunAsSelf([&] { pid = StartTriggerCommand(action.command.arguments); });
  if (pid == -1) {
    const VReportMessageParams error(VGetLastError());
    Log(record_.GetTopic(), msg::TriggerCommandFailed, command, error.GetSingleLineTextTrimmed());
    OnActionEnded();
    return false;
  }
  action.pid = pid;
  GetServer()->RegisterChild(pid, this);
  return true;
}

void Trigger::OnChildExit(pid_t pid, int status) {
  Action& action = *std::ranges::find(actions_, pid, &Action::pid);
  action.pid = 0;  // the system may give the number to another process

  VReportMessageParams message(status == 0 ? msg::TriggerProcessSucceeded
                                           : msg::TriggerProcessFailed);
  message.AddInsert(action.command.text);
  message.AddFormattedInsert(L"%1!05d!", pid);
  Log(record_.GetTopic(), msg::TriggerCommandCompleted, action.command.text.c_str());
  Log(record_.GetTopic(), msg::TriggerInformation, message.GetSingleLineTextTrimmed());
  if (status != 0) {
    ReportMessage(topic::kWarning, message);
  } else if (GetServerConfig()->LogTopicDebugLevel >= kSuccessDebugLevel) {
    ReportMessage(topic::kDebug, message);
  }

  OnActionEnded();
  if (action.wait) RunNextActions();
}

void Trigger::OnActionEnded() {
  queue_->OnActionEnded();
  if (++ended_ == actions_.size()) --activeTriggers;
}

void Trigger::Log(int32_t topic, uint32_t id, const wchar_t* text, const wchar_t* error) const {
  VReportMessageParams message(id);
  message.AddFormattedInsert(L"%1!05d!", record_.GetSessionId());
  message.AddInsert(TriggerEventName(event_));
  message.AddInsert(text);
  if (error) message.AddInsert(error);

  VLogEvent event = record_;
  event.SetTime(VGetSystemTimeAsFileTime());
  event.SetTopic(topic);
  event.SetReportMessage(message);
  PostLogEvent(event);
}
