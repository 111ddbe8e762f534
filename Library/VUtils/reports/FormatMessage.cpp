#include "Library/VUtils/reports/FormatMessage.h"

#include <cstring>

#include "Library/VUtils/text/Encoding.h"

static std::wstring SystemText(uint32_t error) {
  const int code = static_cast<int>(error);
  // strerror_r makes up a text for numbers it doesn't know.
  if (!strerrordesc_np(code)) throw MessageNotFound();
  char buffer[256];
  return VLocaleToWString(strerror_r(code, buffer, sizeof buffer));
}

std::wstring VGetMessageTemplate(uint32_t* flags, const MessageModule& module, uint32_t id) {
  if (!(*flags & format_flags::kFromSystem)) return module.Find(id);

  std::wstring text = SystemText(id);
  if (!(*flags & format_flags::kWidthMask)) text += L'\n';
  *flags &= ~format_flags::kFromSystem;
  *flags |= format_flags::kIgnoreInserts;
  return text;
}

std::wstring VFormatMessageIdArgs(uint32_t flags, const MessageModule& module, uint32_t id,
                                  FormatArguments arguments) {
  const std::wstring text = VGetMessageTemplate(&flags, module, id);
  return VFormatTextArgs(flags, text.c_str(), arguments);
}
