// A small daemon, which the tests beside it start.

#include <dlfcn.h>
#include <pwd.h>

#include "server/daemon/DaemonMain.h"
#include "tests/server/daemon/GreetingServer.h"

// Replaces the C library's function: the service that knows the accounts may not answer.
extern "C" passwd* getpwnam(const char* name) {
  static const auto real = reinterpret_cast<passwd* (*)(const char*)>(dlsym(RTLD_NEXT, "getpwnam"));
  while (access(getenv("UNANSWERED"), F_OK) == 0) sleep(1);
  return real(name);
}

// Logs the process number a second after the start. Only the master's may appear, as the timers of
// sessions are their own.
class Clock final : public VUnknown<ITimer> {
  void OnTimer(IUnknown*, void*) override {
    VLogEvent event(topic::kInformation);
    event.SetMessageText(L"clock of " + std::to_wstring(getpid()));
    PostLogEvent(event);
  }
};

class ClockServer final : public GreetingServer {
  uint32_t RegisterServices() override {
    timer_ = GetTimerQueue()->CreateTimerSeconds(1, MakeObject<Clock>().Get(), nullptr);
    if (const char* const address = getenv("ADDRESS")) entries = {{address}};
    return 0;
  }
  void OnStop() override { GetTimerQueue()->CancelTimer(&timer_); }

  VTimerQueue::TimerEntry* timer_ = nullptr;
};

int main(int argc, char** argv) {
  return DaemonMain(argc, argv,
                    {L"greeter", L"TervoxGreeter", [] { return MakeObject<ClockServer>(); }});
}
