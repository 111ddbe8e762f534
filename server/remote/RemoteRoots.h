#pragma once

#include "Library/VUtils/text/VBasicString.h"

// At a daemon's start: lets its file systems serve roots that lie on other SFTP servers, to which
// it introduces itself as `product` unless the configuration has an identification.
void RegisterRemoteRoots(const VUnicodeString& product);
