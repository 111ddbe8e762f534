/*
 * Builds the lines and the header of a W3C extended log. FormatW3CLine appends its fields in the
 * order that the #Fields line of FormatW3CHeader names, so the two must change together. Values
 * pass through AppendEscaped, which keeps each within its field. The latest time and address texts
 * are cached per thread, so these caches need no lock.
 */
#include "Library/VUtils/log/W3CLine.h"

#include <charconv>
#include <cwctype>
#include <iterator>
#include <string_view>

#include "Library/VUtils/log/LineTime.h"
#include "Library/VUtils/text/FormatText.h"

static void AppendEscaped(std::wstring& line, std::wstring_view text, const wchar_t* space) {
  for (const wchar_t ch : text) {
    if (ch == L' ') {
      line += space;
    } else if (ch > 32 && ch <= 126 && ch != L'%' && ch != L'"') {
      line += ch;
    } else {
      // Control characters, quotes, percent signs and all that isn't ASCII end up here: a line
      // feed becomes «%0A», a quote «%22».
      line += VFormatText(0, L"%%%1!02X!", ch);
    }
  }
}

// Fields come with the space that follows them: the message is always the last.

static void AppendField(std::wstring& line, std::wstring_view text) {
  // The dash holds the place of an empty value; without it, readers would take the next field for
  // this one.
  if (text.empty()) line += L'-';
  AppendEscaped(line, text, L"%20");
  line += L' ';
}

static void AppendField(std::wstring& line, uint64_t number) {
  // Enough for the largest value, 18446744073709551615, which has 20 digits.
  char digits[20];
  line.append(digits, std::to_chars(digits, std::end(digits), number).ptr) += L' ';
}

namespace {

// The fields of an address. A session logs the same one over and over, so the latest text is kept.
class AddressFields {
 public:
  const std::wstring& Get(const IInternetAddress* address) {
    static const std::wstring none = L"- - ";
    const sockaddr* bytes = nullptr;
    socklen_t size = 0;
    if (!address) return none;
    address->GetSockAddr(&bytes, &size);
    const std::string_view key(reinterpret_cast<const char*>(bytes), size);
    // The key is the raw socket address, port included. An empty one is never looked up: it would
    // equal the initial key_ and return an empty text_, so that two fields would be missing.
    if (key.empty() || key != key_) {
      text_.clear();
      AppendField(text_, address->ToString(false));
      AppendField(text_, address->GetPort());
      key_ = key;
    }
    return text_;
  }

 private:
  std::string key_;
  std::wstring text_;
};

}  // namespace

static std::wstring FormatTimeFields(VTime time) {
  if (!time.GetTime()) return L"- - ";
  return std::wstring(time.Format(L"%Y-%m-%d %H:%M:%S ").c_str());
}

static void AppendBytes(std::wstring& line, uint64_t received, uint64_t sent) {
  AppendField(line, received);
  AppendField(line, sent);
  uint64_t sum;
  // Both counts may fit into 64 bits while their sum doesn't. A wrapped sum would look like a
  // small transfer, so the total is given as unknown.
  if (__builtin_add_overflow(received, sent, &sum)) {
    line += L"- ";
  } else {
    AppendField(line, sum);
  }
}

static std::wstring_view Trim(std::wstring_view text) {
  while (!text.empty() && iswspace(text.front())) text.remove_prefix(1);
  while (!text.empty() && iswspace(text.back())) text.remove_suffix(1);
  return text;
}

std::wstring FormatW3CLine(const VReportMessageDestination& destination, const VLogEvent& event,
                           bool withDateAndTime) {
  static thread_local LineTime times(FormatTimeFields);
  // One cache for each side: in a shared one, differing client and server addresses would displace
  // each other on every line.
  static thread_local AddressFields client, server;
  std::wstring line;
  line.reserve(256);
  if (withDateAndTime) line += times.Get(VTime::FromFileTime(event.GetTime()));
  AppendField(line, destination.GetName());
  AppendField(line, Trim(destination.GetTopicName(event.GetTopic())));  // it may be padded
  if (event.GetSessionId()) {
    AppendField(line, event.GetSessionId());
  } else {
    line += L"- ";
  }
  line += client.Get(event.GetClientAddress());
  AppendField(line, event.GetUserName());
  AppendField(line, event.GetMethod());
  AppendField(line, event.GetUriStem());
  AppendField(line, static_cast<uint32_t>(event.GetStatus()));
  AppendBytes(line, event.GetBytesReceived(), event.GetBytesSent());
  line += server.Get(event.GetServerAddress());
  const VReportMessageParams* report = event.GetReportMessage();
  const std::wstring_view text =
      report ? std::wstring_view(report->GetSingleLineText()) : event.GetMessageText();
  line += L'"';
  // Spaces may stay, since the message stands in quotes; a quote within it is escaped and can't
  // end the field.
  AppendEscaped(line, Trim(text), L" ");
  return line += L"\"\n";
}

std::wstring FormatW3CHeader() {
  std::wstring header = L"#Version: 1.0\n#Date: ";
  header += VTime::Now().Format(L"%Y-%m-%d %H:%M:%S");
  header +=
      L"\n#Fields: date time x-source x-topic x-session c-ip c-port cs-username cs-method"
      L" uri-stem sc-status cs-bytes sc-bytes bytes s-ip s-port x-message\n";
  return header;
}
