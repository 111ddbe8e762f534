#include "server/remote/RemoteOutage.h"

#include <algorithm>
#include <string>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/SharedTable.h"
#include "Library/VUtils/text/Encoding.h"

namespace {

struct Entry {
  std::array<uint64_t, 2> key;
  RemoteOutage::Kind kind;
  VFileTime end;  // 0: the entry is free
};

using Entries = std::array<Entry, 256>;
SharedTable<Entries> outages;

}  // namespace

bool RemoteOutage::OpenTable(int* error, const char* path) {
  return outages.Open(error, path);
}

void RemoteOutage::ForgetAll() {
  outages.With([](Entries& entries) { entries.fill({}); });
}

// With another password the log-in is another one.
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
  outages.With([&](Entries& entries) {
    const auto found = std::ranges::find(entries, key_, &Entry::key);
    if (found != entries.end() && found->end > VGetMonotonicTime()) kind = found->kind;
  });
  return kind;
}

void RemoteOutage::Set(Kind kind) const {
  constexpr int kMinutes[] = {0, 5, 10};
  const VFileTime end =
      VGetMonotonicTime() + kMinutes[static_cast<size_t>(kind)] * 60 * kFileTimeSecond;
  outages.With([&](Entries& entries) {
    auto entry = std::ranges::find(entries, key_, &Entry::key);
    if (kind == Kind::None) {
      if (entry != entries.end()) *entry = Entry();
      return;
    }
    if (entry == entries.end()) entry = std::ranges::min_element(entries, {}, &Entry::end);
    *entry = {key_, kind, end};
  });
}
