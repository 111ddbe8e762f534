#pragma once

#include <limits>
#include <type_traits>
#include <utility>

#include "config/profile/IParser.h"
#include "config/profile/VProfileKey.h"

// The forms that most items use; VProfile.h says what a form is.

// Parses the number at the start of the text. What follows is ignored with a warning, which names
// `unit`. But the text is refused if a digit follows that the base lacks («08»), or if the unit is
// days and the rest could mean many more («10y»). Failures carry the system's text of EINVAL or
// ERANGE.
bool ParseProfileNumber(int64_t& out, const VString& text, int base, int64_t minimum,
                        int64_t maximum, const IParser& parser, IReportMessageParams& report,
                        const wchar_t* unit = L"");

// A boolean, a number or an enumeration, kept as one number. The configuration file has an
// enumeration as a word, which a function ParseProfileWord beside its type reads: see
// ProfileWords.h.
template <class T>
struct VProfileDword {
  int base = 0;
  const wchar_t* unit = L"";  // of a number, for people: L"minutes"

  bool ParseValue(T& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const {
    if constexpr (std::is_same_v<T, bool>) {
      return parser.ParseBool(out, text, report);
    } else if constexpr (std::is_enum_v<T>) {
      return ParseProfileWord(out, text, parser, report);
    } else {
      // Unsigned items of 32 bits take -1 as their largest number: as a limit, it means «none».
      constexpr int64_t kMinimum =
          std::is_same_v<T, uint32_t> ? -1 : int64_t{std::numeric_limits<T>::min()};
      int64_t number;
      if (!ParseProfileNumber(number, text, base, kMinimum, std::numeric_limits<T>::max(), parser,
                              report, unit)) {
        return false;
      }
      out = static_cast<T>(number);
      return true;
    }
  }
  bool ReadValue(VProfileKey& key, const wchar_t* name, T& out) const {
    uint32_t number;
    if (!key.ReadDword(name, number)) return false;
    if (std::is_same_v<T, uint16_t> && number > UINT16_MAX) return false;
    out = static_cast<T>(number);
    return true;
  }
  bool WriteValue(VProfileKey& key, const wchar_t* name, T value) const {
    return key.WriteDword(name, static_cast<uint32_t>(value));
  }
};

// Seconds, written as «1h30m».
struct VProfileDuration : VProfileDword<int32_t> {
  bool ParseValue(int32_t& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const {
    return parser.ParseDuration(out, text, report);
  }
};

// Takes away the quotes that enclose the whole text, single or double.
VUnicodeString Unquote(VUnicodeString text);

// A text as it stands. In braces it may have several lines, which are joined with blanks.
struct VProfileSz {
  bool ParseValue(VUnicodeString& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
  bool ReadValue(VProfileKey& key, const wchar_t* name, VUnicodeString& out) const {
    return key.ReadString(name, out);
  }
  bool WriteValue(VProfileKey& key, const wchar_t* name, const VUnicodeString& value) const {
    return key.WriteString(name, value.c_str());
  }
};

// A text that may stand in quotes, such as the name of a file.
struct VProfileName : VProfileSz {
  bool ParseValue(VUnicodeString& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
};

// A list that is kept as one text with commas: «aes256-ctr,aes128-ctr». Blanks around its entries
// don't count, and in braces it may go on over several lines.
struct VProfileJoinedList : VProfileSz {
  bool ParseValue(VUnicodeString& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
  bool ReadValue(VProfileKey& key, const wchar_t* name, VUnicodeString& out) const;
};

// A list in braces, whose entries may stand in quotes.
struct VProfileMultiSz {
  bool ParseValue(VStringArray& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
  bool ReadValue(VProfileKey& key, const wchar_t* name, VStringArray& out) const {
    return key.ReadMultiString(name, out);
  }
  bool WriteValue(VProfileKey& key, const wchar_t* name, const VStringArray& value) const {
    return key.WriteMultiString(name, value);
  }
};

// A list in braces that is held as a T. A T is made from the entries, and has them in GetEntries().
template <class T>
struct VProfileParsedList {
  bool ParseValue(T& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const {
    VStringArray entries;
    return VProfileMultiSz().ParseValue(entries, text, parser, report) &&
           Take(std::move(entries), out);
  }
  bool ReadValue(VProfileKey& key, const wchar_t* name, T& out) const {
    VStringArray entries;
    return key.ReadMultiString(name, entries) && Take(std::move(entries), out);
  }
  bool WriteValue(VProfileKey& key, const wchar_t* name, const T& value) const {
    return key.WriteMultiString(name, value.GetEntries());
  }

 private:
  static bool Take(VStringArray entries, T& out) {
    out = T(std::move(entries));
    return true;
  }
};
