#pragma once

#include "httpsd/methods/ListingFormat.h"
#include "httpsd/methods/RequestProcessor.h"
#include "server/vfs/DirectoryReader.h"

// GET and HEAD: a file or one range of it, the listing of a directory, or a file that needs no
// log-in, such as a page of the browser client. No more is read than the connection takes.
class GetProcessor final : public RequestProcessor {
 public:
  explicit GetProcessor(IRequestProcessorSink& sink) : RequestProcessor(sink) {}

  void ContinueResponse() override;
  void End() override;

 private:
  static constexpr char kSpeedTestPage[] = "/.config/speed-test.html";

  // ---- Choosing the answer. ----
  bool NeedsAuthorization(const std::string& path) override;
  void ProcessData(HttpData& data) override;
  bool IsHead() const { return !sink_.IsBodyAllowed(); }
  std::optional<std::string> FindAnonymousPath(const std::string& path) const;
  bool WantsPage() const;       // false if a script of that page asks, with "?data"
  bool HasCredentials() const;  // whether the client has sent any, right or wrong
  bool OpenAnonymousFile();     // false after a refusal was sent
  void OpenFile();
  Status OpenSpeedTest();
  void SendOpenFailure(const Status& failure);
  void SendUnauthorizedPage();
  void BeginAnswer();
  void AnswerHeadRequest(HttpPacket packet);

  // ---- Files. ----
  void BeginFile();
  bool ChooseRange();  // false after a refusal was sent
  void SendRangeNotSatisfiable();
  HttpPacket CreateFilePacket();
  void ReadWhole(IFileHandle& file);      // called while Open runs; for a small file
  IBuffer* ReadBlock(IFileHandle& file);  // reads from next_ on; null after a failure
  void SendBlocks();

  // ---- Directories. ----
  void BeginListing();
  void SendEntries();
  void AddEntry(const DirectoryEntry& entry);

  std::optional<std::string> anonymousPath_;  // set if a file that needs no log-in answers
  bool hasBegun_ = false;
  SSH2::SftpAttrib attributes_;

  bool isPartial_ = false;
  bool hasShrunk_ = false;
  uint64_t next_ = 0, end_ = 0, blockSize_ = 0;
  // These buffers take turns: each has been sent before it is used again.
  VUnknownPointer<IBuffer> blocks_[IRequestProcessorSink::kMostWritesInFlight];
  size_t blockCount_ = 0;
  const IBuffer* smallBody_ = nullptr;  // a small file or range, which goes out with the head

  std::optional<DirectoryReader> directory_;
  const ListingFormat* format_ = nullptr;
  std::string chunk_;
};
