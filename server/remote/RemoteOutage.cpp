#include "server/remote/RemoteOutage.h"

#include <algorithm>
#include <cstring>
#include <span>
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

constexpr size_t kEntries = 256;

VSharedMemoryCache& GetMemory() {
  static VSharedMemoryCache memory;
  return memory;
}

// Calls `work` with all entries, unless there is no table.
void WithTable(const auto& work) {
  auto* const entries = static_cast<Entry*>(GetMemory().GetData());
  if (!entries || GetMemory().Lock() != 0) return;
  work(std::span(entries, kEntries));
  GetMemory().Unlock();
}

}  // namespace

bool RemoteOutage::OpenTable(int* error, const char* path) {
  constexpr size_t kSize = kEntries * sizeof(Entry);
  void* data;
  return GetMemory().Open(path, kSize, &data, error) || GetMemory().Create(kSize, &data, error);
}

void RemoteOutage::ForgetAll() {
  WithTable([](std::span<Entry> entries) { std::ranges::fill(entries, Entry()); });
}

// With another password the log-in is another one.
RemoteOutage::RemoteOutage(const VirtualRoot::Remote& settings) {
  const std::wstring_view password = settings.password;
  const auto secret = ComputeSha256(
      {reinterpret_cast<const char*>(password.data()), password.size() * sizeof(wchar_t)});
  std::string text(secret.begin(), secret.end());
  text += std::to_string(settings.port) + '\n';
  text += VUnicodeToUTF8(settings.host + L"\n" + settings.username);
  std::memcpy(&key_, ComputeSha256(text).data(), sizeof key_);
}

RemoteOutage::Kind RemoteOutage::Get() const {
  Kind kind = Kind::None;
  WithTable([&](std::span<Entry> entries) {
    const auto found = std::ranges::find(entries, key_, &Entry::key);
    if (found != entries.end() && found->end > VGetMonotonicTime()) kind = found->kind;
  });
  return kind;
}

void RemoteOutage::Set(Kind kind) const {
  constexpr int kMinutes[] = {0, 5, 10};
  const VFileTime end =
      VGetMonotonicTime() + kMinutes[static_cast<size_t>(kind)] * 60 * kFileTimeSecond;
  WithTable([&](std::span<Entry> entries) {
    auto entry = std::ranges::find(entries, key_, &Entry::key);
    if (kind == Kind::None) {
      if (entry != entries.end()) *entry = Entry();
      return;
    }
    if (entry == entries.end()) entry = std::ranges::min_element(entries, {}, &Entry::end);
    *entry = {key_, kind, end};
  });
}
