#pragma once

#include "Library/VUtils/text/VBasicString.h"

// Clients send and get paths as bytes, the server works in UTF-8. These two convert between them,
// for users with a locale of their own, too. FTPS and scp's command line decode paths themselves,
// and use only the other two below.
VString PathFromClient(std::string_view bytes);
VString PathToClient(const VString& path);

// If a user's .tervoxrc names a locale, the client sees the names on disk decoded in that locale.
// The file system, its rules and the triggers see the same bytes decoded in the daemon's. These two
// convert from one to the other. Both take and return UTF-8, and change nothing for other users.
VString PathFromUserLocale(const VString& path);
VString PathToUserLocale(const VString& path);
