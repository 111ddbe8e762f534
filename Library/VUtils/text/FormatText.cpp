#include "Library/VUtils/text/FormatText.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdlib>
#include <cwchar>

#include "Library/VUtils/text/Encoding.h"

static long ParseNumber(const char* text, const char** end) {
  return strtol(text, const_cast<char**>(end), 10);
}
static long ParseNumber(const wchar_t* text, const wchar_t** end) {
  return wcstol(text, const_cast<wchar_t**>(end), 10);
}

static VUnicodeString ToOtherWidth(const char* text) {
  return VFileNameFromNative(text);
}
static VString ToOtherWidth(const wchar_t* text) {
  return VString(text);
}

namespace {

// What stands between the two '!' of an insert.
struct InsertFormat {
  enum class Size { Default, Short, Long };  // h; l and I64

  bool leftAlign = false;
  bool plus = false;
  char pad = ' ';
  long width = 0;
  long precision = 0;
  Size size = Size::Default;
  wchar_t conversion = 's';
};

template <class C>
class TextFormatter {
 public:
  TextFormatter(VBasicString<C>& out, uint32_t flags, FormatArguments arguments)
      : out_(out),
        singleLine_((flags & format_flags::kSingleLine) != 0),
        ignoreInserts_((flags & format_flags::kIgnoreInserts) != 0),
        arguments_(arguments) {}

  void Format(const C* text) {
    while (text && *text) text = FormatNext(text);
  }

 private:
  // Each returns where to go on reading; null ends the text.
  const C* FormatNext(const C* at);
  const C* FormatEscape(const C* percent);
  const C* FormatInsert(const C* percent);
  // Answers where the insert ends; null when it is malformed.
  const C* ParseFormat(const C* at, InsertFormat* format) const;

  void Write(const InsertFormat& format, const FormatArgument& argument);
  void WriteText(const InsertFormat& format, const C* text);
  void WriteText(const InsertFormat& format, const typename VBasicString<C>::OtherChar* text);
  void WriteCharacter(InsertFormat::Size size, uint64_t number);
  void WriteNumber(const InsertFormat& format, uint64_t number);
  void Fill(char ch, long count) {
    for (; count > 0; --count) out_.Append(ch);
  }

  VBasicString<C>& out_;
  const bool singleLine_;
  const bool ignoreInserts_;
  const FormatArguments arguments_;
};

template <class C>
const C* TextFormatter<C>::FormatNext(const C* at) {
  if (*at == '%') return FormatEscape(at);
  if (singleLine_ && (*at == '\r' || *at == '\n')) {
    out_.Append(' ');
    return at + (at[0] == '\r' && at[1] == '\n' ? 2 : 1);
  }
  const C* end = at + 1;
  while (*end && *end != '%' && *end != '\r' && *end != '\n') ++end;
  out_.Append(at, end - at);
  return end;
}

template <class C>
const C* TextFormatter<C>::FormatEscape(const C* percent) {
  switch (percent[1]) {
    case '\0':
    case '0':
      return nullptr;
    case 'n':
      out_.Append('\n');
      return percent + 2;
    case 't':
      out_.Append('\t');
      return percent + 2;
    case '%':
    case ' ':
    case '.':
    case '!':
      // If inserts stay as they stand, only the '%' is copied here, and what follows is read anew.
      out_.Append(ignoreInserts_ ? *percent : percent[1]);
      return percent + (ignoreInserts_ ? 1 : 2);
    default:
      return FormatInsert(percent);
  }
}

template <class C>
const C* TextFormatter<C>::FormatInsert(const C* percent) {
  const C* end;
  const long number = ParseNumber(percent + 1, &end);
  const bool hasNumber = end != percent + 1;
  InsertFormat format;
  if (hasNumber && *end == '!') end = ParseFormat(end + 1, &format);
  if (!end) return percent + 1;

  if (ignoreInserts_) {
    out_.Append(percent, end - percent);
  } else if (number >= 1 && static_cast<size_t>(number) <= arguments_.size()) {
    Write(format, arguments_[number - 1]);
  }
  return end;
}

template <class C>
const C* TextFormatter<C>::ParseFormat(const C* at, InsertFormat* format) const {
  for (; *at == '-' || *at == '+' || *at == ' ' || *at == '#'; ++at) {
    if (*at == '-') format->leftAlign = true;
    if (*at == '+') format->plus = true;
  }
  if (*at == '0') {
    format->pad = '0';
    ++at;
  }
  format->width = ParseNumber(at, &at);
  if (*at == '.') format->precision = ParseNumber(at + 1, &at);

  const C* end = at;
  while (*end && *end != '!') ++end;
  if (!*end || end == at) return nullptr;
  format->conversion = end[-1];
  if (!ignoreInserts_ && !wcschr(L"diuxXopcs", format->conversion)) return nullptr;
  for (; at < end - 1; ++at) {
    if (*at == 'h') format->size = InsertFormat::Size::Short;
    if (*at == 'l') format->size = InsertFormat::Size::Long;
    if (*at != 'I') continue;
    if (at[1] != '6' || at[2] != '4') return nullptr;
    format->size = InsertFormat::Size::Long;
  }
  return end + 1;
}

template <class C>
void TextFormatter<C>::Write(const InsertFormat& format, const FormatArgument& argument) {
  using Kind = FormatArgument::Kind;
  if (format.conversion == 's') {
    if (argument.kind == Kind::Narrow && argument.narrow) WriteText(format, argument.narrow);
    if (argument.kind == Kind::Wide && argument.wide) WriteText(format, argument.wide);
    return;
  }
  if (argument.kind != Kind::Number) return;
  if (format.conversion == 'c') {
    WriteCharacter(format.size, argument.number);
  } else {
    WriteNumber(format, argument.number);
  }
}

template <class C>
void TextFormatter<C>::WriteText(const InsertFormat& format, const C* text) {
  long length = static_cast<long>(std::char_traits<C>::length(text));
  if (format.precision > 0) length = std::min(length, format.precision);
  const long padding = format.width - length;
  if (!format.leftAlign) Fill(format.pad, padding);
  out_.Append(text, length);
  if (format.leftAlign) Fill(format.pad, padding);
}

template <class C>
void TextFormatter<C>::WriteText(const InsertFormat& format,
                                 const typename VBasicString<C>::OtherChar* text) {
  VBasicString<C> converted = ToOtherWidth(text);
  if (out_.IsSecure()) converted.MakeSecure();
  WriteText(format, converted.c_str());
}

template <class C>
void TextFormatter<C>::WriteCharacter(InsertFormat::Size size, uint64_t number) {
  if (size == InsertFormat::Size::Default) {
    out_.Append(static_cast<C>(number));
  } else if (size == InsertFormat::Size::Long) {
    out_.Append(static_cast<wchar_t>(number));
  } else {
    out_.Append(static_cast<char>(number));
  }
}

template <class C>
void TextFormatter<C>::WriteNumber(const InsertFormat& format, uint64_t number) {
  const bool isSigned = format.conversion == 'd' || format.conversion == 'i';
  if (format.size != InsertFormat::Size::Long && format.conversion != 'p') {
    const int cut = format.size == InsertFormat::Size::Short ? 48 : 32;
    number <<= cut;
    number = isSigned ? static_cast<int64_t>(number) >> cut : number >> cut;
  }
  const bool negative = isSigned && static_cast<int64_t>(number) < 0;
  if (negative) number = -number;

  const int radix = isSigned || format.conversion == 'u' ? 10 : format.conversion == 'o' ? 8 : 16;
  char digits[24];  // a 64-bit number has 22 octal ones
  char* const end = std::to_chars(digits, std::end(digits), number, radix).ptr;
  if (format.conversion == 'X') std::transform(digits, end, digits, toupper);

  const char* const sign = negative ? "-" : format.plus ? "+" : "";
  const long padding = format.width - (end - digits) - (*sign ? 1 : 0);
  const bool zeros = format.pad == '0' && !format.leftAlign;
  if (!format.leftAlign && !zeros) Fill(' ', padding);
  out_.Append(sign);
  if (zeros) Fill('0', padding);
  out_.Append(digits, end - digits);
  if (format.leftAlign) Fill(' ', padding);
}

}  // namespace

template <class C>
void VAppendFormatted(VBasicString<C>& out, uint32_t flags, const C* text,
                      FormatArguments arguments) {
  TextFormatter<C>(out, flags, arguments).Format(text);
}

template void VAppendFormatted(VString&, uint32_t, const char*, FormatArguments);
template void VAppendFormatted(VUnicodeString&, uint32_t, const wchar_t*, FormatArguments);

std::string VFormatTextArgs(uint32_t flags, const char* text, FormatArguments arguments) {
  VString out;
  VAppendFormatted(out, flags, text, arguments);
  return {out.c_str(), out.length()};
}

std::wstring VFormatTextArgs(uint32_t flags, const wchar_t* text, FormatArguments arguments) {
  constexpr size_t kUsualLength = 200;
  VUnicodeString out;
  out.Reserve(kUsualLength);
  VAppendFormatted(out, flags, text, arguments);
  return {out.c_str(), out.length()};
}
