#include "ftpsd/data/PassivePorts.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <unordered_map>

#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"

namespace {

// Written by the process that has the port, so there is no lock. A claim that comes too late
// reaches the next one, who is rarely still waiting when he looks.
struct WaitingPort {
  std::atomic<VFileTime> since;  // 0: nobody waits
  std::atomic<size_t> owner;
  std::atomic<pid_t> process, claimant;
  std::atomic<VFileTime> claimedSince;  // 0: nobody wants it
};

}  // namespace

static VSharedMemoryCache sharedPorts;
static WaitingPort* ports;

void passive_ports::Share() {
  void* data = nullptr;
  constexpr size_t kSize = sizeof(WaitingPort) * (size_t{UINT16_MAX} + 1);
  // Sessions from before a restart go on.
  if (!sharedPorts.Open("/run/tervox-passive-ports.3", kSize, &data, nullptr)) {
    sharedPorts.Create(kSize, &data, nullptr);
  }
  ports = static_cast<WaitingPort*>(data);
}

void passive_ports::Add(uint16_t port, size_t owner) {
  if (!ports || IsWaitedOn(port)) return;
  ports[port].claimedSince = 0;
  ports[port].process = getpid();
  ports[port].owner = owner;
  ports[port].since = VGetMonotonicTime();
}

void passive_ports::Remove(uint16_t port) {
  if (ports && ports[port].process == getpid()) ports[port].since = 0;
}

bool passive_ports::IsWaitedOn(uint16_t port) {
  if (!ports || ports[port].since == 0) return false;
  return kill(ports[port].process, 0) == 0 || errno == EPERM;  // it may have been killed
}

bool passive_ports::IsClaimed(uint16_t port) {
  return ports && ports[port].claimedSince != 0 && ports[port].claimant != getpid();
}

uint16_t passive_ports::Claim(size_t newcomer, uint16_t minimum, uint16_t maximum) {
  if (!ports) return 0;
  struct Holder {
    size_t count = 0;
    uint16_t oldest = 0;
  };
  std::unordered_map<size_t, Holder> holders;
  for (uint32_t port = minimum; port <= maximum; ++port) {
    const VFileTime since = ports[port].since;
    if (since == 0 || ports[port].claimedSince != 0) continue;
    Holder& holder = holders[ports[port].owner];
    if (holder.count++ == 0 || since < ports[holder.oldest].since) {
      holder.oldest = static_cast<uint16_t>(port);
    }
  }
  Holder most{holders[newcomer].count + 1};
  for (const auto& [owner, holder] : holders) {
    if (holder.count > most.count) most = holder;
  }
  if (most.oldest != 0) {
    ports[most.oldest].claimant = getpid();
    ports[most.oldest].claimedSince = VGetMonotonicTime();
  }
  return most.oldest;
}

bool passive_ports::IsKeptForAnother(uint16_t port) {
  constexpr VFileTime kLongest = kLongestWait.count() * (kFileTimeSecond / 1000);
  return IsClaimed(port) && VGetMonotonicTime() - ports[port].claimedSince < kLongest;
}
