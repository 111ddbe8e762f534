#pragma once

#include <atomic>
#include <cstdint>
#include <ostream>
#include <string>
#include <string_view>
#include <type_traits>

#include "Library/VUtils/objects/VArray.h"
#include "Library/VUtils/text/FormatArgument.h"

// A secure string's memory is overwritten with zeros before it is freed. Passwords, passphrases and
// keys live in such strings.
enum class StringMode { Normal, Secure };

// The suite's text: VUnicodeString holds wide characters, one code point each; VString holds text
// in the process locale's encoding, UTF-8 protocol text or raw bytes. Both are this one class.
//
// Copies share the characters until one of them is changed. Text may hold NUL characters: what
// works by length keeps them; searching stops at the first one, and Trim cuts the text off there.
//
// Searches and changes at positions past the end throw std::out_of_range("VString"). Text of the
// other width is converted through the locale: what it can't decode adds nothing, what it can't
// encode becomes '?'.
template <class C>
class VBasicString {
 public:
  using Char = C;
  using OtherChar = std::conditional_t<std::is_same_v<C, char>, wchar_t, char>;
  using Other = VBasicString<OtherChar>;
  using View = std::basic_string_view<C>;
  static constexpr size_t npos = View::npos;

  VBasicString() noexcept;
  VBasicString(const VBasicString& other) noexcept;
  VBasicString(VBasicString&& other) noexcept;  // leaves an empty normal string behind
  VBasicString(const C* text, StringMode mode = StringMode::Normal);
  VBasicString(const C* text, size_t length, StringMode mode = StringMode::Normal);
  explicit VBasicString(View text, StringMode mode = StringMode::Normal);
  explicit VBasicString(C ch, StringMode mode = StringMode::Normal);
  explicit VBasicString(const OtherChar* text, StringMode mode = StringMode::Normal);
  VBasicString(const OtherChar* text, size_t length, StringMode mode = StringMode::Normal);
  explicit VBasicString(OtherChar ch, StringMode mode = StringMode::Normal);
  explicit VBasicString(const Other& other);  // in the mode of `other`
  ~VBasicString();

  // A secure string stays secure: it shares characters only with another secure one.
  VBasicString& operator=(const VBasicString& other);
  VBasicString& operator=(VBasicString&& other) noexcept;
  VBasicString& operator=(const C* text);
  VBasicString& operator=(const OtherChar* text);

  // Direct access. GetBuffer returns room for n characters, and SetLength sets how many were
  // written. Unshare returns the present characters for writing.
  C* GetBuffer(size_t n);
  C* Unshare() { return GetBuffer(length()); }
  void SetLength(size_t n);
  void SetCapacity(size_t n);
  // Room for so many more characters; a text that must grow gets `factor` times what it needs.
  void Reserve(size_t extra, size_t factor = 1);
  size_t GetCapacity() const { return buffer_->capacity; }

  const C* c_str() const { return buffer_->text; }
  operator View() const { return View(c_str(), length()); }
  size_t length() const { return buffer_->length; }
  int GetLength() const { return static_cast<int>(length()); }
  bool IsEmpty() const { return length() == 0; }
  C operator[](size_t index) const { return c_str()[index]; }
  void Empty();

  void MakeSecure();
  bool IsSecure() const { return GetMode() == StringMode::Secure; }
  StringMode GetMode() const { return buffer_->mode; }

  // Adding. The text may lie in this same string.
  void Insert(size_t index, const C* text, size_t length);
  void Insert(size_t index, C ch);
  void Insert(size_t index, const OtherChar* text, size_t length);
  void Append(const C* text, size_t length);
  void Append(const C* text);
  void Append(C ch) { Insert(length(), ch); }
  void Append(const OtherChar* text, size_t length);
  void Append(const OtherChar* text);
  void Append(OtherChar ch) { Append(&ch, 1); }
  void Append(View text) { Append(text.data(), text.size()); }
  VBasicString& operator+=(const VBasicString& other);  // a secure one makes this one secure
  VBasicString& operator+=(const C* text);
  VBasicString& operator+=(C ch);
  VBasicString& operator+=(OtherChar ch);

  // Searching: npos where absent, or -1 in the forms that answer int.
  size_t find(const VBasicString& sub, size_t start = 0) const;
  size_t find(const C* sub, size_t start = 0) const;
  size_t find(C ch, size_t start = 0) const;
  size_t rfind(C ch) const;
  size_t find_first_of(const C* set) const;
  int Find(const VBasicString& sub, size_t start = 0) const;
  int Find(const C* sub, size_t start = 0) const;
  int Find(C ch, size_t start = 0) const;
  int ReverseFind(C ch) const;  // no program calls this yet

  // Comparing: below, equal to or above 0. CompareNatural takes numbers by their value («file2»
  // before «file10»); it is no strict order, so don't sort with it.
  int Compare(View other) const;
  int CompareNoCase(View other) const;
  int CompareNatural(View other) const;  // no program calls this yet

  // Editing in place.
  void erase(size_t pos, size_t n = npos);      // throws "VString::erase(pos) out of range"
  void Delete(size_t index, size_t count = 1);  // throws when the range passes the end
  void SetAt(size_t index, C ch);
  int Replace(C from, C to);
  int Replace(const C* search, const C* replacement);  // null removes; answers how many
  int Remove(C ch);
  void MakeUpper();
  void MakeLower();
  void TrimLeft();
  void TrimRight();
  void TrimRight(C ch);
  void Trim() {
    TrimRight();
    TrimLeft();
  }

  // New strings, in normal mode; one that covers the whole text shares it, mode included.
  VBasicString Left(size_t n) const;
  VBasicString Right(size_t n) const;
  VBasicString Mid(size_t start, size_t count = npos) const;
  VBasicString PrefixInSet(const C* set) const;     // no program calls this yet
  VBasicString PrefixNotInSet(const C* set) const;  // no program calls this yet
  // No program calls this yet.
  static VBasicString CommonPrefix(const VBasicString& a, const VBasicString& b,
                                   bool caseSensitive);

  // Splits this text; see Tokenize.h for the rules and the simpler forms.
  bool Tokenize(VArray<VBasicString>& out, const VArray<VBasicString>& delimiters,
                const VArray<VBasicString>& quotePairs, bool skipEmpty, bool stripQuotes) const;

  // Replaces the text by a format filled with arguments («%1!d! of %2»; see FormatText.h). The mode
  // stays. This text may be among the arguments.
  template <class... Arguments>
  void FormatMessage(const C* format, const Arguments&... arguments) {
    const FormatArgument list[] = {FormatArgument(arguments)..., FormatArgument()};
    FormatMessageArgs(format, {list, sizeof...(arguments)});
  }
  void FormatMessageArgs(const C* format, FormatArguments arguments);

 private:
  // What copies share. Lengths are in characters; the capacity leaves out the closing NUL.
  struct StringBuffer {
    size_t capacity;
    size_t length;
    StringMode mode;
    std::atomic<int64_t> references;
    C text[1];  // and as many more as the capacity says
  };
  // What empty strings share, by mode. Neither counted nor freed.
  static StringBuffer empty_[2];

  static StringBuffer* EmptyBuffer(StringMode mode) noexcept;
  static StringBuffer* Share(StringBuffer* buffer) noexcept;
  static void Release(StringBuffer* buffer) noexcept;
  static StringBuffer* Allocate(size_t capacity, StringMode mode);

  // Makes the characters this string's own, with room for n; a growing text gets twice that.
  enum class Room { Exact, Growing };
  C* PrepareWrite(size_t n, Room room = Room::Exact);
  void Reallocate(size_t capacity);
  C* OpenGap(size_t index, size_t n);
  bool Holds(const C* text) const;

  StringBuffer* buffer_;
};

using VString = VBasicString<char>;
using VUnicodeString = VBasicString<wchar_t>;

extern template class VBasicString<char>;
extern template class VBasicString<wchar_t>;

// Comparisons between strings and literals of one width, case-sensitive.
#define VSTRING_COMPARE(String, C)                            \
  inline bool operator==(const String& a, const String& b) {  \
    return a.Compare(b) == 0;                                 \
  }                                                           \
  inline auto operator<=>(const String& a, const String& b) { \
    return a.Compare(b) <=> 0;                                \
  }                                                           \
  inline bool operator==(const String& a, const C* b) {       \
    return a.Compare(b) == 0;                                 \
  }                                                           \
  inline auto operator<=>(const String& a, const C* b) {      \
    return a.Compare(b) <=> 0;                                \
  }
VSTRING_COMPARE(VString, char)
VSTRING_COMPARE(VUnicodeString, wchar_t)
#undef VSTRING_COMPARE

// Secure when either is.
VString operator+(const VString& a, const VString& b);
VUnicodeString operator+(const VUnicodeString& a, const VUnicodeString& b);

std::ostream& operator<<(std::ostream& out, const VString& text);
std::ostream& operator<<(std::ostream& out, const VUnicodeString& text);
std::wostream& operator<<(std::wostream& out, const VUnicodeString& text);
std::wostream& operator<<(std::wostream& out, const VString& text);

// Replaces the first `token` at or after `start` by `value` and answers where the value ends; npos
// when there is none. Expands "$USER" and "$HOME" in configured paths, and trigger variables.
size_t ReplaceToken(VUnicodeString& text, const wchar_t* token, const wchar_t* value,
                    bool caseSensitive, size_t start = 0);
size_t ReplaceToken(VString& text, const char* token, const char* value, bool caseSensitive,
                    size_t start = 0);
