#pragma once

#include "httpsd/message/HttpData.h"
#include "httpsd/methods/IRequestProcessorSink.h"
#include "server/vfs/FileSystemHandle.h"

// Carries out one request, and gives it one answer. The derived classes do so for the methods of
// HTTP, and for the forms of the browser client.
class RequestProcessor : public VUnknown<IUnknown> {
 public:
  // Called once the head is there, and again whenever more of the body has come. The work begins
  // when the request is authorized, or at once if it needs no log-in.
  void Process(const std::string& path, HttpData& data);
  // Like Process, for a request that is authorized already.
  void ProcessAuthorized(const std::string& path, HttpData& data);
  // Called when a buffer has been sent: there may be room for more of a long answer.
  virtual void ContinueResponse() {}
  // Called when the request has been answered or the connection has ended. The processor then does
  // nothing more. If its file is still open, the transfer is recorded as failed; after a success,
  // Finish has closed the file.
  virtual void End();
  bool HasEnded() const { return hasEnded_; }

  // These add headers to the answer. An error is sent without them.
  void AddResponseHeader(std::string name, std::string value);
  void AddCookie(std::string_view name, std::string_view value);
  void AddTokenCookie(std::string_view token);
  void ClearTokenCookie() { AddTokenCookie({}); }

 protected:
  explicit RequestProcessor(IRequestProcessorSink& sink) : sink_(sink) {}

  virtual bool IsPathValid(std::string_view path) const;
  virtual bool NeedsAuthorization(const std::string& /*pathFromClient*/) { return true; }
  virtual void ProcessData(HttpData& data) = 0;

  VirtualFileSystem& GetFiles() const { return sink_.GetVirtualFileSystem(); }
  std::wstring GetUserName() const;  // for the log and the browser client
  // The header "Depth": 0 or 1, or nothing for «infinity», which is the default.
  std::optional<int> GetDepth() const;

  // ---- Answering. ----
  HttpPacket CreateResponsePacket(HttpStatus status, bool allowInlineStyles = false);
  void SendContinue(HttpData& data);     // sends a 100 if the client waits for it
  void SendResponse(HttpPacket packet);  // and calls Finish
  void SendEmptyResponse(HttpStatus status, const std::string& entityTag = {});
  void SendChunk(std::string_view text);  // an empty chunk ends the body; then call Finish
  void Finish();                          // closes the handle as a success, and ends the request
  // Closes the connection in the middle of an answer. After the head, only that can tell the client
  // of a failure.
  void BreakOff();

  // ---- The file or directory that the request works on. ----
  // Checks the request's conditions, such as "If-Match". To be called before a change. If it
  // returns false, the client has got an error.
  bool CheckConditions();
  void SendPreconditionFailed();
  // Checks the request's conditions itself, and fails with msg::ConditionNotMet if they aren't met.
  // For `isAllOrNothing`, see OpenRequest.
  Status OpenForWriting(const std::string& path, uint32_t openFlags, bool isAllOrNothing);
  // Writes up to `count` of the next bytes of `data`, and takes them from it, also after a failure.
  Status WriteDataToFile(HttpData& data, size_t count, uint64_t& offset);
  // `reason` tells why the transfer has failed, and is 0 if it hasn't. An upload has succeeded only
  // if the close succeeds, too.
  Status CloseHandle(uint32_t reason = 0);

  IRequestProcessorSink& sink_;
  std::string path_;  // the client's, in the form that VirtualFileSystem takes
  HandlePointer handle_;

 private:
  bool CheckPath(const std::string& path);

  std::vector<std::pair<std::string, std::string>> pendingHeaders_;
  bool hasBegun_ = false;
  bool hasEnded_ = false;
};

using ProcessorPointer = VUnknownPointer<RequestProcessor>;
