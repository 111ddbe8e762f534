/*
 * Feeds text through the HTTP parser in pieces and records the outcome as a string. Read fills the
 * parser's buffer, then ReadRequest goes as far as the bytes allow and keeps its place in the
 * members between calls. Errors come back through SendErrorResponse, and one that asks to close
 * ends the reading. A derived class can inspect whole requests in OnRequest.
 */
#pragma once

#include "httpsd/message/ErrorResponse.h"
#include "httpsd/message/HttpData.h"

// Reads HTTP requests as a connection does, and tells what came of them: «GET / HTTP/1.1[body]» for
// each whole one, «<400 close>» for each error.
class RequestReader : public IReportingSink {
 public:
  virtual ~RequestReader() = default;

  // In reads of `piece` bytes.
  std::string Read(std::string_view input, size_t piece = SIZE_MAX) {
    // Once an error has closed the connection, the rest of the input is ignored.
    while (!input.empty() && !isClosed_) {
      const auto buffer = data_.GetReadBuffer();
      const size_t count =
          input.copy(static_cast<char*>(buffer->GetData()), std::min(piece, buffer->GetCapacity()));
      input.remove_prefix(count);
      data_.AddRead(count);
      // One read may hold several requests, so this goes on until more bytes are needed.
      while (ReadRequest()) {
      }
    }
    // The story covers earlier calls of Read as well.
    return story_;
  }

  bool IsBodyAllowed() const override { return true; }
  bool IsBrowser() const override { return false; }
  bool GetsBasicChallenge() const override { return true; }
  bool IsSecure() const override { return true; }
  std::optional<std::string> ReadIndexPage() override { return std::nullopt; }
  uint32_t GetSessionId() const override { return 7; }
  int GetDebugLevel() const override { return 5; }
  void LogReport(const IReportMessageParams& message, int32_t) override {
    log += message.GetText();
  }
  void SendErrorResponse(const ErrorResponse& response) override {
    if (isClosed_) return;
    isClosed_ = response.IsCloseRequested();
    story_ += "<" + std::to_string(response.GetPacket(*this).GetStatus().code) +
              (isClosed_ ? " close>" : ">");
  }

  std::wstring log;

 protected:
  virtual void OnRequest(const std::string& /*line*/, const HttpHeaders&,
                         const std::string& /*body*/) {}

 private:
  bool ReadRequest() {
    // A line from an earlier read is kept, so that parsing resumes at the headers.
    if (isClosed_ || (!line_ && !(line_ = data_.ReadRequestLine()))) return false;
    if (!headers_.IsComplete()) {
      data_.Skip(headers_.Read(data_.Peek()));
      // Reading the headers may itself have reported an error that closes.
      if (!headers_.IsComplete() || isClosed_) return false;
      data_.PrepareBody();
    }
    body_ += data_.Peek();
    if (!data_.DiscardBody()) return false;

    OnRequest(*line_, headers_, body_);
    // Empties body_ for the next request. One without a body adds «[]» after its line.
    story_ += *line_ + "[" + std::exchange(body_, {}) + "]";
    line_.reset();
    headers_.Clear();
    data_.Reset();
    return true;
  }

  // Must come before data_, which is built with a reference to it.
  HttpHeaders headers_{*this, HttpHeaders::Kind::Request};
  HttpData data_{*this, headers_};
  std::optional<std::string> line_;
  std::string body_, story_;
  bool isClosed_ = false;
};
