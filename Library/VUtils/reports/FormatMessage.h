#pragma once

#include <string>

#include "Library/VUtils/messages/MessageModule.h"
#include "Library/VUtils/text/FormatText.h"

// Each answers wide text, or text of the locale as in VFormatMessageId<char>(...).

// The template of a message identifier, or with kFromSystem the system's text of an errno. *flags
// loses kFromSystem and gains kIgnoreInserts for system texts. Throws MessageNotFound.
template <class C = wchar_t>
std::basic_string<C> VGetMessageTemplate(uint32_t* flags, const MessageModule& module, uint32_t id);

// The template filled as VFormatTextArgs fills it. No program calls these yet.
template <class C = wchar_t>
std::basic_string<C> VFormatMessageIdArgs(uint32_t flags, const MessageModule& module, uint32_t id,
                                          FormatArguments arguments) {
  const std::basic_string<C> text = VGetMessageTemplate<C>(&flags, module, id);
  return VFormatTextArgs(flags, text.c_str(), arguments);
}
template <class C = wchar_t, class... Arguments>
std::basic_string<C> VFormatMessageId(uint32_t flags, const MessageModule& module, uint32_t id,
                                      const Arguments&... arguments) {
  const FormatArgument list[] = {FormatArgument(arguments)..., FormatArgument()};
  return VFormatMessageIdArgs<C>(flags, module, id, {list, sizeof...(arguments)});
}
