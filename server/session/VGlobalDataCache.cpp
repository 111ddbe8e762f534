/*
 * Shares three things among processes: failed log-ins by address and user, bans for a time, and
 * which process serves which user. Methods that other code calls take the lock with a Guard and
 * then use helpers such as CountFailures, ForgetFailures and CountConnections, which don't lock
 * and need it held. Without the lock, counts are 0, connections are allowed and no address is
 * banned. Entries are never moved: a zero time or process number frees one, and what else it holds
 * is stale until it is taken again.
 */
#include "server/session/VGlobalDataCache.h"

#include <algorithm>
#include <cstring>
#include <cwchar>
#include <span>
#include <string_view>

#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/VTime.h"
#include "server/session/SessionMessages.h"

// Texts are cut to what there is room for, and have no closing NUL when they fill it.
struct BannedHost {
  char address[129];
  time_t time;  // 0: the entry is free, and so the oldest of all

  // Compares at most 129 characters, so a longer address matches by its beginning, just as Set has
  // cut it.
  bool Is(const VString& other) const {
    return time != 0 && strncasecmp(address, other.c_str(), sizeof address) == 0;
  }
  void Set(const VString& newAddress, time_t newTime) {
    // Pads with NULs, which removes the rest of a longer address from an earlier ban.
    strncpy(address, newAddress.c_str(), sizeof address);
    time = newTime;
  }
};

// Of one user from one address.
struct FailedLogins {
  // Values of HashName: names that differ only in case are the same here.
  size_t address, user;
  time_t since;  // the first one from the address; 0: the entry is free, and so the oldest of all
  uint64_t count;
};

struct CountedUser {
  wchar_t text[257];

  // Doesn't tell whether the entry is in use. That is up to the process number at the same index,
  // which callers check first.
  bool Is(const VUnicodeString& other) const {
    return wcsncasecmp(text, other.c_str(), std::size(text)) == 0;
  }
  // The size is in characters, not bytes, as wchar_t is wider than one byte.
  void Set(const VUnicodeString& name) { wcsncpy(text, name.c_str(), std::size(text)); }
};

namespace {

class Guard {
 public:
  explicit Guard(VSharedMemoryCache& memory) : memory_(memory), isHeld_(memory.Lock() == 0) {}
  ~Guard() {
    if (isHeld_) memory_.Unlock();
  }
  Guard(const Guard&) = delete;
  Guard& operator=(const Guard&) = delete;
  // False if locking failed. Each caller tests this before it reads data_.
  explicit operator bool() const { return isHeld_; }

 private:
  VSharedMemoryCache& memory_;
  const bool isHeld_;
};

BannedHost* Find(std::span<BannedHost> hosts, const VString& address) {
  const auto found = std::find_if(hosts.begin(), hosts.end(),
                                  [&](const BannedHost& host) { return host.Is(address); });
  return found == hosts.end() ? nullptr : &*found;
}

// Case doesn't count.
size_t HashName(VUnicodeString name) {
  name.MakeLower();
  return std::hash<std::wstring_view>()(name.c_str());
}

// Among equals the first wins, so free entries are taken from the front. The span must not be
// empty.
BannedHost& FindOldest(std::span<BannedHost> hosts) {
  return *std::min_element(
      hosts.begin(), hosts.end(),
      [](const BannedHost& a, const BannedHost& b) { return a.time < b.time; });
}

}  // namespace

struct VGlobalDataCache::Data {
  FailedLogins failed[kHostLimit];
  BannedHost banned[kHostLimit];
  size_t bannedEnd;  // behind the last entry that was ever taken: each connection looks at them
  // Apart from the names, so that looking for a process touches little memory.
  pid_t processes[kUserConnectionLimit];  // 0: the entry is free
  // The name at an index belongs to the process at the same index, and means nothing while that is
  // 0.
  CountedUser users[kUserConnectionLimit];

  std::span<BannedHost> GetBanned() { return {banned, bannedEnd}; }
};

bool VGlobalDataCache::Create(IReportMessageParams& error) {
  VGetMonotonicTime();  // which all processes count from here
  void* data;
  int code;
  if (!memory_.Create(sizeof(Data), &data, &code)) {
    error.Reset(msg::SharedMemoryNotAllocated);
    error.AddFormattedInsert(L"0x%1!08x!", static_cast<uint64_t>(code));
    return false;
  }
  // The memory is used as it comes and must be zeroed: then all entries are free, and bannedEnd is
  // 0.
  data_ = static_cast<Data*>(data);
  return true;
}

uint64_t VGlobalDataCache::CountAuthenticationFailure(const VString& address,
                                                      const VUnicodeString& user, uint32_t window) {
  const Guard guard(memory_);
  if (!guard) return 0;
  const uint64_t earlier = CountFailures(address, window);
  // Nothing within the window means that entries of this address, if there are any, have expired.
  // They are freed so that the loop below can't pick up their old start. With a start at 100 and a
  // window of 600, this happens from 701 on, and the result is 1 again.
  if (earlier == 0) ForgetFailures(address);
  const size_t from = HashName(VUnicodeString(address)), by = HashName(user);
  FailedLogins* own = nullptr;
  time_t since = VGetMonotonicSeconds();
  for (FailedLogins& failed : data_->failed) {
    if (failed.since == 0 || failed.address != from) continue;
    // The window runs from the address's first failure, whoever the user was. If a failed twice
    // from 100 on and b fails at 150, b gets an entry of its own with since 100, and the result is
    // 3.
    since = failed.since;
    if (failed.user == by) own = &failed;
  }
  if (!own) {
    // Takes a free entry if there is one, else gives up the failures that began longest ago.
    own = &*std::ranges::min_element(data_->failed, {}, &FailedLogins::since);
    *own = {from, by, since, 0};
  }
  ++own->count;
  return earlier + 1;
}

// Only reads: expired entries are skipped here, and the caller frees them.
uint64_t VGlobalDataCache::CountFailures(const VString& address, uint32_t window) const {
  const time_t now = VGetMonotonicSeconds();
  const size_t from = HashName(VUnicodeString(address));
  uint64_t count = 0;
  for (const FailedLogins& failed : data_->failed) {
    const bool counts = failed.since != 0 && failed.address == from && now - failed.since <= window;
    if (counts) count += failed.count;
  }
  return count;
}

// Takes the user's hash, not the name. Without one, the failures of all users from the address go.
// It leaves the lock to its callers, since CountAuthenticationFailure calls it while holding it.
void VGlobalDataCache::ForgetFailures(const VString& address, std::optional<size_t> user) {
  const size_t from = HashName(VUnicodeString(address));
  for (FailedLogins& failed : data_->failed) {
    if (failed.address == from && (!user || failed.user == user)) failed.since = 0;
  }
}

void VGlobalDataCache::ResetAuthenticationFailures(const VString& address) {
  const Guard guard(memory_);
  if (guard) ForgetFailures(address);
}

void VGlobalDataCache::ForgetFailuresOf(const VUnicodeString& user, const VString& address) {
  const Guard guard(memory_);
  if (guard) ForgetFailures(address, HashName(user));
}

bool VGlobalDataCache::AddUserConnection(const VUnicodeString& user, pid_t pid, uint64_t limit) {
  const Guard guard(memory_);
  if (!guard) return true;
  // A process that is in the table is let through before the limit is looked at, as its own entry
  // could otherwise fill the last place.
  if (std::count(std::begin(data_->processes), std::end(data_->processes), pid)) return true;
  // The lock is held from here until the entry is made, so two log-ins at once can't exceed the
  // limit. At a limit of 3, a user with three connections is refused.
  if (CountConnections(user) >= limit) return false;

  // Beyond the table's size nobody is counted.
  pid_t* free = std::find(std::begin(data_->processes), std::end(data_->processes), 0);
  if (free == std::end(data_->processes)) return true;
  // The position among the processes is also that of the name.
  data_->users[free - data_->processes].Set(user);
  *free = pid;
  return true;
}

bool VGlobalDataCache::RemoveUserConnection(pid_t pid) {
  const Guard guard(memory_);
  if (!guard) return false;
  pid_t* found = std::find(std::begin(data_->processes), std::end(data_->processes), pid);
  if (found == std::end(data_->processes)) return false;
  *found = 0;
  return true;
}

uint64_t VGlobalDataCache::GetUserConnectionCount(const VUnicodeString& user) const {
  const Guard guard(memory_);
  return guard ? CountConnections(user) : 0;
}

uint64_t VGlobalDataCache::CountConnections(const VUnicodeString& user) const {
  uint64_t count = 0;
  for (size_t i = 0; i < kUserConnectionLimit; ++i) {
    // The process is tested first: it is cheaper, and a free entry still has the name of its last
    // user.
    if (data_->processes[i] != 0 && data_->users[i].Is(user)) ++count;
  }
  return count;
}

void VGlobalDataCache::Add(const VString& address, time_t time) {
  const Guard guard(memory_);
  if (!guard) return;
  BannedHost* host = Find(data_->GetBanned(), address);
  // An unknown address may go anywhere in the table, so this looks beyond bannedEnd. If no entry
  // is free, the oldest ban makes way.
  if (!host) host = &FindOldest(data_->banned);
  // A free entry or one of another address is overwritten. For a known address only a later time
  // counts: 600 replaces 500, but 400 doesn't.
  if (!host->Is(address) || host->time < time) host->Set(address, time);
  // Must cover the entry just taken, or Contains would miss it: index 7 needs an end of at least
  // 8. It never shrinks.
  data_->bannedEnd = std::max<size_t>(data_->bannedEnd, host - data_->banned + 1);
}

bool VGlobalDataCache::Contains(const VString& address) const {
  const Guard guard(memory_);
  return guard && Find(data_->GetBanned(), address);
}

std::vector<VString> VGlobalDataCache::RemoveUntil(time_t time) {
  const Guard guard(memory_);
  if (!guard) return {};
  std::vector<VString> removed;
  for (BannedHost& host : data_->GetBanned()) {
    // The limit itself is included: a ban from 500 goes when `time` is 500.
    if (host.time == 0 || host.time > time) continue;
    // An address that fills its field has no closing NUL, so its length must be bounded.
    removed.emplace_back(host.address, strnlen(host.address, sizeof host.address));
    host.time = 0;
  }
  return removed;
}
