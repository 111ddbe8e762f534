#pragma once

#include <string>
#include <vector>

#include "Library/VUtils/net/IInternetAddress.h"

// These make the words of a proxy command from its template. Blanks and tabs separate words, except
// between double quotes, which stay in the word. The template is split first, so a host that is put
// in never makes more words. No words: the template is blank, or ExpandProxyTemplate refuses it.

std::vector<std::string> ExpandConnectCommand(std::string_view text, std::string_view host,
                                              uint16_t port);

// %llh and %llp stand for the host and port of the listener on this machine, %rbh and %rbp for
// those to bind on the remote one. Without an address they are empty.
std::vector<std::string> ExpandListenCommand(std::string_view text,
                                             const IInternetAddress* listener,
                                             const IInternetAddress* remoteBind);

// The path at which the user's login shell finds a program, with the PATH of the user's profile.
// Empty if that takes more than 20 seconds.
std::string FindProgramWithLoginShell(std::string word);
