/*
 * Keeps three fixed tables of short records: uploads that have ended, losses that a user is still
 * to hear of, and marks. A keyed hash picks a row of four, and a search goes through that row
 * alone. A new record replaces its own predecessor or else the oldest in the row, so nothing
 * grows, but a record may be pushed out early.
 */
#include "server/vfs/UploadMemory.h"

#include <sys/random.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "CommonCrypto/Hasher.h"

using namespace std::chrono_literals;

void UploadMemory::ChooseSecret() {
  // If no random bytes are ready, the secret stays 0 and the next call tries again. Once set it
  // must not change, or GetRow would look for stored records in other rows.
  if (secret_ == 0) (void)!getrandom(&secret_, sizeof secret_, GRND_NONBLOCK);
}

UploadMemory::Row& UploadMemory::GetRow(Rows& rows, const Key& file) const {
  const uint64_t text[] = {secret_, file[0], file[1]};
  const std::string_view bytes(reinterpret_cast<const char*>(text), sizeof text);
  return rows[ComputeShortHash(bytes)[0] % rows.size()];
}

// An emptied record has the clock's starting point as its moment, so it is taken before a used
// one.
static auto& FindOldest(auto& row) {
  return *std::ranges::min_element(row, {}, [](const auto& record) { return record.at; });
}

void UploadMemory::NoteEnd(const Upload& upload) {
  Row& row = GetRow(ended_, upload.file);
  // `at` repeats `asked` here, so a full row gives up the upload that was asked for first. With 5
  // s on record for this file and user, a call for 3 s changes nothing.
  const auto own = std::ranges::find_if(row, [&](const Record& record) {
    return record.upload.file == upload.file && record.upload.user == upload.user;
  });
  // One that was asked for earlier may take longer.
  if (own != row.end() && own->at > upload.asked) return;
  (own != row.end() ? *own : FindOldest(row)) = {upload, upload.asked};
}

bool UploadMemory::HasEnded(const Key& file, Moment askedAfter) {
  return std::ranges::any_of(GetRow(ended_, file), [&](const Record& record) {
    return record.upload.file == file && record.upload.asked > askedAfter;
  });
}

static bool IsSame(const UploadMemory::Upload& one, const UploadMemory::Upload& other) {
  return one.file == other.file && one.user == other.user && one.asked == other.asked;
}

// `known` may lie ahead: Replace passes a moment one second from now, and TakeLoss says nothing
// until then.
void UploadMemory::NoteLoss(const Upload& upload, Moment known) {
  Row& row = GetRow(lost_, upload.file);
  const auto own = std::ranges::find_if(
      row, [&](const Record& record) { return IsSame(record.upload, upload); });
  (own != row.end() ? *own : FindOldest(row)) = {upload, known};
}

void UploadMemory::ForgetLoss(const Upload& upload) {
  for (Record& record : GetRow(lost_, upload.file)) {
    if (IsSame(record.upload, upload)) record = {};
  }
}

void UploadMemory::ForgetLosses(const Key& file) {
  for (Record& record : GetRow(lost_, file)) {
    if (record.upload.file == file) record = {};
  }
}

void UploadMemory::ForgetLosses(const Key& file, const Key& user) {
  for (Record& record : GetRow(lost_, file)) {
    if (record.upload.file == file && record.upload.user == user) record = {};
  }
}

void UploadMemory::ForgetEarlierLosses(const Upload& stored) {
  for (Record& record : GetRow(lost_, stored.file)) {
    const bool isHis = record.upload.file == stored.file && record.upload.user == stored.user;
    if (isHis && record.at < stored.asked) record = {};
  }
}

bool UploadMemory::TakeLoss(const Key& file, const Key& user) {
  const Moment now = Moment::clock::now();
  Row& row = GetRow(lost_, file);
  const auto isHis = [&](const Record& record) {
    return record.upload.file == file && record.upload.user == user;
  };
  const bool isKnown = std::ranges::any_of(row, [&](const Record& record) {
    return isHis(record) && record.at > now - 10min && record.at <= now;
  });
  if (!isKnown) return false;
  // Clears all his records of the file, also those whose moment is still to come.
  for (Record& record : row) {
    if (isHis(record)) record = {};
  }
  return true;
}

UploadMemory::Key UploadMemory::MakeMark(std::string_view user, std::string_view fact) {
  return ComputeShortHash(std::string(user).append("/").append(fact));
}

void UploadMemory::SetMark(const Key& mark) {
  // Otherwise a mark that is set twice would take up two of the row's four records.
  ClearMark(mark);
  FindOldest(GetRow(marks_, mark)) = {{mark, {}, {}}, Moment::clock::now()};
}

void UploadMemory::ClearMark(const Key& mark) {
  for (Record& record : GetRow(marks_, mark)) {
    if (record.upload.file == mark) record = {};
  }
}

bool UploadMemory::HasMark(const Key& mark, Moment since) {
  return std::ranges::any_of(GetRow(marks_, mark), [&](const Record& record) {
    return record.upload.file == mark && record.at >= since;
  });
}
