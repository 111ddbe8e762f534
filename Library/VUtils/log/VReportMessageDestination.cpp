/*
 * Gives log destinations their shared parts: the table of topics, the way to the fallback and the
 * cleaning of text. A derived class can implement ReportMessage through ReportAsLogEvent, which
 * calls its LogEvent, so LogEvent must not lead back there.
 */
#include "Library/VUtils/log/VReportMessageDestination.h"

#include <algorithm>
#include <cwchar>

VReportMessageDestination::VReportMessageDestination(const wchar_t* name,
                                                     VReportMessageDestination* fallback)
    : name_(name), fallback_(VUnknownPointer<VReportMessageDestination>::Retain(fallback)) {
  // Destinations write only listed topics, so without this one the fallback would skip reports of
  // failures. A name it already has for the topic is kept.
  if (fallback && !fallback->HasTopic(topic::kError)) fallback->AddTopic(topic::kError, L"Severe");
}

void VReportMessageDestination::AddTopic(int32_t topic, const wchar_t* name) {
  topics_.push_back({topic, name});
}

// The first entry wins if a number was added twice. The pointer, like the name that GetTopicName
// returns, is good only until the table changes.
const VReportMessageDestination::Topic* VReportMessageDestination::FindTopic(int32_t topic) const {
  const auto found = std::find_if(topics_.begin(), topics_.end(),
                                  [topic](const Topic& entry) { return entry.number == topic; });
  return found == topics_.end() ? nullptr : &*found;
}

bool VReportMessageDestination::HasTopic(int32_t topic) const {
  return FindTopic(topic) != nullptr;
}

const wchar_t* VReportMessageDestination::GetTopicName(int32_t topic) const {
  const Topic* entry = FindTopic(topic);
  return entry ? entry->name.c_str() : L"Unknown";
}

// Reports of sessions begin with «00042: »: the number in five digits, or more if it needs them.
static uint32_t FindSessionId(const wchar_t* text) {
  const size_t digits = wcsspn(text, L"0123456789");
  // Zero stands for no session. «00042: » gives 42 and «123456: » gives 123456, but «404: » has
  // too few digits and gives 0.
  if (digits < 5 || text[digits] != L':') return 0;
  return static_cast<uint32_t>(wcstoul(text, nullptr, 10));
}

void VReportMessageDestination::ReportAsLogEvent(const IReportMessageParams& message) {
  VLogEvent event(message.GetTopic());
  event.SetReportMessage(message);
  event.SetSessionId(FindSessionId(message.GetSingleLineText()));
  LogEvent(event);
}

void VReportMessageDestination::ReportToFallback(int32_t topic, VReportMessageParams message) {
  if (!fallback_) return;
  message.SetTopic(topic);
  fallback_->ReportMessage(message);
}

// Whether the character hides or moves what stands beside it, also on terminals that support
// right-to-left text.
static bool IsControl(wchar_t c) {
  const bool isOfLatin1 = (c < 0x20 && c != L'\n' && c != L'\t') || (c >= 0x7F && c < 0xA0);
  // In Unicode these are the line and paragraph separators, then the embeddings, overrides and
  // isolates that change the direction of text.
  return isOfLatin1 || (c >= 0x2028 && c <= 0x202E) || (c >= 0x2066 && c <= 0x2069);
}

std::wstring VReportMessageDestination::MakeRecordText(std::wstring_view text,
                                                       const wchar_t* indent) {
  std::wstring record;
  record.reserve(text.size());
  // With a tab as indent, "a\r\nb\r\n" becomes "a\n\tb\n": a line feed at the very end gets no
  // indent, as no line follows. A carriage return without a line feed after it becomes a dot.
  for (size_t i = 0; i < text.size(); ++i) {
    const wchar_t c = text[i];
    if (c == L'\r' && text.substr(i + 1).starts_with(L'\n')) continue;
    record += IsControl(c) ? L'.' : c;
    if (c == L'\n' && i + 1 < text.size()) record += indent;
  }
  return record;
}
