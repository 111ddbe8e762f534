#pragma once

#include "Library/VUtils/text/VBasicString.h"

// A daemon calls this at its start, so that its file systems can serve roots on other SFTP servers.
// It identifies itself to these servers as `product` unless the configuration has another
// identification.
void RegisterRemoteRoots(const VUnicodeString& product);
