#pragma once

#include <cstdint>
#include <optional>

#include "Library/VUtils/text/VBasicString.h"

// How to reach a server through a proxy.
struct ProxySettings {
  VString kind;  // see ProxySelection.cpp; empty: directly
  VString host;
  uint16_t port = 1080;
  std::optional<VString> user, password;  // nothing: the user declined to give them
  // What a generic proxy sends before it takes its command. With «Proxy Command», the command
  // that listens: see VProxyCommandSocket.h.
  VString prompt;
  VString command;  // see ProxyTemplate.h and ProxyCommandLine.h
};
