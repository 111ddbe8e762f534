#include "httpsd/logins/VGlobalTokenCache.h"

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <span>
#include <tuple>

#include "Library/VUtils/system/MonotonicClock.h"
#include "server/session/SessionMessages.h"

namespace {

struct Record {
  enum class State : uint32_t { Free, Live, Ended };

  State state;
  uint64_t serial;  // tells it from earlier log-ins in the same place
  char token[VGlobalTokenCache::kTokenLength];
  TokenEnd reason;
  time_t endTime;
  SuperSession session;
};

// Records count neither connections nor requests: a process that is killed halfway through a change
// would leave a count wrong for good.
struct Connection {
  pid_t process;  // 0: free
  uint32_t record;
  uint64_t serial;
  bool isRequestRunning;
};

// Only the entries that were ever in use are looked at, and only their pages are touched.
template <class Entry, size_t kLimit>
struct Table {
  size_t used;
  Entry entries[kLimit];

  std::span<Entry> GetUsed() { return {entries, used}; }

  template <class Test>
  Entry* Find(Test test) {
    const auto found = std::ranges::find_if(GetUsed(), test);
    return found == GetUsed().end() ? nullptr : &*found;
  }

  template <class Test>
  Entry* FindOrAppend(Test isFree) {
    if (Entry* const entry = Find(isFree)) return entry;
    return used < kLimit ? &entries[used++] : nullptr;
  }
};

// What is written after this isn't in memory yet when the process is killed before.
void KeepOrder() {
  std::atomic_signal_fence(std::memory_order_seq_cst);
}

}  // namespace

struct VGlobalTokenCache::Data {
  uint32_t lastSessionNumber;
  uint64_t lastSerial;
  Table<Record, kTokenLimit> records;
  Table<Connection, kConnectionLimit> connections;
};

// The tables while the lock is held.
class VGlobalTokenCache::Access {
 public:
  explicit Access(VGlobalTokenCache& cache)
      : memory_(cache.memory_), data_(cache.data_ && memory_.Lock() == 0 ? cache.data_ : nullptr) {}
  ~Access() {
    if (data_) memory_.Unlock();
  }
  Access(const Access&) = delete;
  Access& operator=(const Access&) = delete;

  explicit operator bool() const { return data_ != nullptr; }
  Data* operator->() const { return data_; }

  Record* FindToken(std::string_view token) const {
    if (token.size() != kTokenLength) return nullptr;
    return data_->records.Find([token](const Record& record) {
      return record.state != Record::State::Free &&
             strncasecmp(record.token, token.data(), kTokenLength) == 0;
    });
  }

  // Null when it has given way to another.
  Record* GetRecord(const Connection& connection) const {
    Record& record = data_->records.entries[connection.record];
    return record.serial == connection.serial ? &record : nullptr;
  }

  Connection* FindFreeConnection() const {
    return data_->connections.FindOrAppend([](const Connection& c) { return c.process == 0; });
  }

  Record* FindRoom(const AccountMark& account) const {
    const auto isFree = [](const Record& record) { return record.state == Record::State::Free; };
    if (Record* const record = data_->records.FindOrAppend(isFree)) return record;

    const std::vector<bool> isBusy = FindBusy();
    std::map<AccountMark, size_t> counts;  // some directories take a name in any case
    for (const Record& record : data_->records.GetUsed()) {
      if (record.state == Record::State::Live) ++counts[record.session.account];
    }
    const auto getClaim = [&counts](const Record& record) {
      const bool isLive = record.state == Record::State::Live;
      return std::tuple(isLive, isLive ? kTokenLimit - counts[record.session.account] : 0,
                        isLive ? record.session.lastActivity : record.endTime, record.serial);
    };
    Record* weakest = nullptr;
    for (Record& record : data_->records.GetUsed()) {
      if (record.state == Record::State::Live && isBusy[GetIndex(record)]) continue;
      if (!weakest || getClaim(record) < getClaim(*weakest)) weakest = &record;
    }
    // Else a user could end the log-ins of others by keeping his own busy.
    const bool isOfPoorer = weakest && weakest->state == Record::State::Live &&
                            counts[weakest->session.account] < counts[account];
    return isOfPoorer ? nullptr : weakest;
  }

  Hold Join(Connection& connection, const Record& record, pid_t process) const {
    connection = {0, GetIndex(record), record.serial, /*isRequestRunning=*/true};
    KeepOrder();
    connection.process = process;
    return {static_cast<size_t>(&connection - data_->connections.entries), record.session};
  }

  void EndRequest(Connection& connection) const {
    Record* const record = GetRecord(connection);
    if (record && connection.isRequestRunning) {
      record->session.lastActivity = std::max(record->session.lastActivity, now_);
    }
    connection.isRequestRunning = false;
  }

  bool HasConnection(const Record& record, bool withRequest) const {
    return data_->connections.Find([&](const Connection& connection) {
      return connection.process != 0 && connection.serial == record.serial &&
             (connection.isRequestRunning || !withRequest);
    });
  }

  void End(Record& record, TokenEnd reason, EndedList& ended) const {
    if (record.state != Record::State::Live) return;
    record.reason = reason;
    record.endTime = now_;
    KeepOrder();
    record.state = Record::State::Ended;
    ended.push_back({record.session, reason});
  }

  void EndIfExpired(Record& record, EndedList& ended) const {
    if (record.state != Record::State::Live) return;
    const SuperSession& session = record.session;
    if (now_ >= session.hardExpiry) return End(record, TokenEnd::HardExpiry, ended);
    const bool isIdle =
        session.idleSeconds != 0 && now_ - session.lastActivity >= session.idleSeconds;
    if (isIdle && !HasConnection(record, /*withRequest=*/true)) End(record, TokenEnd::Idle, ended);
  }

  void ForgetIfOld(Record& record) const {
    if (record.state == Record::State::Ended && now_ - record.endTime >= kRetentionSeconds) {
      record.state = Record::State::Free;
    }
  }

 private:
  // By the records' indices.
  std::vector<bool> FindBusy() const {
    std::vector<bool> isBusy(kTokenLimit);
    for (const Connection& connection : data_->connections.GetUsed()) {
      if (connection.process != 0 && connection.isRequestRunning && GetRecord(connection)) {
        isBusy[connection.record] = true;
      }
    }
    return isBusy;
  }

  uint32_t GetIndex(const Record& record) const {
    return static_cast<uint32_t>(&record - data_->records.entries);
  }

  VSharedMemoryCache& memory_;
  Data* const data_;
  const time_t now_ = VFileTimeToTime(VGetMonotonicTime());
};

bool VGlobalTokenCache::Create(IReportMessageParams& error) {
  void* data;
  int cause;
  if (!memory_.Create(sizeof(Data), &data, &cause)) {
    error.Reset(msg::SharedMemoryNotAllocated);
    error.AddFormattedInsert(L"0x%1!08x!", static_cast<uint64_t>(cause));
    return false;
  }
  data_ = static_cast<Data*>(data);
  return true;
}

uint32_t VGlobalTokenCache::NextSessionNumber() {
  const Access tables(*this);
  return tables ? ++tables->lastSessionNumber : 0;
}

std::optional<VGlobalTokenCache::Hold> VGlobalTokenCache::AddToken(std::string_view token,
                                                                   const SuperSession& session,
                                                                   pid_t process,
                                                                   EndedList& ended) {
  const Access tables(*this);
  if (!tables || token.size() != kTokenLength || tables.FindToken(token)) return {};
  Connection* const connection = tables.FindFreeConnection();
  Record* const record = connection ? tables.FindRoom(session.account) : nullptr;
  if (!record) return {};
  tables.EndIfExpired(*record, ended);
  tables.End(*record, TokenEnd::Idle, ended);

  record->state = Record::State::Free;
  KeepOrder();
  record->serial = ++tables->lastSerial;
  KeepOrder();
  std::ranges::copy(token, record->token);
  record->session = session;
  KeepOrder();
  record->state = Record::State::Live;
  return tables.Join(*connection, *record, process);
}

bool VGlobalTokenCache::IsFull() {
  const Access tables(*this);
  return !tables || !tables.FindFreeConnection() || !tables.FindRoom(/*account=*/{});
}

std::optional<VGlobalTokenCache::Hold> VGlobalTokenCache::JoinToken(std::string_view token,
                                                                    std::string_view clientAddress,
                                                                    pid_t process, TokenEnd& reason,
                                                                    EndedList& ended) {
  reason = TokenEnd::Unknown;
  const Access tables(*this);
  Record* const record = tables ? tables.FindToken(token) : nullptr;
  if (!record) return {};
  tables.EndIfExpired(*record, ended);
  if (clientAddress != record->session.clientAddress) {
    tables.End(*record, TokenEnd::NewAddress, ended);
  }
  if (record->state == Record::State::Ended) {
    reason = record->reason;
    return {};
  }
  Connection* const connection = tables.FindFreeConnection();
  if (!connection) return {};
  return tables.Join(*connection, *record, process);
}

void VGlobalTokenCache::EndToken(std::string_view token, TokenEnd reason, EndedList& ended) {
  const Access tables(*this);
  Record* const record = tables ? tables.FindToken(token) : nullptr;
  if (!record) return;
  tables.EndIfExpired(*record, ended);
  tables.End(*record, reason, ended);
}

std::optional<TokenEnd> VGlobalTokenCache::BeginRequest(const Hold& hold, EndedList& ended) {
  const Access tables(*this);
  if (!tables) return TokenEnd::Unknown;
  Connection& connection = tables->connections.entries[hold.index];
  Record* const record = tables.GetRecord(connection);
  if (!record) return TokenEnd::Unknown;
  tables.EndIfExpired(*record, ended);
  if (record->state != Record::State::Live) return record->reason;
  connection.isRequestRunning = true;
  return {};
}

void VGlobalTokenCache::EndRequest(const Hold& hold) {
  const Access tables(*this);
  if (tables) tables.EndRequest(tables->connections.entries[hold.index]);
}

void VGlobalTokenCache::RemoveConnection(pid_t process, EndedList& ended) {
  const Access tables(*this);
  if (!tables) return;
  Connection* const connection =
      tables->connections.Find([process](const Connection& c) { return c.process == process; });
  if (!connection) return;
  tables.EndRequest(*connection);
  connection->process = 0;

  Record* const record = tables.GetRecord(*connection);
  if (!record || record->session.outlivesConnections) return;
  tables.EndIfExpired(*record, ended);
  if (!tables.HasConnection(*record, /*withRequest=*/false)) {
    tables.End(*record, TokenEnd::Logout, ended);
  }
}

void VGlobalTokenCache::Sweep(EndedList& ended) {
  const Access tables(*this);
  if (!tables) return;
  for (Record& record : tables->records.GetUsed()) {
    tables.EndIfExpired(record, ended);
    tables.ForgetIfOld(record);
  }
}
