#include "server/tervoxd/forwarding/LookupTurns.h"

#include <deque>

#include "Library/VUtils/loop/ProcessLoop.h"

static size_t taken;

static std::deque<std::function<void()>>& GetWaiting() {
  static auto& waiting = *new std::deque<std::function<void()>>;
  return waiting;
}

void lookup_turns::Await(std::function<void()> begin) {
  if (taken == kMost) return GetWaiting().push_back(std::move(begin));
  ++taken;
  begin();
}

void lookup_turns::End() {
  --taken;
  auto& waiting = GetWaiting();
  if (waiting.empty()) return;
  ++taken;
  GetDeferredProcedureDispatcher()->QueueCall(std::move(waiting.front()));
  waiting.pop_front();
}
