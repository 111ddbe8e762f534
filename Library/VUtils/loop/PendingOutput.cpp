/*
 * Keeps a list of the outputs in progress, from which KeepsProcessAlive answers. A single one that
 * hasn't stalled is enough to keep the process running, until StopWaiting overrides them.
 */
#include "Library/VUtils/loop/PendingOutput.h"

#include <algorithm>
#include <vector>

static constexpr uint64_t kLongestStall = 60 * kFileTimeSecond;

// Never destroyed: the owners of its entries may be static objects themselves.
static auto& g_pending = *new std::vector<const PendingOutput*>;
static bool g_isWaiting = true;

PendingOutput::PendingOutput() {
  g_pending.push_back(this);
}

PendingOutput::~PendingOutput() {
  std::erase(g_pending, this);
}

bool PendingOutput::HasStalled() const {
  return VFileTimeDifference(lastProgress_, VGetMonotonicTime()) >= kLongestStall;
}

bool PendingOutput::KeepsProcessAlive() {
  // For an empty list all_of is true, so nothing holds the process.
  return g_isWaiting && !std::ranges::all_of(g_pending, &PendingOutput::HasStalled);
}

void PendingOutput::StopWaiting() {
  g_isWaiting = false;
}
