#pragma once

#include <string>
#include <string_view>

#include "Library/VUtils/net/ISocket.h"

// Resolves \b \e \n \r \t and up to three octal digits after a backslash. A backslash before any
// other character is dropped.
std::string UnescapeProxyText(std::string_view text);

// Puts the host for %h, the port for %p and one percent sign for two. What is put in isn't scanned
// again. Any other letter after a percent sign is msg::ProxyTemplateInvalid.
SocketStatus ExpandProxyTemplate(std::string& text, std::string_view host, uint16_t port);

// Whether a host can stand in a line of text as one word: no blanks, no control characters.
bool IsOneWord(std::string_view host);
