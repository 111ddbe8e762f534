#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Conversions between wide text (a code point per character) and the encodings of the outside: the
// locale's, UTF-8, and file names.
//
//   from       to         by                     what can't be converted
//
//   file name  wide       VFileNameFromNative    is kept reversibly
//   wide       file name  VFileNameToNative      false
//   peer's     wide       VFileNameFromPeer      is kept reversibly
//   wide       peer's     VFileNameToPeer        false
//
//   locale     wide       VUnicodeString(text)   makes the whole text ""
//                         VLocaleToWString       the same; the text ends at its first NUL
//                         VLocaleToUnicode       throws std::overflow_error
//   wide       locale     VString(text)          becomes '?'
//                         VWideToLocale          becomes '?'
//                         VUnicodeToLocale       becomes '?'; the text ends at its first NUL
//
//   UTF-8      wide       VUTF8ToUnicodeStrict   false
//                         VUTF8ToUnicode         ends the text
//                         VUTF8ToWString         false, or becomes a character for each byte
//                         DecodeUtf8Text         is left for the next call, with the reason
//   wide       UTF-8      VTryUnicodeToUTF8      false
//                         VUnicodeToUTF8         makes the whole text ""
//
//   locale     UTF-8      VLocaleToUTF8          makes the whole text ""
//
// The locale serves what people see and type, and UTF-8 serves protocols and key files.
// The functions that aren't in the table convert into memory that the caller provides.

inline constexpr uint32_t kLastCodePoint = 0x10FFFF;

// Thrown for UTF-8 that can't be converted.
class IllegalSequence : public std::exception {};

// What nl_langinfo(CODESET) answers for "C" and "POSIX". They name no encoding: UTF-8 serves there.
inline constexpr std::string_view kNoEncoding = "ANSI_X3.4-1968";

// Takes the encoding from the environment's locale, and UTF-8 where that names none. Dates and the
// system's error texts stay English, as clients read them. Every program calls this first. False
// when the environment's locale is not installed; C.UTF-8 then takes its place.
bool UseProgramLocale();

// ---- File names: bytes that happen to be text. ----
//
// A byte that the locale can't decode (0x80 to 0xFF) is kept as U+DC00 plus its value, so every
// name survives the way through wide text. A wide name can be encoded only if the result decodes to
// exactly the same text again. Otherwise VFileNameToNative answers false with the last error
// msg::NoUnicodeMapping.
VUnicodeString VFileNameFromNative(std::string_view native);
bool VFileNameToNative(std::wstring_view name, std::string& native);
// The same for names that clients and other servers send, which are read as UTF-8 in every locale.
VUnicodeString VFileNameFromPeer(std::string_view bytes);
bool VFileNameToPeer(std::wstring_view name, std::string& bytes);

// ---- The locale's encoding. ----

// Characters that the text decodes to; 0 when it holds an invalid or incomplete sequence.
size_t VCountFromLocale(const char* text, size_t length);
// Throws std::overflow_error("VConvertFromLocale") when not all bytes were taken.
size_t VConvertFromLocale(wchar_t* out, size_t outCount, const char* text, size_t length);
size_t VCountToLocale(const wchar_t* text, size_t count);
// A character that can't be encoded becomes '?'. Throws std::overflow_error("VConvertToLocale").
size_t VConvertToLocale(char* out, size_t outSize, const wchar_t* text, size_t count);
// Throws as VConvertFromLocale for text that can't be decoded.
std::wstring VLocaleToUnicode(std::string_view text);  // no program calls this yet
std::string VWideToLocale(std::wstring_view text);

// For the C library's functions, but not for names of users' files. Undecodable text gives "", an
// unencodable character '?'; the result ends before the first NUL, and null gives "".
std::string VUnicodeToLocale(const wchar_t* text);
std::string VUnicodeToLocale(const wchar_t* text, size_t count);
std::wstring VLocaleToWString(const char* text);
std::wstring VLocaleToWString(const char* text, size_t length);

// ---- UTF-8. ----

// Bytes of the first character, 0 when the data ends inside it; throws IllegalSequence.
size_t VDecodeUTF8Char(uint32_t* out, const unsigned char* data, size_t length);
// Decodes up to outMax characters, or only counts them when it is 0. Throws IllegalSequence, and
// std::overflow_error("VDecodeUTF8") when bytes are left over. No program calls this yet.
void VDecodeUTF8(wchar_t* out, size_t outMax, size_t* outCount, const char* data, size_t length,
                 size_t* consumed);
// Writes the characters that fit and answers their bytes; with outSize 0, only counts the bytes of
// all. Joins surrogate pairs; throws IllegalSequence for a lone high surrogate.
size_t VEncodeUTF8(char* out, size_t outSize, const wchar_t* text, size_t count, size_t* consumed);
// Replaces lone high surrogates by U+FFFD, so that VEncodeUTF8 takes the text.
void VReplaceLoneHighSurrogates(VUnicodeString& text);
constexpr bool IsHighSurrogate(uint32_t unit) {
  return unit >= 0xD800 && unit <= 0xDBFF;
}
constexpr bool IsLowSurrogate(uint32_t unit) {
  return unit >= 0xDC00 && unit <= 0xDFFF;
}

// VEncodeUTF8 for a NUL-terminated text, with 0 in place of the exception.
size_t VEncodeUTF8String(char* out, size_t outSize, const wchar_t* text, size_t* consumed);

VString VUnicodeToUTF8(std::wstring_view text);  // empty when the text can't be encoded
bool VTryUnicodeToUTF8(std::wstring_view text, VString& out);
bool VTryUnicodeToUTF8(std::wstring_view text, std::string& out);
void VLocaleToUTF8(VString& out, std::string_view text);  // no program calls this yet

// The longest prefix of complete, legal characters.
void VUTF8ToUnicode(VUnicodeString& out, const char* data, size_t length,
                    size_t* consumed = nullptr);
// True only when all bytes decode; `out` changes only then.
bool VUTF8ToUnicodeStrict(const char* data, size_t length, VUnicodeString& out);

enum class BadUTF8 { Refuse, KeepAsCharacters };
// KeepAsCharacters takes a byte that begins no whole character as the character of its value.
// Refuse empties `out` at an illegal sequence and answers false; a cut last character only ends the
// text.
bool VUTF8ToWString(const char* data, size_t length, std::wstring& out,
                    BadUTF8 badBytes = BadUTF8::Refuse);

// For readers that decode in pieces and keep what was not consumed. 0 when all was decoded or
// nothing but the start of a character is there; msg::DataAreaTooSmall when a rest remains after
// some characters; msg::NoUnicodeMapping when the first character is illegal. No program calls this
// yet.
uint32_t DecodeUtf8Text(VUnicodeString& out, const unsigned char* data, size_t length,
                        size_t* consumed);
