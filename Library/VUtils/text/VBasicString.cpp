/*
 * Implements one reference-counted, copy-on-write string for narrow and wide characters. Copies
 * share a buffer; PrepareWrite gives a string its own one with enough room, and the editing
 * methods go through it or Reallocate before they touch characters. SetLength then closes the text
 * with a NUL, which c_str and the searches rely on. The mode lives in the buffer, so it travels
 * with shared text, and Release wipes a secure buffer before freeing it. A pointer from c_str or
 * GetBuffer should be fetched again after a change, because the buffer may have been replaced.
 */
#include "Library/VUtils/text/VBasicString.h"

#include <algorithm>
#include <cctype>
#include <cstddef>
#include <cstring>
#include <cwchar>
#include <cwctype>
#include <functional>
#include <limits>
#include <new>
#include <stdexcept>
#include <utility>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/FormatText.h"
#include "Library/VUtils/text/IsSpace.h"
#include "Library/VUtils/text/NumberText.h"

// What the C library names differently for each width.
static int CompareUpTo(const char* a, const char* b, size_t n) {
  return strncmp(a, b, n);
}
static int CompareUpTo(const wchar_t* a, const wchar_t* b, size_t n) {
  return wcsncmp(a, b, n);
}
static int CompareNoCaseUpTo(const char* a, const char* b, size_t n) {
  return strncasecmp(a, b, n);
}
static int CompareNoCaseUpTo(const wchar_t* a, const wchar_t* b, size_t n) {
  return wcsncasecmp(a, b, n);
}

static char ToUpper(char ch) {
  // toupper takes the value of an unsigned char; where char is signed, a byte such as 0xE9 would
  // be negative without the cast.
  return static_cast<char>(toupper(static_cast<uint8_t>(ch)));
}
static wchar_t ToUpper(wchar_t ch) {
  return static_cast<wchar_t>(towupper(ch));
}
static char ToLower(char ch) {
  return static_cast<char>(tolower(static_cast<uint8_t>(ch)));
}
static wchar_t ToLower(wchar_t ch) {
  return static_cast<wchar_t>(towlower(ch));
}

// The count must equal what Convert then writes for the same text, since callers size the buffer
// by it.
static size_t CountConverted(const char* text, size_t length) {
  return VCountFromLocale(text, length);
}
static size_t CountConverted(const wchar_t* text, size_t length) {
  return VCountToLocale(text, length);
}
static void Convert(wchar_t* out, size_t count, const char* text, size_t length) {
  VConvertFromLocale(out, count, text, length);
}
static void Convert(char* out, size_t count, const wchar_t* text, size_t length) {
  VConvertToLocale(out, count, text, length);
}

template <class C>
static size_t LengthOf(const C* text) {
  return text ? std::char_traits<C>::length(text) : 0;
}

static void CheckIndex(bool valid) {
  if (!valid) throw std::out_of_range("VString");
}

// ---- Buffers ----

// Always with two references, so that a string that is to be written copies its buffer first.
template <class C>
constinit typename VBasicString<C>::StringBuffer VBasicString<C>::empty_[] = {
    {0, 0, StringMode::Normal, 2, {}}, {0, 0, StringMode::Secure, 2, {}}};

template <class C>
auto VBasicString<C>::EmptyBuffer(StringMode mode) noexcept -> StringBuffer* {
  return &empty_[mode == StringMode::Secure];
}

template <class C>
auto VBasicString<C>::Share(StringBuffer* buffer) noexcept -> StringBuffer* {
  // The static empty buffers stay out of the count, so their 2 references hold however many
  // strings use them.
  if (buffer != &empty_[0] && buffer != &empty_[1]) ++buffer->references;
  return buffer;
}

template <class C>
void VBasicString<C>::Release(StringBuffer* buffer) noexcept {
  if (buffer == &empty_[0] || buffer == &empty_[1]) return;
  // The result of the atomic decrement itself decides who frees: of several threads releasing at
  // once, just one sees 0.
  if (--buffer->references > 0) return;
  if (buffer->mode == StringMode::Secure) {
    // Clears the header and the full capacity rather than the present length, since longer earlier
    // text may still lie behind the NUL. A plain memset right before the memory is freed could be
    // optimised away.
    explicit_bzero(static_cast<void*>(buffer), sizeof(StringBuffer) + buffer->capacity * sizeof(C));
  }
  ::operator delete(buffer);
}

template <class C>
auto VBasicString<C>::Allocate(size_t capacity, StringMode mode) -> StringBuffer* {
  // Keeps the size computed below from overflowing. The text[1] inside StringBuffer already
  // supplies the closing NUL, so the capacity isn't raised by one.
  if (capacity > std::numeric_limits<ptrdiff_t>::max() / sizeof(C) - sizeof(StringBuffer)) {
    throw std::bad_alloc();
  }
  void* block = ::operator new(sizeof(StringBuffer) + capacity * sizeof(C));
  return new (block) StringBuffer{capacity, 0, mode, 1, {}};
}

// Moves the text into a new buffer of exactly this capacity, in the same mode, and drops what
// doesn't fit: 5 characters put into a capacity of 3 keep the first 3. The old buffer is released
// last, because the copy reads from it; if Allocate throws, the string is unchanged.
template <class C>
void VBasicString<C>::Reallocate(size_t capacity) {
  StringBuffer* fresh = Allocate(capacity, GetMode());
  fresh->length = std::min(capacity, length());
  std::copy_n(c_str(), fresh->length, fresh->text);
  fresh->text[fresh->length] = 0;
  Release(std::exchange(buffer_, fresh));
}

// A buffer is written in place when it is large enough and has one reference. Otherwise it is
// replaced, with room for 2 * n when a growing text ran out, else for exactly n: adding 1
// character to a full buffer of 5 gives room for 12. A replacement keeps at most n characters, so
// pass length() or more to keep the whole text.
template <class C>
C* VBasicString<C>::PrepareWrite(size_t n, Room room) {
  const bool grow = buffer_->capacity < n;
  const bool shared = buffer_->references > 1;
  if (grow || shared) Reallocate(grow && room == Room::Growing ? 2 * n : n);
  return buffer_->text;
}

// Moves the text from `index` on up by n characters, which the caller fills.
template <class C>
C* VBasicString<C>::OpenGap(size_t index, size_t n) {
  const size_t rest = length() - index + 1;  // the closing NUL moves along
  C* gap = PrepareWrite(length() + n, Room::Growing) + index;
  // The ranges may overlap, hence move. With "abcd", index 1 and n 2, rest is 4, and "bcd" with
  // its NUL goes from 1 to 3.
  std::char_traits<C>::move(gap + n, gap, rest);
  buffer_->length += n;
  return gap;
}

template <class C>
bool VBasicString<C>::Holds(const C* text) const {
  return std::less_equal<>()(c_str(), text) && std::less_equal<>()(text, c_str() + length());
}

// ---- Construction and assignment ----

template <class C>
VBasicString<C>::VBasicString() noexcept : buffer_(EmptyBuffer(StringMode::Normal)) {}

template <class C>
VBasicString<C>::VBasicString(const VBasicString& other) noexcept : buffer_(Share(other.buffer_)) {}

template <class C>
VBasicString<C>::VBasicString(VBasicString&& other) noexcept
    : buffer_(std::exchange(other.buffer_, EmptyBuffer(StringMode::Normal))) {}

template <class C>
VBasicString<C>::VBasicString(const C* text, StringMode mode)
    : VBasicString(text, LengthOf(text), mode) {}

template <class C>
VBasicString<C>::VBasicString(const C* text, size_t length, StringMode mode)
    : buffer_(EmptyBuffer(mode)) {
  if (!text || length == 0) return;
  std::copy_n(text, length, PrepareWrite(length));
  SetLength(length);
}

template <class C>
VBasicString<C>::VBasicString(View text, StringMode mode)
    : VBasicString(text.data(), text.size(), mode) {}

template <class C>
VBasicString<C>::VBasicString(C ch, StringMode mode) : VBasicString(&ch, 1, mode) {}

template <class C>
VBasicString<C>::VBasicString(const OtherChar* text, StringMode mode)
    : VBasicString(text, LengthOf(text), mode) {}

// Delegating first makes the object complete, so its destructor frees the buffer if the conversion
// throws.
template <class C>
VBasicString<C>::VBasicString(const OtherChar* text, size_t length, StringMode mode)
    : VBasicString(View(), mode) {
  const size_t count = text ? CountConverted(text, length) : 0;
  if (count == 0) return;
  Convert(PrepareWrite(count), count, text, length);
  SetLength(count);
}

template <class C>
VBasicString<C>::VBasicString(OtherChar ch, StringMode mode) : VBasicString(&ch, 1, mode) {}

template <class C>
VBasicString<C>::VBasicString(const Other& other)
    : VBasicString(other.c_str(), other.length(), other.GetMode()) {}

template <class C>
VBasicString<C>::~VBasicString() {
  Release(buffer_);
}

template <class C>
VBasicString<C>& VBasicString<C>::operator=(const VBasicString& other) {
  // The copy holds its own reference before the old buffer is released, so assigning a string to
  // itself can't free the text.
  return *this = VBasicString(other);
}

// Takes the buffer over without copying characters. A secure target stays secure: if the incoming
// text is normal, MakeSecure marks it, copying it first when others share it. A secure source
// makes a normal target secure too, because the mode comes with the buffer.
template <class C>
VBasicString<C>& VBasicString<C>::operator=(VBasicString&& other) noexcept {
  if (this == &other) return *this;
  const StringMode mode = GetMode();
  Release(std::exchange(buffer_, other.buffer_));
  other.buffer_ = EmptyBuffer(mode);
  if (mode == StringMode::Secure) MakeSecure();
  return *this;
}

template <class C>
VBasicString<C>& VBasicString<C>::operator=(const C* text) {
  // The new string is built before the old buffer is released, so the text may lie in this string.
  return *this = VBasicString(text, GetMode());
}

template <class C>
VBasicString<C>& VBasicString<C>::operator=(const OtherChar* text) {
  return *this = VBasicString(text, GetMode());
}

// ---- Room and mode ----

template <class C>
C* VBasicString<C>::GetBuffer(size_t n) {
  return PrepareWrite(n);
}

// After writing through GetBuffer, n must stay within the room asked for there: going past the
// capacity reallocates, and that copies just the characters within the old length.
template <class C>
void VBasicString<C>::SetLength(size_t n) {
  PrepareWrite(n)[n] = 0;
  buffer_->length = n;
}

template <class C>
void VBasicString<C>::SetCapacity(size_t n) {
  Reallocate(n);
}

template <class C>
void VBasicString<C>::Reserve(size_t extra, size_t factor) {
  const size_t needed = length() + extra;
  if (GetCapacity() < needed) Reallocate(factor * needed);
}

template <class C>
void VBasicString<C>::Empty() {
  Release(std::exchange(buffer_, EmptyBuffer(GetMode())));
}

template <class C>
void VBasicString<C>::MakeSecure() {
  if (IsSecure()) return;
  // The mode belongs to the buffer, so a shared one is copied first; otherwise its other holders
  // would turn secure as well.
  PrepareWrite(length());
  buffer_->mode = StringMode::Secure;
}

// ---- Adding ----

template <class C>
void VBasicString<C>::Insert(size_t index, const C* text, size_t length) {
  CheckIndex(index <= this->length());
  if (!text || length == 0) return;
  // If the text lies in this string, a second reference keeps it in place until it is copied.
  const VBasicString source = Holds(text) ? *this : VBasicString();
  // For text from this string, source raises the count to 2, so OpenGap works in a new buffer
  // while text still points at unchanged characters in the old one.
  std::copy_n(text, length, OpenGap(index, length));
}

template <class C>
void VBasicString<C>::Insert(size_t index, C ch) {
  CheckIndex(index <= length());
  *OpenGap(index, 1) = ch;
}

template <class C>
void VBasicString<C>::Insert(size_t index, const OtherChar* text, size_t length) {
  CheckIndex(index <= this->length());
  const size_t count = text ? CountConverted(text, length) : 0;
  // Counting first gives the gap its exact size; text that converts to nothing leaves the string
  // as it is.
  if (count > 0) Convert(OpenGap(index, count), count, text, length);
}

template <class C>
void VBasicString<C>::Append(const C* text, size_t length) {
  Insert(this->length(), text, length);
}

template <class C>
void VBasicString<C>::Append(const C* text) {
  Append(text, LengthOf(text));
}

template <class C>
void VBasicString<C>::Append(const OtherChar* text, size_t length) {
  Insert(this->length(), text, length);
}

template <class C>
void VBasicString<C>::Append(const OtherChar* text) {
  Append(text, LengthOf(text));
}

template <class C>
VBasicString<C>& VBasicString<C>::operator+=(const VBasicString& other) {
  Append(other.c_str(), other.length());
  if (other.IsSecure()) MakeSecure();
  return *this;
}

template <class C>
VBasicString<C>& VBasicString<C>::operator+=(const C* text) {
  Append(text);
  return *this;
}

template <class C>
VBasicString<C>& VBasicString<C>::operator+=(C ch) {
  Append(ch);
  return *this;
}

template <class C>
VBasicString<C>& VBasicString<C>::operator+=(OtherChar ch) {
  Append(ch);
  return *this;
}

// ---- Searching ----

template <class C>
size_t VBasicString<C>::find(const VBasicString& sub, size_t start) const {
  return find(sub.c_str(), start);
}

template <class C>
size_t VBasicString<C>::find(const C* sub, size_t start) const {
  CheckIndex(start <= length());
  // The view runs from start to the next NUL, so a result must be shifted by start: "b" sought
  // from 2 in "abcb" is at 1 in "cb", which gives 3. A start equal to the length is allowed and
  // searches an empty text.
  const size_t found = View(c_str() + start).find(sub);
  return found == npos ? npos : start + found;
}

template <class C>
size_t VBasicString<C>::find(C ch, size_t start) const {
  CheckIndex(start <= length());
  const size_t found = View(c_str() + start).find(ch);
  return found == npos ? npos : start + found;
}

template <class C>
size_t VBasicString<C>::rfind(C ch) const {
  return View(c_str()).rfind(ch);
}

template <class C>
size_t VBasicString<C>::find_first_of(const C* set) const {
  return View(c_str()).find_first_of(set);
}

// npos becomes -1.
template <class C>
int VBasicString<C>::Find(const VBasicString& sub, size_t start) const {
  return static_cast<int>(find(sub, start));
}

template <class C>
int VBasicString<C>::Find(const C* sub, size_t start) const {
  return static_cast<int>(find(sub, start));
}

template <class C>
int VBasicString<C>::Find(C ch, size_t start) const {
  return static_cast<int>(find(ch, start));
}

template <class C>
int VBasicString<C>::ReverseFind(C ch) const {
  return static_cast<int>(rfind(ch));
}

// ---- Comparing ----

static int CompareLengths(size_t a, size_t b) {
  return a < b ? -1 : a > b;
}

template <class C>
int VBasicString<C>::Compare(View other) const {
  const size_t common = std::min(length(), other.size());
  // An empty view may carry a null pointer, which the C comparison functions must not be given.
  const int order = common > 0 ? CompareUpTo(c_str(), other.data(), common) : 0;
  return order != 0 ? order : CompareLengths(length(), other.size());
}

template <class C>
int VBasicString<C>::CompareNoCase(View other) const {
  const size_t common = std::min(length(), other.size());
  const int order = common > 0 ? CompareNoCaseUpTo(c_str(), other.data(), common) : 0;
  return order != 0 ? order : CompareLengths(length(), other.size());
}

template <class C>
int VBasicString<C>::CompareNatural(View other) const {
  if (CompareNoCase(other) == 0) return 0;
  const VBasicString terminated(other);  // the number parser needs the closing NUL
  const C* a = c_str();
  const C* b = terminated.c_str();
  // Where both texts have a number at the current position, different values decide; equal values
  // fall through to the comparison by character. For "file2" and "file10" the first four
  // characters match, then 2 and 10 are read and give -1.
  for (; *a && *b; ++a, ++b) {
    uint64_t numberA, numberB;
    size_t consumed;
    if (VParseUInt64Prefix(a, &numberA, &consumed) && VParseUInt64Prefix(b, &numberB, &consumed) &&
        numberA != numberB) {
      return numberA < numberB ? -1 : 1;
    }
    const int order = CompareNoCaseUpTo(a, b, 1);
    if (order != 0) return order;
  }
  return CompareLengths(LengthOf(a), LengthOf(b));
}

// ---- Editing in place ----

template <class C>
void VBasicString<C>::erase(size_t pos, size_t n) {
  if (pos > length()) throw std::out_of_range("VString::erase(pos) out of range");
  // Clamping n before adding keeps the default npos from overflowing. erase(1, 2) on "abcde" gives
  // end 3, moves "de" to 1 and sets the length to 3.
  const size_t end = pos + std::min(n, length() - pos);
  C* text = PrepareWrite(length());
  std::char_traits<C>::move(text + pos, text + end, length() - end);
  SetLength(length() - (end - pos));
}

template <class C>
void VBasicString<C>::Delete(size_t index, size_t count) {
  // Written as a subtraction so that a huge count can't wrap round; the first test keeps the
  // difference from going below 0.
  CheckIndex(index <= length() && count <= length() - index);
  erase(index, count);
}

template <class C>
void VBasicString<C>::SetAt(size_t index, C ch) {
  CheckIndex(index < length());
  PrepareWrite(length())[index] = ch;
}

template <class C>
int VBasicString<C>::Replace(C from, C to) {
  C* text = PrepareWrite(length());
  int count = 0;
  for (size_t i = 0; i < length(); ++i) {
    if (text[i] != from) continue;
    text[i] = to;
    ++count;
  }
  return count;
}

// Builds the result apart, so search and replacement may lie in this text, and goes on behind each
// match: replacing "aa" by "b" in "aaa" gives "ba" and returns 1. Inserted text isn't searched
// again.
template <class C>
int VBasicString<C>::Replace(const C* search, const C* replacement) {
  const size_t searched = LengthOf(search);
  if (searched == 0) return 0;
  VBasicString result(View(), GetMode());
  int count = 0;
  size_t pos = 0;
  for (size_t match; (match = find(search, pos)) != npos; pos = match + searched) {
    result.Append(c_str() + pos, match - pos);
    result.Append(replacement);
    ++count;
  }
  if (count == 0) return 0;
  // The rest is copied by length, so text behind a NUL, which find doesn't reach, is kept.
  result.Append(c_str() + pos, length() - pos);
  *this = std::move(result);
  return count;
}

template <class C>
int VBasicString<C>::Remove(C ch) {
  C* text = PrepareWrite(length());
  const size_t left = std::remove(text, text + length(), ch) - text;
  const size_t removed = length() - left;
  SetLength(left);
  return static_cast<int>(removed);
}

template <class C>
void VBasicString<C>::MakeUpper() {
  C* text = PrepareWrite(length());
  std::transform(text, text + length(), text, [](C ch) { return ToUpper(ch); });
}

template <class C>
void VBasicString<C>::MakeLower() {
  C* text = PrepareWrite(length());
  std::transform(text, text + length(), text, [](C ch) { return ToLower(ch); });
}

template <class C>
void VBasicString<C>::TrimLeft() {
  // Cuts at the first NUL. The loop below has no bound of its own and relies on IsSpace being
  // false for the closing NUL.
  SetLength(LengthOf(c_str()));
  size_t blanks = 0;
  while (IsSpace(c_str()[blanks])) ++blanks;
  erase(0, blanks);
}

template <class C>
void VBasicString<C>::TrimRight() {
  size_t left = LengthOf(c_str());
  while (left > 0 && IsSpace(c_str()[left - 1])) --left;
  SetLength(left);
}

template <class C>
void VBasicString<C>::TrimRight(C ch) {
  size_t left = length();
  while (left > 0 && c_str()[left - 1] == ch) --left;
  // A shared buffer isn't copied when there is nothing to cut.
  if (left < length()) SetLength(left);
}

// ---- Parts ----

template <class C>
VBasicString<C> VBasicString<C>::Left(size_t n) const {
  return n < length() ? Mid(0, n) : *this;
}

template <class C>
VBasicString<C> VBasicString<C>::Right(size_t n) const {
  return n < length() ? Mid(length() - n) : *this;
}

template <class C>
VBasicString<C> VBasicString<C>::Mid(size_t start, size_t count) const {
  if (start >= length()) return {};
  count = std::min(count, length() - start);
  // After the clamp, count can equal the length only when start is 0, so the whole text can be
  // shared.
  return count == length() ? *this : VBasicString(c_str() + start, count);
}

template <class C>
VBasicString<C> VBasicString<C>::PrefixInSet(const C* set) const {
  const View text(c_str());
  // When the whole text is in the set the search answers npos, which min turns into the full size.
  return Left(std::min(text.size(), text.find_first_not_of(set)));
}

template <class C>
VBasicString<C> VBasicString<C>::PrefixNotInSet(const C* set) const {
  const View text(c_str());
  return Left(std::min(text.size(), text.find_first_of(set)));
}

template <class C>
VBasicString<C> VBasicString<C>::CommonPrefix(const VBasicString& a, const VBasicString& b,
                                              bool caseSensitive) {
  const View first = a, second = b;
  const auto same = [caseSensitive](C x, C y) {
    return caseSensitive ? x == y : ToUpper(x) == ToUpper(y);
  };
  // This form of std::mismatch also stops at the end of the shorter text. The result takes its
  // spelling from a: "Report" and "repeat" without regard to case give "Rep".
  const auto end = std::mismatch(first.begin(), first.end(), second.begin(), second.end(), same);
  return a.Left(end.first - first.begin());
}

// ---- Formatting and output ----

template <class C>
void VBasicString<C>::FormatMessageArgs(const C* format, FormatArguments arguments) {
  VBasicString result(View(), GetMode());
  VAppendFormatted(result, 0, format, arguments);
  *this = std::move(result);
}

// The header declares these two extern, so the members are compiled here for both widths. This has
// to follow the member definitions, because it covers those defined by this point.
template class VBasicString<char>;
template class VBasicString<wchar_t>;

// The by-value copy shares its characters until += writes to it, so the operands stay unchanged.
// It brings the mode of a, and += adds that of b.
template <class C>
static VBasicString<C> Concatenate(VBasicString<C> a, const VBasicString<C>& b) {
  a += b;
  return a;
}
VString operator+(const VString& a, const VString& b) {
  return Concatenate(a, b);
}
VUnicodeString operator+(const VUnicodeString& a, const VUnicodeString& b) {
  return Concatenate(a, b);
}

std::ostream& operator<<(std::ostream& out, const VString& text) {
  return out << text.c_str();
}
std::ostream& operator<<(std::ostream& out, const VUnicodeString& text) {
  return out << VString(text);
}
std::wostream& operator<<(std::wostream& out, const VUnicodeString& text) {
  return out << text.c_str();
}
std::wostream& operator<<(std::wostream& out, const VString& text) {
  return out << VUnicodeString(text);
}

// Searches an upper-case copy when case doesn't matter. MakeUpper changes characters one for one,
// so the index found there fits the text too. Replacing "$HOME" in "$HOME/x" by "/home/me" erases
// 5 characters at 0 and returns 8, from where a caller can go on without searching the value
// again. A null value just removes the token.
template <class C>
static size_t ReplaceFirst(VBasicString<C>& text, VBasicString<C> token, const C* value,
                           bool caseSensitive, size_t start) {
  VBasicString<C> searched = text;
  if (!caseSensitive) {
    searched.MakeUpper();
    token.MakeUpper();
  }
  const size_t index = searched.find(token, start);
  if (index == VBasicString<C>::npos) return index;

  const VBasicString<C> inserted(value, text.GetMode());  // it may lie in the text
  text.erase(index, token.length());
  text.Insert(index, inserted.c_str(), inserted.length());
  return index + inserted.length();
}
size_t ReplaceToken(VUnicodeString& text, const wchar_t* token, const wchar_t* value,
                    bool caseSensitive, size_t start) {
  return ReplaceFirst<wchar_t>(text, token, value, caseSensitive, start);
}
size_t ReplaceToken(VString& text, const char* token, const char* value, bool caseSensitive,
                    size_t start) {
  return ReplaceFirst<char>(text, token, value, caseSensitive, start);
}
