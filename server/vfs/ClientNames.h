#pragma once

#include "Library/VUtils/text/VBasicString.h"

// A protocol passes every path through these two. The client's side is the bytes that he sends and
// is sent, the server's side UTF-8.
VString PathFromClient(std::string_view bytes);
VString PathToClient(const VString& path);

// The part of it that depends on the user: one whose .tervoxrc names a locale sees file names
// decoded in it, while the file system, its rules and the triggers see the same bytes decoded in
// the daemon's. Both take and return UTF-8, and change nothing for other users.
VString PathFromUserLocale(const VString& path);
VString PathToUserLocale(const VString& path);
