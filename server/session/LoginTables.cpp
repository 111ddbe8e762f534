/*
 * Keeps failed log-ins, connections and bans in fixed tables within one block of shared memory.
 * Create sets data_, which the other methods use under the lock: each public one holds a Guard
 * from its first line to its return, so that a search and the change that follows from it are one
 * step for other processes. Tables are searched from end to end, except that searches for a banned
 * address stop at bannedEnd. A zero time sorts first, so looking for the oldest entry finds a free
 * one as long as there is one.
 */
#include "server/session/LoginTables.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "Library/VUtils/system/MonotonicClock.h"
#include "server/session/SessionMessages.h"

// ---- The entries of the three tables. One without a time or a process is free. ----

// The failed log-ins of one user from one address.
struct FailedLogins {
  size_t address, user;  // hashes
  time_t since;          // when the first log-in from the address failed, whatever its user
  uint64_t count;
};

struct UserConnection {
  pid_t process;
  size_t user;
};

struct BannedHost {
  char address[129];  // a longer text is cut, and then has no closing NUL
  time_t bannedAt;

  bool Is(const VString& other) const {
    // The time is checked too, because a lifted ban leaves its text in the entry.
    return bannedAt != 0 && strncasecmp(address, other.c_str(), sizeof address) == 0;
  }
};

struct LoginTables::Data {
  FailedLogins failed[kHostEntries];
  UserConnection connections[kConnectionEntries];
  BannedHost banned[kHostEntries];
  size_t bannedEnd;  // no entry from here on was ever used, so that searches can stop here

  std::span<BannedHost> GetBanned() { return {banned, bannedEnd}; }
};

// Takes a copy, as it changes the case. Only hashes are stored, so two names with the same hash
// would count as one.
static size_t HashName(VUnicodeString name) {
  name.MakeLower();
  return std::hash<std::wstring_view>()(name.c_str());
}

namespace {

// Holds the lock for a scope. It may fail to get it, so callers must test the guard before they
// touch data_.
class Guard {
 public:
  explicit Guard(VSharedMemoryCache& memory) : memory_(memory), isHeld_(memory.Lock() == 0) {}
  ~Guard() {
    if (isHeld_) memory_.Unlock();
  }
  Guard(const Guard&) = delete;
  Guard& operator=(const Guard&) = delete;
  explicit operator bool() const { return isHeld_; }

 private:
  VSharedMemoryCache& memory_;
  const bool isHeld_;
};

}  // namespace

bool LoginTables::Create(IReportMessageParams& error) {
  VGetMonotonicTime();  // the first call sets this clock, which all processes must share
  void* data;
  int code;
  if (!memory_.Create(sizeof(Data), &data, &code)) {
    error.Reset(msg::SharedMemoryNotAllocated);
    error.AddFormattedInsert(L"0x%1!08x!", static_cast<uint64_t>(code));
    return false;
  }
  // No constructor runs: the tables rely on zeroed memory, in which all entries are free and
  // bannedEnd is 0.
  data_ = static_cast<Data*>(data);
  return true;
}

// ---- Failed log-ins. ----

uint64_t LoginTables::CountAuthenticationFailure(const VString& address, const VUnicodeString& user,
                                                 uint32_t window) {
  const Guard guard(memory_);
  if (!guard) return 0;
  const time_t now = VGetMonotonicSeconds();
  const size_t from = HashName(VUnicodeString(address)), by = HashName(user);
  uint64_t earlier = 0;
  time_t since = now;
  FailedLogins* own = nullptr;
  for (FailedLogins& failed : data_->failed) {
    if (failed.since == 0 || failed.address != from) continue;
    // All entries of an address carry the same start and so expire together. With a window of 600
    // and a start at 100, a failure at 700 still adds to the count, and one at 701 begins a new
    // one.
    if (now - failed.since > window) {
      failed = {};
      continue;
    }
    earlier += failed.count;
    // A new entry for another user takes over this start, so that trying further names doesn't
    // prolong the window. If user a failed three times from 100 on and b fails at 130, b's entry
    // gets since 100 and count 1, and the result is 4.
    since = failed.since;
    if (failed.user == by) own = &failed;
  }
  if (!own) {
    own = &*std::ranges::min_element(data_->failed, {}, &FailedLogins::since);
    *own = {from, by, since, 0};
  }
  ++own->count;
  return earlier + 1;
}

void LoginTables::ForgetFailures(const VString& address,
                                 const std::optional<VUnicodeString>& user) {
  const Guard guard(memory_);
  if (!guard) return;
  const size_t from = HashName(VUnicodeString(address));
  for (FailedLogins& failed : data_->failed) {
    if (failed.address == from && (!user || failed.user == HashName(*user))) failed = {};
  }
}

// ---- Connections by user. ----

bool LoginTables::AddUserConnection(const VUnicodeString& user, pid_t pid, uint64_t limit) {
  const Guard guard(memory_);
  if (!guard) return true;
  auto& connections = data_->connections;
  // Comes before the limit, so that a process already counted isn't refused because of its own
  // entry.
  if (std::ranges::count(connections, pid, &UserConnection::process) > 0) return true;
  // Counting and entering happen under one lock, so two processes can't both take a user's last
  // place. With a limit of 2 the third connection is refused, with 0 the first.
  if (CountConnections(user) >= limit) return false;

  // If the table is full, the connection is allowed but not counted.
  const auto free = std::ranges::find(connections, 0, &UserConnection::process);
  if (free != std::end(connections)) *free = {pid, HashName(user)};
  return true;
}

bool LoginTables::RemoveUserConnection(pid_t pid) {
  const Guard guard(memory_);
  if (!guard) return false;
  const auto found = std::ranges::find(data_->connections, pid, &UserConnection::process);
  if (found == std::end(data_->connections)) return false;
  *found = {};
  return true;
}

uint64_t LoginTables::GetUserConnectionCount(const VUnicodeString& user) const {
  const Guard guard(memory_);
  return guard ? CountConnections(user) : 0;
}

uint64_t LoginTables::CountConnections(const VUnicodeString& user) const {
  const size_t wanted = HashName(user);
  return static_cast<uint64_t>(
      std::ranges::count_if(data_->connections, [wanted](const UserConnection& connection) {
        return connection.process != 0 && connection.user == wanted;
      }));
}

// ---- Bans for a time. ----

void LoginTables::Add(const VString& address, time_t bannedAt) {
  const Guard guard(memory_);
  if (!guard) return;
  const auto known = std::ranges::find_if(data_->GetBanned(),
                                          [&](const BannedHost& host) { return host.Is(address); });
  // A known address keeps one entry with the later of both times: a ban from 500 isn't shortened
  // by one from 400.
  if (known != data_->GetBanned().end()) {
    known->bannedAt = std::max(known->bannedAt, bannedAt);
    return;
  }
  // Searches the whole table, not just the part up to bannedEnd, as free entries may lie behind
  // it.
  BannedHost& host = *std::ranges::min_element(data_->banned, {}, &BannedHost::bannedAt);
  // strncpy fills the rest with NULs, so nothing remains of a longer address that was here before.
  strncpy(host.address, address.c_str(), sizeof host.address);
  host.bannedAt = bannedAt;
  // Only ever grows: taking entry 4 makes it at least 5, and reusing entry 1 later leaves it
  // there.
  data_->bannedEnd = std::max<size_t>(data_->bannedEnd, &host - data_->banned + 1);
}

bool LoginTables::Contains(const VString& address) const {
  const Guard guard(memory_);
  return guard && std::ranges::any_of(data_->GetBanned(),
                                      [&](const BannedHost& host) { return host.Is(address); });
}

std::vector<VString> LoginTables::RemoveUntil(time_t bannedAt) {
  const Guard guard(memory_);
  if (!guard) return {};
  std::vector<VString> removed;
  for (BannedHost& host : data_->GetBanned()) {
    // A ban from exactly `bannedAt` is lifted too.
    if (host.bannedAt == 0 || host.bannedAt > bannedAt) continue;
    removed.emplace_back(host.address, strnlen(host.address, sizeof host.address));
    host.bannedAt = 0;
  }
  return removed;
}
