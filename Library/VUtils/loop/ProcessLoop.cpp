/*
 * Holds references to the process's loop and timers, while callers get plain pointers. The
 * selector is also handed out as the dispatcher.
 */
#include "Library/VUtils/loop/ProcessLoop.h"

static VUnknownPointer<VSelector> g_selector;
static VUnknownPointer<VTimerQueue> g_timers;

VSelector* GetSelector() {
  return g_selector.Get();
}

VTimerQueue* GetTimerQueue() {
  return g_timers.Get();
}

IDeferredProcedureDispatcher* GetDeferredProcedureDispatcher() {
  return g_selector.Get();
}

void SetProcessLoop(VSelector* selector, VTimerQueue* timers) {
  g_selector = selector;
  g_timers = timers;
}
