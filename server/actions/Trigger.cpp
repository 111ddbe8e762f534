#include "server/actions/Trigger.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <utility>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "server/actions/ActionMessages.h"
#include "server/actions/StartTriggerCommand.h"
#include "server/interfaces/RunAs.h"

static constexpr int kSuccessDebugLevel = 5;

static ActionPlaces::Owner FindOwner(TriggerEvent event, const VLogEvent& record) {
  const bool isStranger = event == TriggerEvent::AuthenticationFailedOnce ||
                          event == TriggerEvent::AuthenticationFailedMax;
  return isStranger ? ActionPlaces::kStrangers : ActionPlaces::Identify(record.GetUserName());
}

void Trigger::Fire(TriggerEvent event, const TriggerInfo& info, ITriggerSink& queue,
                   const VLogEvent& record, const TriggerSubstitutions& substitutions,
                   const VUnicodeString& rootAlias) {
  if (info.actions.empty()) return;
  const VUnknownPointer<Trigger> trigger(new Trigger(event, info, queue, record, substitutions));
  trigger->rootAlias_ = rootAlias;
  // Users come no further then. Strangers would fill the table of processes.
  if (trigger->owner_ == ActionPlaces::kStrangers &&
      ActionPlaces::IsCrowded(ActionPlaces::kStrangers)) {
    const wchar_t* const command = trigger->work_->actions.front().command.text.c_str();
    const VReportMessageParams error(EAGAIN);
    return trigger->Log(record.GetTopic(), msg::TriggerCommandFailed, command,
                        error.GetSingleLineTextTrimmed());
  }
  queue.OnTriggerStarted(*trigger);
  trigger->RunNextActions();
}

Trigger::Trigger(TriggerEvent event, const TriggerInfo& info, ITriggerSink& queue,
                 const VLogEvent& record, const TriggerSubstitutions& substitutions)
    : event_(event),
      queue_(VUnknownPointer<ITriggerSink>::Retain(&queue)),
      owner_(FindOwner(event, record)),
      work_(std::make_unique<Work>(Work{record, {}})) {
  for (const TriggerActionInfo& action : info.actions) {
    const auto* command = std::get_if<ActionInfoCommand>(&action.action);
    work_->actions.push_back({command ? substitutions.SubstituteCommandLine(command->command)
                                      : TriggerCommandLine{action.GetDisplayText(), {}},
                              action.wait});
  }
  // They stand in the file's own record, and whoever adds them up must not find them twice.
  work_->record.SetBytesReceived(0);
  work_->record.SetBytesSent(0);
}

void Trigger::RunNextActions() {
  if (!work_) TakeUp();
  while (next_ < work_->actions.size()) {
    if (!queue_->AdmitAction(*this)) return;
    Action& action = work_->actions[next_++];
    const Outcome outcome = Start(action);
    if (outcome == Outcome::Postponed) {
      --next_;
      return queue_->PostponeAction(*this);
    }
    if (outcome == Outcome::Running && action.wait) return;
  }
}

// ---- Waiting. ----

void Trigger::Wait() {
  Log(topic::kDebug, msg::TriggerCommandQueued, work_->actions[next_].command.text.c_str());
  const bool isRunning = ended_ < next_;
  if (!isRunning) PutAway();
}

static VUnicodeString WriteAddress(const IInternetAddress* address) {
  return address ? address->ToString(/*withPort=*/true) : VUnicodeString();
}

static AddressPointer ReadAddress(const VUnicodeString& text) {
  return text.IsEmpty() ? AddressPointer() : ParseInternetAddress(text.c_str());
}

void Trigger::PutAway() {
  const VLogEvent& record = work_->record;
  const VUnicodeString& path = record.GetUriStem();
  waiting_.AddText(path);
  waiting_.AddText(record.GetUserName());
  waiting_.AddText(WriteAddress(record.GetClientAddress()));
  waiting_.AddText(WriteAddress(record.GetServerAddress()));
  waiting_.Add(record.GetSessionId());
  waiting_.Add(static_cast<uint32_t>(record.GetTopic()));
  waiting_.Add(work_->actions.size());
  for (const Action& action : work_->actions) {
    waiting_.Add(action.wait);
    waiting_.AddText(action.command.text, path);
    waiting_.Add(action.command.arguments.GetCount());
    for (const VUnicodeString& argument : action.command.arguments) {
      waiting_.AddText(argument, path);
    }
  }
  waiting_.Shrink();
  work_.reset();
}

void Trigger::TakeUp() {
  work_ = std::make_unique<Work>();
  VLogEvent& record = work_->record;
  CompactRecord::Reader reader(waiting_);
  const VUnicodeString path = reader.TakeText();
  record.SetUriStem(path.c_str());
  record.SetUserName(reader.TakeText().c_str());
  record.SetClientAddress(ReadAddress(reader.TakeText()).Get());
  record.SetServerAddress(ReadAddress(reader.TakeText()).Get());
  record.SetSessionId(static_cast<uint32_t>(reader.Take()));
  record.SetTopic(static_cast<int32_t>(reader.Take()));
  work_->actions.resize(reader.Take());
  for (Action& action : work_->actions) {
    action.wait = reader.Take();
    action.command.text = reader.TakeText(path);
    for (uint64_t count = reader.Take(); count > 0; --count) {
      action.command.arguments.Add(reader.TakeText(path));
    }
  }
  waiting_ = {};
}

// ---- Running. ----

using Moment = std::chrono::steady_clock::time_point;
static Moment shortSince, lastFailure;

// The system has no room for another process, or its files, at the moment, or the script is just
// being written anew. But sessions that stay for their commands may be what fills it, and have to
// give way. Only the descriptors are the session's own, and free once its client has left.
static bool IsPassing(int error) {
  constexpr std::chrono::seconds kLongestWait(10), kBetweenTries(15);
  constexpr int kPassing[] = {EAGAIN, ENOMEM, ENFILE, ETXTBSY};
  if (error == EMFILE) return true;
  if (std::ranges::find(kPassing, error) == std::end(kPassing)) return false;
  const Moment now = Moment::clock::now();
  if (now - std::exchange(lastFailure, now) > kBetweenTries) shortSince = now;
  return now - shortSince < kLongestWait;
}

Trigger::Outcome Trigger::Start(Action& action) {
  const wchar_t* const command = action.command.text.c_str();
  Log(topic::kDebug, msg::TriggerCommandExecuted, command);
  pid_t pid;
  RunAsSelf([&] { pid = StartTriggerCommand(action.command.arguments); });
  if (pid == -1) {
    const VReportMessageParams error(VGetLastError());
    if (owner_ != ActionPlaces::kStrangers && IsPassing(VGetLastError())) {
      Log(topic::kWarning, msg::TriggerInformation, error.GetSingleLineTextTrimmed());
      return Outcome::Postponed;
    }
    Log(work_->record.GetTopic(), msg::TriggerCommandFailed, command,
        error.GetSingleLineTextTrimmed());
    OnActionEnded();
    return Outcome::Ended;
  }
  lastFailure = {};
  action.pid = pid;
  GetServer()->RegisterChild(pid, this);
  return Outcome::Running;
}

void Trigger::OnChildExit(pid_t pid, int status) {
  Action& action = *std::ranges::find(work_->actions, pid, &Action::pid);
  action.pid = 0;  // which another one may get

  VReportMessageParams message(status == 0 ? msg::TriggerProcessSucceeded
                                           : msg::TriggerProcessFailed);
  message.AddInsert(action.command.text);
  message.AddFormattedInsert(L"%1!05d!", pid);
  Log(work_->record.GetTopic(), msg::TriggerCommandCompleted, action.command.text.c_str());
  Log(work_->record.GetTopic(), msg::TriggerInformation, message.GetSingleLineTextTrimmed());
  if (status != 0) {
    ReportMessage(topic::kWarning, message);
  } else if (GetServerConfig()->LogTopicDebugLevel >= kSuccessDebugLevel) {
    ReportMessage(topic::kDebug, message);
  }

  OnActionEnded();
  if (action.wait) RunNextActions();
}

void Trigger::OnActionEnded() {
  queue_->OnActionFinished(*this);
  if (++ended_ == work_->actions.size()) queue_->OnTriggerFinished(*this);
}

void Trigger::Log(int32_t topic, uint32_t id, const wchar_t* text, const wchar_t* error) const {
  VReportMessageParams message(id);
  message.AddFormattedInsert(L"%1!05d!", work_->record.GetSessionId());
  message.AddInsert(TriggerEventName(event_));
  message.AddInsert(text);
  if (error) message.AddInsert(error);

  VLogEvent event = work_->record;
  event.SetTime(VGetSystemTimeAsFileTime());
  event.SetTopic(topic);
  event.SetReportMessage(message);
  PostLogEvent(event);
}
