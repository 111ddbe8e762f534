#pragma once

#include "config/items/VirtualRoot.h"
#include "ssh/client/IAuthenticatorUI.h"

// Answers the prompts of a log-in method from a root's settings. After a failure it gives up, since
// there is nobody to ask. Null for methods other than "password" and "publickey".
VUnknownPointer<SSH2::IMethodUI> CreateStoredCredentials(const VString& method,
                                                         const VirtualRoot::Remote& settings);
