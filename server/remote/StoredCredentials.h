#pragma once

#include "config/items/VirtualRoot.h"
#include "ssh/client/IAuthenticatorUI.h"

// Answers the prompts of a log-in method from a root's settings, each once: there is nobody to ask
// after a failure. Null for a method other than "password" and "publickey".
VUnknownPointer<SSH2::IMethodUI> CreateStoredCredentials(const VString& method,
                                                         const VirtualRoot::Remote& settings);
