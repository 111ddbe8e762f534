// A small daemon, which the tests beside it start.

#include "Library/VUtils/log/LogMessages.h"
#include "config/ConfigMessages.h"
#include "config/accounts/AccountMessages.h"
#include "config/filters/FilterMessages.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ProfileMessages.h"
#include "server/daemon/DaemonMain.h"
#include "server/daemon/DaemonMessages.h"
#include "server/interfaces/ServerMessages.h"
#include "tests/server/daemon/GreetingServer.h"

// One second after the start the master says so, and nobody else.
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
    return 0;
  }
  void OnStop() override { GetTimerQueue()->CancelTimer(&timer_); }

  VTimerQueue::TimerEntry* timer_ = nullptr;
};

int main(int argc, char** argv) {
  CarryMessages({kLogMessages, kConfigMessages, kItemMessages, kProfileMessages, kAccountMessages,
                 kDaemonMessages, kFilterMessages, kServerMessages, kSessionMessages});
  return DaemonMain(argc, argv,
                    {L"greeter", L"TervoxGreeter", [] { return MakeObject<ClockServer>(); }});
}
