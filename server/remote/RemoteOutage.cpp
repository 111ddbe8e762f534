#include "server/remote/RemoteOutage.h"

#include <algorithm>
#include <functional>
#include <string>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "Library/VUtils/text/Encoding.h"

namespace {

struct Entry {
  std::array<uint64_t, 2> key;
  RemoteOutage::Kind kind;
  VFileTime end;  // 0: the entry is free
};

using Entries = std::array<Entry, 256>;

// Never destroyed, since sessions may use it until the exit.
VSharedMemoryCache& outages = *new VSharedMemoryCache;

// Calls `work` with the table, locked against other processes.
void UseTable(const std::function<void(Entries&)>& work) {
  if (outages.Lock() != 0) return;
  work(*static_cast<Entries*>(outages.GetData()));
  outages.Unlock();
}

}  // namespace

bool RemoteOutage::CreateTable(int* error) {
  return outages.Create(sizeof(Entries), nullptr, error);
}

void RemoteOutage::ForgetAll() {
  UseTable([](Entries& entries) { entries.fill({}); });
}

// The key depends on the password, too: with another one the log-in may succeed.
RemoteOutage::RemoteOutage(const VirtualRoot::Remote& settings) {
  const std::wstring_view password = settings.password;
  const auto secret = ComputeSha256(
      {reinterpret_cast<const char*>(password.data()), password.size() * sizeof(wchar_t)});
  std::string text(secret.begin(), secret.end());
  text += std::to_string(settings.port) + '\n';
  text += VUnicodeToUTF8(settings.host + L"\n" + settings.username);
  key_ = ComputeShortHash(text);
}

RemoteOutage::Kind RemoteOutage::Get() const {
  Kind kind = Kind::None;
  UseTable([&](Entries& entries) {
    const auto found = std::ranges::find(entries, key_, &Entry::key);
    if (found != entries.end() && found->end > VGetMonotonicTime()) kind = found->kind;
  });
  return kind;
}

void RemoteOutage::Set(Kind kind) const {
  constexpr int kMinutes[] = {0, 5, 10};
  const VFileTime end =
      VGetMonotonicTime() + kMinutes[static_cast<size_t>(kind)] * 60 * kFileTimeSecond;
  UseTable([&](Entries& entries) {
    auto entry = std::ranges::find(entries, key_, &Entry::key);
    if (kind == Kind::None) {
      if (entry != entries.end()) *entry = Entry();
      return;
    }
    if (entry == entries.end()) entry = std::ranges::min_element(entries, {}, &Entry::end);
    *entry = {key_, kind, end};
  });
}
