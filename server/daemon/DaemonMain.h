#pragma once

#include <functional>

#include "Library/VUtils/objects/VUnknownPointer.h"

class VServerUnix;

// What tells one daemon from another before there is a server object.
struct DaemonProgram {
  const wchar_t* name;             // «tervoxd»
  const wchar_t* applicationName;  // «TervoxSSH2», the name of its logs
  std::function<VUnknownPointer<VServerUnix>()> createServer;
};

// The whole life of a daemon: command line, configuration, detaching, serving. Returns the exit
// status. Before, the program has passed the message lists of its own rooms to CarryMessages.
int DaemonMain(int argc, char** argv, const DaemonProgram& program);
