#pragma once

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/loop/VTimerQueue.h"

// The process's event loop and timers, set by the program at start-up and kept for its whole life.
// Null before. No reference is added.
VSelector* GetSelector();
VTimerQueue* GetTimerQueue();
IDeferredProcedureDispatcher* GetDeferredProcedureDispatcher();
void SetProcessLoop(VSelector* selector, VTimerQueue* timers);
