#pragma once

#include <string>

#include "Library/VUtils/messages/MessageModule.h"
#include "Library/VUtils/text/FormatText.h"

// The template of a message identifier, or with kFromSystem the system's text of an errno. *flags
// loses kFromSystem and gains kIgnoreInserts for system texts. Throws MessageNotFound.
std::wstring VGetMessageTemplate(uint32_t* flags, const MessageModule& module, uint32_t id);

// The template filled as VFormatTextArgs fills it.
std::wstring VFormatMessageIdArgs(uint32_t flags, const MessageModule& module, uint32_t id,
                                  FormatArguments arguments);
template <class... Arguments>
std::wstring VFormatMessageId(uint32_t flags, const MessageModule& module, uint32_t id,
                              const Arguments&... arguments) {
  const FormatArgument list[] = {FormatArgument(arguments)..., FormatArgument()};
  return VFormatMessageIdArgs(flags, module, id, {list, sizeof...(arguments)});
}
