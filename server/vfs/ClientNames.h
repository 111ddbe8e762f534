#pragma once

#include "Library/VUtils/text/VBasicString.h"

// Each protocol passes every path through these two: clients send and get bytes, the server works
// in UTF-8.
VString PathFromClient(std::string_view bytes);
VString PathToClient(const VString& path);

// The part of this that depends on the user. If a user's .tervoxrc names a locale, file names are
// decoded in it for that user; the file system, its rules and the triggers see the same bytes
// decoded in the daemon's locale. Both take and return UTF-8, and change nothing for other users.
VString PathFromUserLocale(const VString& path);
VString PathToUserLocale(const VString& path);
