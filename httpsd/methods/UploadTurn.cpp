#include "httpsd/methods/UploadTurn.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <span>
#include <thread>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "httpsd/message/HttpMessages.h"

using namespace std::chrono_literals;

// An upload looks so often whether a later one wants its file.
static constexpr int32_t kLookMilliseconds = 100;

using Digest = std::array<uint8_t, 32>;

struct UploadTurn::Entry {
  std::atomic<pid_t> process;  // 0: free
  std::atomic<bool> mustLetGo, hasOpened;
  uint64_t serial;
  Digest file, user;
  bool isForNewFile;
};

struct UploadTurn::Table {
  static constexpr size_t kLimit = 32768;

  uint64_t lastSerial;
  size_t used;  // only these are looked at, and only their pages are touched
  Entry entries[kLimit];

  std::span<Entry> GetUsed() { return {entries, used}; }
};

UploadTurn::Table* UploadTurn::table_ = nullptr;

static VSharedMemoryCache& GetMemory() {
  static VSharedMemoryCache memory;
  return memory;
}

// The table while the lock is held.
class UploadTurn::Access {
 public:
  Access() : table_(UploadTurn::table_ && GetMemory().Lock() == 0 ? UploadTurn::table_ : nullptr) {}
  ~Access() {
    if (table_) GetMemory().Unlock();
  }
  Access(const Access&) = delete;
  Access& operator=(const Access&) = delete;

  explicit operator bool() const { return table_ != nullptr; }
  Table* operator->() const { return table_; }

  Entry* FindRoom() const {
    const auto used = table_->GetUsed();
    const auto free = std::ranges::find_if(used, [](const Entry& e) { return e.process == 0; });
    if (free != used.end()) return &*free;
    return table_->used < Table::kLimit ? &table_->entries[table_->used++] : nullptr;
  }

 private:
  Table* const table_;
};

class UploadTurn::Ticker final : public VUnknown<ITimer> {
 public:
  explicit Ticker(UploadTurn& turn) : turn_(turn) {}

  void OnTimer(IUnknown* entry, void*) override {
    if (turn_.entry_->mustLetGo) {
      const std::function<void()> letGo = turn_.letGo_;  // outlives the turn
      return letGo();
    }
    GetTimerQueue()->SetTimer(static_cast<VTimerQueue::TimerEntry*>(entry),
                              -kLookMilliseconds * kFileTimeMillisecond);
  }

 private:
  UploadTurn& turn_;
};

bool UploadTurn::CreateTable(int* error) {
  void* data;
  if (!GetMemory().Create(sizeof(Table), &data, error)) return false;
  table_ = static_cast<Table*>(data);
  return true;
}

void UploadTurn::OnProcessEnded(pid_t process) {
  const Access table;
  if (!table) return;
  for (Entry& entry : table->GetUsed()) {
    if (entry.process == process) entry.process = 0;
  }
}

UploadTurn::UploadTurn(std::string_view file, std::string_view user, bool isForNewFile,
                       std::function<void()> letGo)
    : letGo_(std::move(letGo)) {
  const Access table;
  entry_ = table ? table.FindRoom() : nullptr;
  if (!entry_) return;
  entry_->mustLetGo = entry_->hasOpened = false;
  entry_->serial = ++table->lastSerial;
  entry_->file = ComputeSha256(file);
  entry_->user = ComputeSha256(user);
  entry_->isForNewFile = isForNewFile;
  entry_->process = getpid();
  timer_ = GetTimerQueue()->CreateTimerMilliseconds(kLookMilliseconds,
                                                    MakeObject<Ticker>(*this).Get(), nullptr);
}

UploadTurn::~UploadTurn() {
  if (timer_) GetTimerQueue()->CancelTimer(&timer_);
  if (entry_) entry_->process = 0;
}

void UploadTurn::OnOpened() {
  if (entry_) entry_->hasOpened = true;
}

bool UploadTurn::MayEnd(const Entry& other) const {
  return !entry_->isForNewFile || (other.isForNewFile && other.user == entry_->user);
}

bool UploadTurn::IsRival(const Entry& other) const {
  return other.process != 0 && other.serial < entry_->serial && other.file == entry_->file &&
         (MayEnd(other) || !other.hasOpened);
}

bool UploadTurn::HasRivals() const {
  const Access table;
  return entry_ && table &&
         std::ranges::any_of(table->GetUsed(), [this](const Entry& e) { return IsRival(e); });
}

Status UploadTurn::Take() {
  constexpr auto kPause = 10ms, kLongestWait = 20000ms;
  for (auto waited = 0ms; waited < kLongestWait; waited += kPause) {
    bool hasRivals = false;
    {
      const Access table;
      if (!entry_ || !table) return {};
      for (Entry& other : table->GetUsed()) {
        if (!IsRival(other)) continue;
        if (MayEnd(other)) other.mustLetGo = true;
        hasRivals = true;
      }
    }
    if (entry_->mustLetGo) return Status(msg::UploadReplaced);
    if (!hasRivals) return {};
    std::this_thread::sleep_for(kPause);
  }
  return Status(EBUSY);
}
