/*
 * Records uploads under places, arrays with one name hash per slot and zeros behind them, so that
 * a file or all that lies below a folder can be found in the table by comparing numbers. Identify
 * condenses a place into the key by which entries are looked up, so whoever changes an entry's
 * place must renew its file as well. Renames and deletions compare the moment of their request
 * with the one when an entry was opened, to tell whether it had the old file or a newer one.
 */
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <span>
#include <thread>

#include "CommonCrypto/Hasher.h"
#include "server/vfs/UploadTable.h"

using namespace std::chrono_literals;

// Files on other servers, which are known by their places.

UploadTurn::Place UploadTurn::Locate(std::string_view path) {
  // The last slot takes the hash of all that remains, so deep paths still differ: with three
  // slots, "a/b/c/d" would give the hashes of "a", "b" and "c/d". Empty names before that slot use
  // none, so "/a" and "a" are one place.
  Place place = {};
  size_t depth = 0;
  while (!path.empty() && depth < place.size()) {
    const bool isLast = depth + 1 == place.size();
    const std::string_view name = isLast ? path : path.substr(0, path.find('/'));
    if (!name.empty()) place[depth++] = ComputeShortHash(name)[0];
    path.remove_prefix(std::min(name.size() + 1, path.size()));
  }
  return place;
}

UploadTurn::File UploadTurn::Identify(const Place& place) {
  return ComputeShortHash({reinterpret_cast<const char*>(place.data()), sizeof place});
}

// Without the rest, which is 0.
static std::span<const uint64_t> GetUsedPart(const UploadTurn::Place& place) {
  // The span points into `place`, which must outlive it.
  return {place.begin(), std::ranges::find(place, 0u)};
}

// A folder is within itself, and an empty one would hold every place, which is why OnRenamed turns
// empty ones away.
static bool IsWithin(const UploadTurn::Place& place, std::span<const uint64_t> folder) {
  return std::ranges::equal(std::span(place).first(folder.size()), folder);
}

// Waits for opens that other processes have under way in either folder. Gives up silently after
// 2000 pauses, so callers can't rely on all of them having ended.
void UploadTurn::AwaitOpens(const Place& from, const Place& to) {
  constexpr auto kPause = 1ms, kLongestWait = 2000ms;
  const auto isAwaited = [&](Entry& entry) {
    return entry.opened == Entry::kNotOpened && entry.process != getpid() &&
           (IsWithin(entry.place, GetUsedPart(from)) || IsWithin(entry.place, GetUsedPart(to))) &&
           entry.IsAlive();
  };
  for (auto waited = 0ms; waited < kLongestWait; waited += kPause) {
    // The Access ends with this statement and so isn't held during the pause.
    if (const Access table; !table || std::ranges::none_of(table->GetEntries(), isAwaited)) return;
    std::this_thread::sleep_for(kPause);
  }
}

void UploadTurn::OnRenamed(const Place& from, const Place& to, Moment sent) {
  const auto source = GetUsedPart(from), target = GetUsedPart(to);
  const Access table;
  if (!table || source.empty() || target.empty()) return;
  for (Entry& entry : table->GetEntries()) {
    // An open that is under way may reach what has the name afterwards.
    if (entry.opened == Entry::kNotOpened) continue;
    // A rename of "a/b" to "x" turns "a/b/c" into "x/c": the target's hashes come first, then what
    // followed the source's. The minimum keeps the copy inside the array when the target is deeper
    // than the source.
    if (IsWithin(entry.place, source)) {
      Place moved = {};
      const auto end = std::ranges::copy(target, moved.begin()).out;
      const auto rest = std::span(entry.place).subspan(source.size());
      std::copy_n(rest.begin(), std::min<size_t>(rest.size(), moved.end() - end), end);
      entry.place = moved;
      entry.file = Identify(moved);
      // An entry that had the target's name before the request was sent has lost its file to the
      // renamed one. A later open may already have reached the new file, so it stays.
      table->Use(entry);
    } else if (IsWithin(entry.place, target) && entry.opened < sent) {
      table.TakeFileFrom(entry);
    }
  }
}

void UploadTurn::OnDeleted(const Place& place, Moment sent) {
  const Access table;
  if (!table) return;
  for (Entry& entry : table->GetEntries()) {
    // Only the very place counts here, not what lies below it.
    if (entry.place == place && entry.opened < sent) table.TakeFileFrom(entry);
  }
}

bool UploadTurn::IsBeingSent(const IUser& user, const Place& place) {
  const File name = ComputeShortHash(VString(user.GetUserName()));
  const Access table;
  return table && std::ranges::any_of(table->GetEntriesOf(Identify(place)), [&name](Entry& entry) {
           return entry.user == name && (entry.underWay > 0 || entry.isDeleting) && entry.IsAlive();
         });
}

bool UploadTurn::HasLostFile() const {
  return entry_ && entry_->file[0] == 0;
}

Status UploadTurn::EnterOnServer(const Place& place, const Claim& claim) {
  return Enter(Identify(place), place, claim);
}
