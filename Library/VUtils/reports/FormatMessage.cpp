/*
 * Finds a message's template in a module or, for an errno, among the system's texts, and gives it
 * in the character type asked for. The lookup works on wide text and updates the caller's flags,
 * which tell how to fill the result.
 */
#include "Library/VUtils/reports/FormatMessage.h"

#include <cstring>
#include <type_traits>

#include "Library/VUtils/text/Encoding.h"

static std::wstring SystemText(uint32_t error) {
  const int code = static_cast<int>(error);
  // strerror_r makes up a text for numbers it doesn't know.
  if (!strerrordesc_np(code)) throw MessageNotFound();
  char buffer[256];
  // GNU strerror_r may answer a constant string and leave the buffer untouched, so its result
  // counts.
  return VLocaleToWString(strerror_r(code, buffer, sizeof buffer));
}

static std::wstring WideTemplate(uint32_t* flags, const MessageModule& module, uint32_t id) {
  if (!(*flags & format_flags::kFromSystem)) return module.Find(id);

  std::wstring text = SystemText(id);
  if (!(*flags & format_flags::kSingleLine)) text += L'\n';
  *flags &= ~format_flags::kFromSystem;
  *flags |= format_flags::kIgnoreInserts;
  return text;
}

template <class C>
std::basic_string<C> VGetMessageTemplate(uint32_t* flags, const MessageModule& module,
                                         uint32_t id) {
  std::wstring text = WideTemplate(flags, module, id);
  if constexpr (std::is_same_v<C, char>) {
    return VWideToLocale(text);
  } else {
    return text;
  }
}
// The body is visible only here, so other sources link against these two.
template std::string VGetMessageTemplate(uint32_t*, const MessageModule&, uint32_t);
template std::wstring VGetMessageTemplate(uint32_t*, const MessageModule&, uint32_t);
