/*
 * Keeps a message's identifier, inserts and origin, and turns them into text on request. The
 * template comes from the module or the system, is filled with the inserts, and gives way to a
 * fixed text when that fails. The latest text is cached with the flags and trimming it was made
 * for; a new identifier, module or insert drops it.
 */
#include "Library/VUtils/reports/VReportMessageParams.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "Library/VUtils/reports/FormatMessage.h"
#include "Library/VUtils/text/Encoding.h"

using namespace format_flags;

// Reads each number whole: L"%1 of %12" gives 1, then 12, so the answer is 12. A '%' at the very
// end meets the terminating null and is skipped.
static size_t FindHighestInsertNumber(const std::wstring& text) {
  size_t highest = 0;
  // The character after a '%' never begins an insert of its own: «%%1» is no reference.
  for (size_t at = text.find(L'%'); at != text.npos; at = text.find(L'%', at + 2)) {
    const wchar_t* number = text.c_str() + at + 1;
    if (*number < L'1' || *number > L'9') continue;
    highest = std::max<size_t>(highest, wcstoul(number, nullptr, 10));
  }
  return highest;
}

// A message with fewer inserts than its text refers to shows its placeholders.
static std::wstring FillTemplate(uint32_t flags, const MessageModule& module, uint32_t id,
                                 const VArray<VUnicodeString>& inserts) {
  const std::wstring text = VGetMessageTemplate(&flags, module, id);
  // One missing insert is enough: with two inserts and a %3 in the text, %1 and %2 stay unfilled
  // too.
  if (FindHighestInsertNumber(text) > inserts.GetCount()) flags |= kIgnoreInserts;
  const std::vector<FormatArgument> arguments(inserts.begin(), inserts.end());
  return VFormatTextArgs(flags, text.c_str(), arguments);
}

// Whatever goes wrong, a report has a text.
static std::wstring FormatReport(uint32_t flags, const MessageModule& module, uint32_t id,
                                 const VArray<VUnicodeString>& inserts) {
  if (!(id & kMessageIdBit)) {  // an errno
    try {
      return FillTemplate(flags | kFromSystem, module, id, inserts);
    } catch (const std::exception&) {
    }
  }
  // Also reached by an errno without a system text. The flags went to the first try by value, so
  // kFromSystem isn't set here.
  try {
    return FillTemplate(flags, module, id, inserts);
  } catch (const std::exception&) {
  }
  // kIgnoreInserts must go, or the number wouldn't be filled in. Identifier 31 shows as
  // 0x0000001f.
  return VFormatText(flags & ~kIgnoreInserts,
                     L"Could not retrieve the error text for error code 0x%1!08x!.\n", id);
}

// The line end of a text: a line feed, or the space that stands for it in a single line.
static void RemoveLineEnd(std::wstring& text, uint32_t flags) {
  if (text.ends_with(flags & kSingleLine ? L' ' : L'\n')) text.pop_back();
}

VReportMessageParams::VReportMessageParams(uint32_t id, const MessageModule& module)
    : content_{.id = id, .module = &module} {}

VReportMessageParams::VReportMessageParams(uint32_t id, const char* sourceFile, int sourceLine,
                                           const MessageModule& module)
    : VReportMessageParams(id, module) {
  // "a/b.cpp" becomes "b.cpp". The pointer leads into the caller's string, which must outlive this
  // message and its copies.
  const char* slash = strrchr(sourceFile, '/');
  content_.sourceFile = slash ? slash + 1 : sourceFile;
  content_.sourceLine = sourceLine;
}

VReportMessageParams::VReportMessageParams(VReportMessageParams&& other) noexcept {
  *this = std::move(other);
}

VReportMessageParams& VReportMessageParams::operator=(VReportMessageParams&& other) noexcept {
  // Exchanged, not just moved: a moved-from optional still holds a value, and the identifier would
  // stay behind.
  content_ = std::exchange(other.content_, {});
  cache_ = std::exchange(other.cache_, {});
  textWithSource_ = std::exchange(other.textWithSource_, {});
  return *this;
}

// Module, topic, inserts, source location and extra value return to their defaults too.
void VReportMessageParams::Reset(uint32_t id) {
  *this = VReportMessageParams(id);
}

void VReportMessageParams::CopyFrom(const IReportMessageParams* other) {
  *this = other->GetImplementation();
}

void VReportMessageParams::SetMessageId(uint32_t id) {
  content_.id = id;
  // The cache is matched by flags and trimming only, so it wouldn't notice another identifier.
  cache_.reset();
}

void VReportMessageParams::SetModule(const MessageModule& module) {
  // Kept by address: the module must outlive this message.
  content_.module = &module;
  cache_.reset();
}

// Null adds an empty insert, so that later ones keep their numbers.
void VReportMessageParams::AddInsert(const char* text) {
  // Converted like a file name: bytes that the locale can't decode must not vanish from a report.
  AddInsert(text ? VFileNameFromNative(text) : VUnicodeString());
}

// The other overloads end here with a C string, so a text is cut at its first null character.
void VReportMessageParams::AddInsert(const wchar_t* text) {
  content_.inserts.Add(VUnicodeString(text));
  cache_.reset();
}

void VReportMessageParams::AddMessageInsert(uint32_t id) {
  // The temporary owns the text and lives until the call is over. It looks in the program's
  // messages, whatever module is set here.
  AddInsert(VReportMessageParams(id).GetSingleLineText());
}

void VReportMessageParams::AddFormattedInsert(const wchar_t* format, uint64_t value) {
  AddInsert(VFormatText(0, format, value));
}

void VReportMessageParams::AddPointerInsert(const void* pointer) {
  AddInsert(VFormatText(0, L"%1!p!", pointer));
}

void VReportMessageParams::AddSourceLocationInserts() {
  AddInsert(content_.sourceFile ? content_.sourceFile : "<invalid>");
  AddInsert(std::to_string(content_.sourceLine));
}

const wchar_t* VReportMessageParams::GetText() const {
  return TextWithFlags(0, false);
}
const wchar_t* VReportMessageParams::GetTextTrimmed() const {
  return TextWithFlags(0, true);
}
const wchar_t* VReportMessageParams::GetSingleLineText() const {
  return TextWithFlags(kSingleLine, false);
}
const wchar_t* VReportMessageParams::GetSingleLineTextTrimmed() const {
  return TextWithFlags(kSingleLine, true);
}

const wchar_t* VReportMessageParams::TextWithFlags(uint32_t flags, bool trimmed) const {
  // There is one entry: GetTextTrimmed after GetText replaces the text that the first pointer led
  // to.
  if (!cache_ || cache_->flags != flags || cache_->trimmed != trimmed) {
    std::wstring text = FormatReport(flags, *content_.module, content_.id, content_.inserts);
    if (trimmed) RemoveLineEnd(text, flags);
    cache_ = CachedText{flags, trimmed, std::move(text)};
  }
  return cache_->text.c_str();
}

const wchar_t* VReportMessageParams::GetTextWithSource(uint32_t formatId) const {
  if (!content_.sourceFile) return GetText();
  // The template gets the text as %1, the file as %2 and the line as %3.
  VReportMessageParams whole(formatId);
  whole.AddInsert(GetText());
  whole.AddInsert(content_.sourceFile);
  whole.AddInsert(std::to_string(content_.sourceLine));
  // Kept in a member because the text inside `whole` ends with this call.
  textWithSource_ = whole.GetText();
  return textWithSource_.c_str();
}

std::wstring VReportMessageParams::CopyTextTrimmed(uint32_t width) const {
  return width ? GetSingleLineTextTrimmed() : GetTextTrimmed();
}

size_t VReportMessageParams::GetTextLength() const {
  // In wide characters, without the line end if the latest request was a trimmed one.
  return cache_ ? cache_->text.size() : 0;
}

std::wstring VReportMessageParams::GetMessageTextForId(uint32_t id, const MessageModule& module) {
  std::wstring text = FormatReport(kSingleLine | kIgnoreInserts, module, id, {});
  RemoveLineEnd(text, kSingleLine);
  return text;
}
