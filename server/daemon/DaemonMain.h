#pragma once

#include <functional>

#include "Library/VUtils/objects/VUnknownPointer.h"

class VServerUnix;

// What each daemon passes to DaemonMain.
struct DaemonProgram {
  const wchar_t* name;             // «tervoxd»
  const wchar_t* applicationName;  // «TervoxFTPS», for the log
  std::function<VUnknownPointer<VServerUnix>()> createServer;
};

// Runs a daemon: reads the command line and the configuration, detaches from the terminal and
// serves. Returns the exit status. The program first passes the message lists of its own rooms to
// CarryMessages.
int DaemonMain(int argc, char** argv, const DaemonProgram& program);
