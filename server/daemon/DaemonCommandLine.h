#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/text/VArgumentList.h"

enum class RunMode {
  Debug,  // one connection in the foreground, logged to the console
  Daemon,
  Version,
  TestConfiguration,
  SignalDaemon,  // has the running daemon read its configuration anew
};

// What a daemon was started with.
struct DaemonCommandLine {
  VUnicodeString configPath{L"/usr/local/etc/tervoxd_config"};
  RunMode mode = RunMode::Daemon;
  bool usesProfileStore = false;  // `configPath` is a folder with a tree of .ini files

  // False if there is nothing to run: `error` then has a message that shows the usage.
  bool Parse(VArgumentList& arguments, const wchar_t* program, IReportMessageParams& error);
};
