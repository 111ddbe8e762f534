#pragma once

#include "Library/VUtils/text/VBasicString.h"

// A user whose .tervoxrc names a locale sees file names decoded in it, while the file system, its
// rules and the triggers see the same bytes decoded in the daemon's. A protocol passes every path
// through these two. Both take and return UTF-8, and change nothing for other users.
VString PathFromClient(const VString& path);
VString PathToClient(const VString& path);
