#include "httpsd/logins/VGlobalTokenCache.h"

#include <strings.h>

#include <algorithm>
#include <span>
#include <utility>

#include "Library/VUtils/system/MonotonicClock.h"
#include "httpsd/logins/ClientAddresses.h"
#include "server/session/SessionMessages.h"

struct TokenRecord {
  enum class State : uint32_t { Free, Live, Ended };

  State state;
  uint64_t serial;  // differs from that of earlier log-ins in this record
  char token[VGlobalTokenCache::kTokenLength];
  TokenEnd reason;
  time_t endTime;
  SharedLogin login;
};

// One entry for each connection. Counters in the TokenRecords wouldn't do: if a process is killed
// halfway through a change, they would stay wrong for good.
struct TokenConnection {
  pid_t process;  // 0: free
  uint32_t record;
  uint64_t serial;
  bool isRequestRunning;
};

// Searches only the entries that were ever in use, as memory that is never touched isn't taken from
// the system.
template <class Entry, size_t kLimit>
struct TokenTable {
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

struct VGlobalTokenCache::Data {
  uint32_t lastSessionNumber;
  uint64_t lastSerial;
  TokenTable<TokenRecord, kTokenLimit> records;
  TokenTable<TokenConnection, kConnectionLimit> connections;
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

  // The token is in hexadecimal, so the case of its letters doesn't matter.
  TokenRecord* FindToken(std::string_view token) const {
    if (token.size() != kTokenLength) return nullptr;
    return data_->records.Find([token](const TokenRecord& record) {
      return record.state != TokenRecord::State::Free &&
             strncasecmp(record.token, token.data(), kTokenLength) == 0;
    });
  }

  TokenRecord* FindUnused(std::string_view passwordToken) const {
    return data_->records.Find([this, passwordToken](const TokenRecord& record) {
      return record.state == TokenRecord::State::Live && record.login.outlivesConnections &&
             passwordToken == std::string_view(record.token, kTokenLength) &&
             !HasConnection(record, /*onlyWithRequest=*/false);
    });
  }

  // Returns null if the record has been given to another log-in.
  TokenRecord* GetRecord(const TokenConnection& connection) const {
    TokenRecord& record = data_->records.entries[connection.record];
    return record.serial == connection.serial ? &record : nullptr;
  }

  TokenConnection* FindFreeConnection() const {
    return data_->connections.FindOrAppend([](const TokenConnection& c) { return c.process == 0; });
  }

  // Returns a free record. If there is none, returns that of the log-in that ended first, and if
  // none has ended, that of the log-in whose last request ended longest ago.
  TokenRecord& FindRoom() const {
    const auto isFree = [](const TokenRecord& record) {
      return record.state == TokenRecord::State::Free;
    };
    if (TokenRecord* const record = data_->records.FindOrAppend(isFree)) return *record;
    return *std::ranges::min_element(data_->records.GetUsed(), {}, [](const TokenRecord& record) {
      const bool isLive = record.state == TokenRecord::State::Live;
      return std::pair(isLive, isLive ? record.login.lastActivity : record.endTime);
    });
  }

  Hold Join(TokenConnection& connection, const TokenRecord& record, pid_t process) const {
    const auto index = static_cast<uint32_t>(&record - data_->records.entries);
    connection = {process, index, record.serial, /*isRequestRunning=*/true};
    return {static_cast<size_t>(&connection - data_->connections.entries), record.login};
  }

  void EndRequest(TokenConnection& connection) const {
    TokenRecord* const record = GetRecord(connection);
    if (record && connection.isRequestRunning) {
      record->login.lastActivity = std::max(record->login.lastActivity, now_);
    }
    connection.isRequestRunning = false;
  }

  bool HasConnection(const TokenRecord& record, bool onlyWithRequest) const {
    return data_->connections.Find([&](const TokenConnection& connection) {
      return connection.process != 0 && connection.serial == record.serial &&
             (connection.isRequestRunning || !onlyWithRequest);
    });
  }

  void End(TokenRecord& record, TokenEnd reason, EndedList& ended) const {
    if (record.state != TokenRecord::State::Live) return;
    record.reason = reason;
    record.endTime = now_;
    record.state = TokenRecord::State::Ended;
    ended.push_back({record.login, reason});
  }

  void EndIfExpired(TokenRecord& record, EndedList& ended) const {
    if (record.state != TokenRecord::State::Live) return;
    const SharedLogin& login = record.login;
    if (now_ >= login.hardExpiry) return End(record, TokenEnd::HardExpiry, ended);
    const bool isIdle = login.idleSeconds != 0 && now_ - login.lastActivity >= login.idleSeconds;
    if (isIdle && !HasConnection(record, /*onlyWithRequest=*/true)) {
      End(record, TokenEnd::Idle, ended);
    }
  }

  void ForgetIfOld(TokenRecord& record) const {
    if (record.state == TokenRecord::State::Ended && now_ - record.endTime >= kRetentionSeconds) {
      record.state = TokenRecord::State::Free;
    }
  }

 private:
  VSharedMemoryCache& memory_;
  Data* const data_;
  const time_t now_ = VGetMonotonicSeconds();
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
                                                                   const SharedLogin& login,
                                                                   pid_t process,
                                                                   EndedList& ended) {
  const Access tables(*this);
  if (!tables || token.size() != kTokenLength) return {};
  TokenConnection* const connection = tables.FindFreeConnection();
  if (!connection) return {};
  TokenRecord& record = tables.FindRoom();
  tables.EndIfExpired(record, ended);
  tables.End(record, TokenEnd::Idle, ended);

  record = {.state = TokenRecord::State::Live,
            .serial = ++tables->lastSerial,
            .token = {},
            .reason = {},
            .endTime = 0,
            .login = login};
  std::ranges::copy(token, record.token);
  return tables.Join(*connection, record, process);
}

std::optional<VGlobalTokenCache::Hold> VGlobalTokenCache::JoinToken(std::string_view token,
                                                                    std::string_view clientAddress,
                                                                    pid_t process, TokenEnd& reason,
                                                                    EndedList& ended) {
  reason = TokenEnd::Unknown;
  const Access tables(*this);
  TokenRecord* const record = tables ? tables.FindToken(token) : nullptr;
  if (!record) return {};
  tables.EndIfExpired(*record, ended);
  if (!AcceptAddress(record->login, clientAddress)) {
    tables.End(*record, TokenEnd::NewAddress, ended);
  }
  if (record->state == TokenRecord::State::Ended) {
    reason = record->reason;
    return {};
  }
  TokenConnection* const connection = tables.FindFreeConnection();
  if (!connection) return {};
  return tables.Join(*connection, *record, process);
}

std::optional<VGlobalTokenCache::Hold> VGlobalTokenCache::TakeToken(std::string_view token,
                                                                    pid_t process,
                                                                    EndedList& ended) {
  const Access tables(*this);
  TokenRecord* const record = tables ? tables.FindUnused(token) : nullptr;
  if (!record) return {};
  tables.EndIfExpired(*record, ended);
  TokenConnection* const connection = tables.FindFreeConnection();
  if (record->state != TokenRecord::State::Live || !connection) return {};
  return tables.Join(*connection, *record, process);
}

void VGlobalTokenCache::EndToken(std::string_view token, TokenEnd reason, EndedList& ended) {
  const Access tables(*this);
  TokenRecord* const record = tables ? tables.FindToken(token) : nullptr;
  if (!record) return;
  tables.EndIfExpired(*record, ended);
  tables.End(*record, reason, ended);
}

std::optional<TokenEnd> VGlobalTokenCache::BeginRequest(const Hold& hold, EndedList& ended) {
  const Access tables(*this);
  if (!tables) return TokenEnd::Unknown;
  TokenConnection& connection = tables->connections.entries[hold.index];
  TokenRecord* const record = tables.GetRecord(connection);
  if (!record) return TokenEnd::Unknown;
  tables.EndIfExpired(*record, ended);
  if (record->state != TokenRecord::State::Live) return record->reason;
  connection.isRequestRunning = true;
  return {};
}

void VGlobalTokenCache::EndRequest(const Hold& hold, std::optional<mode_t> umask) {
  const Access tables(*this);
  if (!tables) return;
  TokenConnection& connection = tables->connections.entries[hold.index];
  TokenRecord* const record = tables.GetRecord(connection);
  if (record && umask) record->login.umask = umask;
  tables.EndRequest(connection);
}

void VGlobalTokenCache::RemoveConnection(pid_t process, EndedList& ended, Leaving why) {
  const Access tables(*this);
  if (!tables) return;
  TokenConnection* const connection = tables->connections.Find(
      [process](const TokenConnection& c) { return c.process == process; });
  if (!connection) return;
  tables.EndRequest(*connection);
  connection->process = 0;

  TokenRecord* const record = tables.GetRecord(*connection);
  if (!record) return;
  SharedLogin& login = record->login;
  if (login.passwordRecheckTime != 0 && why != Leaving::Closed) {
    login.outlivesConnections = why == Leaving::ForAnotherLogin;
    if (login.outlivesConnections) {
      login.hardExpiry = std::min(login.hardExpiry, login.passwordRecheckTime);
    }
  }
  if (login.outlivesConnections) return;
  tables.EndIfExpired(*record, ended);
  if (!tables.HasConnection(*record, /*onlyWithRequest=*/false)) {
    tables.End(*record, TokenEnd::Logout, ended);
  }
}

void VGlobalTokenCache::Sweep(EndedList& ended) {
  const Access tables(*this);
  if (!tables) return;
  for (TokenRecord& record : tables->records.GetUsed()) {
    tables.EndIfExpired(record, ended);
    tables.ForgetIfOld(record);
  }
}
