#include "keyassist/KeyassistUnix.h"

#include <algorithm>
#include <csignal>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "Library/VUtils/net/VHostnameResolver.h"
#include "Library/VUtils/net/VSelectSocket.h"
#include "Library/VUtils/system/Prompt.h"
#include "keyassist/KeyassistMessages.h"

// SIGTERM, too, ends the process at once: a flag would go unseen while a prompt waits.
static void InstallSignalHandlers() {
  const struct {
    int number;
    const char* name;
    void (*handler)(int);
  } signals[] = {
      {SIGTERM, "SIGTERM", OnInterruptSignal},
      {SIGINT, "SIGINT", OnInterruptSignal},
      {SIGQUIT, "SIGQUIT", OnInterruptSignal},
      {SIGPIPE, "SIGPIPE", SIG_IGN},
  };
  for (const auto& [number, name, handler] : signals) {
    if (signal(number, handler) != SIG_ERR) continue;
    Report(topic::kError, msg::ToolSignalNotRegistered, name,
           VReportMessageParams(errno).GetText());
  }
}

KeyassistUnix::KeyassistUnix(const CommandLine& commandLine, const SSHGlobalConfig& config)
    : commandLine_(commandLine),
      config_(config),
      selector_(MakeObject<VSelector>()),
      resolver_(MakeObject<VHostnameResolver>()) {
  SetProcessLoop(selector_.Get(), nullptr);
  SetServerHostnameResolver(resolver_.Get());
  InstallSignalHandlers();
}

KeyassistUnix::~KeyassistUnix() {
  SetServerHostnameResolver(nullptr);
  SetProcessLoop(nullptr, nullptr);
}

SocketPointer KeyassistUnix::CreateSelectSocket() const {
  return MakeObject<VSelectSocket>(selector_.Get());
}

uint32_t KeyassistUnix::Run(const Tick& tick) {
  using namespace std::chrono;
  constexpr milliseconds kLongestWait = 1s;
  while (!isStopped_) {
    const auto start = steady_clock::now();
    int error = 0;
    if (selector_->RunOnce(&error, kLongestWait.count()) == LoopResult::PollFailed) {
      Report(topic::kError, msg::ToolSelectFailed, VReportMessageParams(error).GetText());
      Stop(msg::ToolSelectFailed);
    }
    // A longer turn was spent at a prompt.
    if (!isStopped_) tick(std::min<nanoseconds>(steady_clock::now() - start, kLongestWait));
  }
  return firstFailure_;
}

void KeyassistUnix::Stop(uint32_t failure) {
  isStopped_ = true;
  if (firstFailure_ == 0) firstFailure_ = failure;
  selector_->Wake();
}
