#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <type_traits>

template <class C>
class VBasicString;

// One insert of a formatted text: a number, or text of either width that outlives the call.
struct FormatArgument {
  enum class Kind : uint8_t { None, Number, Narrow, Wide };

  FormatArgument() = default;
  template <class T>
  requires std::is_integral_v<T> || std::is_enum_v<T> FormatArgument(T value)
      : kind(Kind::Number), number(static_cast<uint64_t>(value)) {}
  FormatArgument(const char* value) : kind(Kind::Narrow), narrow(value) {}
  FormatArgument(const wchar_t* value) : kind(Kind::Wide), wide(value) {}
  FormatArgument(const std::string& value) : FormatArgument(value.c_str()) {}
  FormatArgument(const std::wstring& value) : FormatArgument(value.c_str()) {}
  template <class C>
  FormatArgument(const VBasicString<C>& value) : FormatArgument(value.c_str()) {}
  FormatArgument(const void* value)
      : kind(Kind::Number), number(reinterpret_cast<uintptr_t>(value)) {}

  Kind kind = Kind::None;
  union {
    uint64_t number = 0;
    const char* narrow;
    const wchar_t* wide;
  };
};

using FormatArguments = std::span<const FormatArgument>;
