#include "httpsd/forms/MultipartFormDataProcessor.h"

#include <algorithm>
#include <cstring>

#include "httpsd/forms/FormMessages.h"
#include "httpsd/message/HttpMessages.h"

using Kind = MultipartFormDataProcessor::Step::Kind;

static constexpr std::string_view kLineEnd = "\r\n", kDashes = "--";
// Limits the blanks after a delimiter, which are buffered until the line ends.
static constexpr size_t kLongestPadding = 1024;

MultipartFormDataProcessor::MultipartFormDataProcessor(IReportingSink& sink,
                                                       std::string_view boundary)
    : sink_(sink),
      delimiter_(std::string(kLineEnd).append(kDashes).append(boundary)),
      headers_(sink, HttpHeaders::Kind::Part) {}

MultipartFormDataProcessor::Step MultipartFormDataProcessor::Next(HttpData& data) {
  Outcome step;
  while (!step) {
    switch (state_) {
      case State::Start:
        step = ReadStart(data);
        break;
      case State::Preamble:
      case State::Content:
        step = ReadToDelimiter(data);
        break;
      case State::DelimiterTail:
        step = ReadDelimiterTail(data);
        break;
      case State::Headers:
        step = ReadHeaders(data);
        break;
      case State::Epilogue:
        data.Skip(data.Peek().size());
        return {data.IsBodyConsumed() ? Kind::BodyEnds : Kind::Wait};
      case State::Malformed:
        return {Kind::Wait};
    }
  }
  return *step;
}

// The first delimiter needs no line end before it.
MultipartFormDataProcessor::Outcome MultipartFormDataProcessor::ReadStart(HttpData& data) {
  const std::string_view first = std::string_view(delimiter_).substr(kLineEnd.size());
  if (data.Peek().starts_with(first)) {
    data.Skip(first.size());
    state_ = State::DelimiterTail;
  } else if (first.starts_with(data.Peek())) {
    return WaitForMore(data);
  } else {
    state_ = State::Preamble;
  }
  return {};
}

MultipartFormDataProcessor::Outcome MultipartFormDataProcessor::ReadToDelimiter(HttpData& data) {
  const bool isContent = state_ == State::Content;
  if (const size_t length = FindDelimiter(data.Peek())) {
    if (isContent) return Step{Kind::Content, length};
    data.Skip(length);
  }
  if (data.Peek().size() < delimiter_.size()) return WaitForMore(data);
  data.Skip(delimiter_.size());
  state_ = State::DelimiterTail;
  return isContent ? Outcome(Step{Kind::PartEnds}) : Outcome();
}

// Returns how many bytes come before the delimiter, or before what may be its beginning at the end
// of `bytes`.
size_t MultipartFormDataProcessor::FindDelimiter(std::string_view bytes) const {
  if (bytes.size() >= delimiter_.size()) {
    const void* found = memmem(bytes.data(), bytes.size(), delimiter_.data(), delimiter_.size());
    if (found) return static_cast<size_t>(static_cast<const char*>(found) - bytes.data());
  }
  size_t start = bytes.size() - std::min(bytes.size(), delimiter_.size());
  while (!delimiter_.starts_with(bytes.substr(start))) ++start;
  return start;
}

// After a delimiter come "--" if it is the last one, then any blanks, then a line end. At the end
// of the body, that line end may be missing.
MultipartFormDataProcessor::Outcome MultipartFormDataProcessor::ReadDelimiterTail(HttpData& data) {
  const std::string_view bytes = data.Peek();
  if (bytes == kDashes.substr(0, 1)) return WaitForMore(data);
  const bool isLast = bytes.starts_with(kDashes);
  const size_t end =
      std::min(bytes.find_first_not_of(" \t", isLast ? kDashes.size() : 0), bytes.size());
  if (end > kLongestPadding) return ReportMalformed(msg::BoundaryTailMalformed);

  const std::string_view rest = bytes.substr(end);
  if (rest.starts_with(kLineEnd)) {
    data.Skip(end + kLineEnd.size());
  } else if (!kLineEnd.starts_with(rest)) {
    return ReportMalformed(msg::BoundaryTailMalformed);
  } else if (!isLast || !rest.empty() || !data.IsBodyReceived()) {
    return WaitForMore(data);
  }
  headers_.Clear();
  state_ = isLast ? State::Epilogue : State::Headers;
  return {};
}

MultipartFormDataProcessor::Outcome MultipartFormDataProcessor::ReadHeaders(HttpData& data) {
  data.Skip(headers_.Read(data.Peek()));
  if (headers_.IsMalformed()) {
    state_ = State::Malformed;
    return {};
  }
  if (!headers_.IsComplete()) return WaitForMore(data);
  const auto name = headers_.GetContentDispositionParameter("name");
  if (!name) return ReportMalformed(msg::PartHasNoName);
  partName_ = *name;
  state_ = State::Content;
  return Step{Kind::PartBegins};
}

MultipartFormDataProcessor::Step MultipartFormDataProcessor::WaitForMore(const HttpData& data) {
  return data.IsBodyReceived() ? ReportMalformed(msg::ClosingBoundaryMissing) : Step{Kind::Wait};
}

MultipartFormDataProcessor::Step MultipartFormDataProcessor::ReportMalformed(uint32_t cause) {
  state_ = State::Malformed;
  sink_.LogAndSendError(MakeMessage(msg::MultipartMalformed, VReportMessageParams(cause)),
                        kMalformedTitle);
  return {Kind::Wait};
}
