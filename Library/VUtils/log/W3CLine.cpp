#include "Library/VUtils/log/W3CLine.h"

#include <string_view>

#include "Library/VUtils/text/FormatText.h"

static std::wstring EscapeW3CText(std::wstring_view text) {
  std::wstring escaped;
  for (const wchar_t ch : text) {
    if (ch >= 32 && ch <= 126 && ch != L'%' && ch != L'"') {
      escaped += ch;
    } else {
      escaped += VFormatText(0, L"%%%1!02X!", ch);
    }
  }
  return escaped;
}

// Fields come with the space that follows them: the message is always the last.

static std::wstring Field(std::wstring_view text) {
  if (text.empty()) return L"- ";
  std::wstring field;
  for (const wchar_t ch : EscapeW3CText(text)) {
    if (ch == L' ') {
      field += L"%20";
    } else {
      field += ch;
    }
  }
  return field + L' ';
}

static std::wstring Field(uint64_t number) {
  return std::to_wstring(number) + L' ';
}

static std::wstring AddressFields(const IInternetAddress* address) {
  if (!address) return L"- - ";
  return Field(address->ToString(false)) + Field(address->GetPort());
}

static std::wstring TimeFields(VTime time) {
  return time.GetTime() ? Field(time.Format(L"%Y-%m-%d")) + Field(time.Format(L"%H:%M:%S"))
                        : L"- - ";
}

static std::wstring TopicField(const wchar_t* name) {
  VUnicodeString trimmed(name);  // names may be padded to one width
  trimmed.TrimRight();
  return Field(trimmed);
}

static std::wstring ByteFields(uint64_t received, uint64_t sent) {
  uint64_t sum;
  const bool overflows = __builtin_add_overflow(received, sent, &sum);
  return Field(received) + Field(sent) + (overflows ? L"- " : Field(sum));
}

static std::wstring MessageField(const VLogEvent& event) {
  const VReportMessageParams* report = event.GetReportMessage();
  VUnicodeString text(report ? report->GetSingleLineText() : event.GetMessageText().c_str());
  text.Trim();
  return L'"' + EscapeW3CText(text) + L'"';
}

std::wstring FormatW3CLine(const VReportMessageDestination& destination, const VLogEvent& event,
                           bool withDateAndTime) {
  std::wstring line;
  if (withDateAndTime) line += TimeFields(VTime::FromFileTime(event.GetTime()));
  line += Field(destination.GetName());
  line += TopicField(destination.GetTopicName(event.GetTopic()));
  line += event.GetSessionId() ? Field(event.GetSessionId()) : L"- ";
  line += AddressFields(event.GetClientAddress());
  line += Field(event.GetUserName());
  line += Field(event.GetMethod());
  line += Field(event.GetUriStem());
  line += Field(static_cast<uint32_t>(event.GetStatus()));
  line += ByteFields(event.GetBytesReceived(), event.GetBytesSent());
  line += AddressFields(event.GetServerAddress());
  line += MessageField(event);
  return line + L'\n';
}

std::wstring FormatW3CHeader() {
  std::wstring header = L"#Version: 1.0\n#Date: ";
  header += VTime::Now().Format(L"%Y-%m-%d %H:%M:%S");
  header +=
      L"\n#Fields: date time x-source x-topic x-session c-ip c-port cs-username cs-method"
      L" uri-stem sc-status cs-bytes sc-bytes bytes s-ip s-port x-message\n";
  return header;
}
