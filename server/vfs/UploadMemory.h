#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string_view>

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

  // Any other fact about a user, hashed to a mark of its own.
  static Key MakeMark(std::string_view user, std::string_view fact);
  void SetMark(const Key& mark);
  void ClearMark(const Key& mark);
  bool HasMark(const Key& mark, Moment since = {});

 private:
  struct Record {
    Upload upload;
    Moment at;  // which makes the oldest one
  };
  using Row = std::array<Record, 4>;
  using Rows = std::array<Row, 8192>;

  Row& GetRow(Rows& rows, const Key& file) const;

  Rows ended_, lost_, marks_;
  uint64_t secret_;
};
