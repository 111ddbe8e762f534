#pragma once

#include <array>
#include <chrono>
#include <cstdint>

// What the daemons remember of uploads that have ended. It lies in memory that they share, begins
// as zeros, and is used under its lock. Nobody can tell which files share a row, and so push out
// those of others.
class UploadMemory {
 public:
  using Key = std::array<uint64_t, 2>;
  using Moment = std::chrono::steady_clock::time_point;
  struct Upload {
    Key file, user;
    Moment asked;
  };

  void ChooseSecret();  // before the first use, as often as one likes

  // Of those that had their file whole.
  void NoteEnd(const Upload& upload);
  bool HasEnded(const Key& file, Moment askedAfter);

  // To a later upload, as its client knows from that moment on.
  void NoteLoss(const Upload& upload, Moment known);
  void ForgetLoss(const Upload& upload);
  void ForgetLosses(const Key& file);
  void ForgetLosses(const Key& file, const Key& user);
  // The user has stored the file since: now it is his.
  void ForgetEarlierLosses(const Upload& stored);
  // Whether the user knows of one. It is told once.
  bool TakeLoss(const Key& file, const Key& user);

  // A download was broken off because its file was being written over, and of the older version the
  // client has `size` bytes, or a little less. Whether it may be he who asks for the rest.
  void NoteOldPart(const Key& file, const Key& user, uint64_t size);
  bool IsBehindOldPart(const Key& file, const Key& user, uint64_t offset) const;

 private:
  struct Record {
    Upload upload;
    Moment at;  // which makes the oldest one
  };
  using Row = std::array<Record, 4>;
  using Rows = std::array<Row, 8192>;
  struct OldPart {
    Key file, user;
    uint64_t size;
    Moment at;
  };
  // A file may have many readers.
  using OldParts = std::array<std::array<OldPart, 16>, 2048>;

  auto& GetRow(auto& rows, const Key& file) const;

  Rows ended_, lost_;
  OldParts oldParts_;
  uint64_t secret_;
};
