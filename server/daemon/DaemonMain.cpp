#include "server/daemon/DaemonMain.h"

#include <sys/stat.h>
#include <unistd.h>

#include <csignal>

#include "CommonCrypto/SharedStringKey.h"
#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/profile/ProfileMessages.h"
#include "config/profile/ProfileStore.h"
#include "server/daemon/DaemonLog.h"
#include "server/daemon/DaemonMessages.h"
#include "server/daemon/Detachment.h"
#include "server/daemon/PidFile.h"
#include "server/daemon/ProgramNames.h"
#include "server/daemon/SharedMessages.h"
#include "server/daemon/VServerUnix.h"
#include "server/logging/LogSettings.h"
#include "server/session/ProcessTitle.h"

static VReportMessageParams LastError() {
  return VReportMessageParams(static_cast<uint32_t>(VGetLastError()));
}

// Logs all faults, and returns the first one.
static uint32_t TestConfiguration(VServerUnix& server, bool isForReload, DaemonLog& log) {
  const uint32_t error = server.TestConfiguration(isForReload);
  const uint32_t folderError = log.TestFolder();
  return error != 0 ? error : folderError;
}

// Asks the running daemon to read its configuration anew.
static uint32_t SignalDaemon(const VServerUnix& server, const wchar_t* program, DaemonLog& log) {
  const VUnicodeString pidFile = server.ChoosePidFile();
  const pid_t pid = ReadPidFile(pidFile);
  if (pid == 0) return log.Fail(VReportMessageParams(msg::PidFileNotReadable).With(pidFile));

  VReportMessageParams message(msg::SendingHangup);
  message.With(program).AddFormattedInsert(L"%1!05d!", static_cast<uint64_t>(pid));
  ReportMessage(topic::kInformation, message);
  if (!RunsThisProgram(pid)) return log.Fail(VReportMessageParams(ESRCH));
  return kill(pid, SIGHUP) == 0 ? 0 : log.Fail(LastError());
}

static uint32_t Serve(VServerUnix& server, RunMode mode, DaemonLog& log) {
  // The program that starts the daemon may have blocked signals.
  sigset_t blocked;
  sigemptyset(&blocked);
  sigprocmask(SIG_SETMASK, &blocked, nullptr);
  Detachment detachment;
  if (mode == RunMode::Debug) {
    log.AddDebugConsole();
  } else {
    const pid_t daemon = detachment.Fork();
    if (daemon > 0) return static_cast<uint32_t>(detachment.Await(daemon));
    if (daemon == -1) return log.Fail(LastError());
  }
  if (chdir("/") != 0) return log.Fail(LastError());
  umask(077);

  if (const uint32_t error = log.AddFiles(server)) return error;
  log.AddSyslog();
  ApplyLogSettings();
  if (mode == RunMode::Daemon) log.AddErrorConsole();
  if (const uint32_t error = server.Start()) {
    Report(topic::kError, msg::ServiceNotStarted);
    return error;
  }
  server.RefreshFilters();
  return server.Run([&] {
    if (mode == RunMode::Debug) return;
    log.RemoveConsole();
    detachment.Finish();
  });
}

// Only the folder's links are resolved: the file itself may be a link that is changed or replaced
// before the next reload.
static bool FindConfigFile(const VUnicodeString& given, VUnicodeString& path,
                           IReportMessageParams& error) {
  if (!VFileStatus(given.c_str()).Exists()) {
    error.Reset(VGetLastError());
    return false;
  }
  VUnicodeString name;
  const VUnicodeString folder = VSplitPath(given, name);
  if (!VGetRealPath(folder.IsEmpty() ? L"." : folder.c_str(), path, error)) return false;
  path = VCombinePath(path, name);
  return true;
}

static uint32_t RunProgram(VArgumentList& arguments, const DaemonProgram& program, DaemonLog& log) {
  DaemonCommandLine commandLine;
  VReportMessageParams error;
  if (!commandLine.Parse(arguments, program.name, error)) return log.Fail(error);

  VUnicodeString configPath;
  if (!FindConfigFile(commandLine.configPath, configPath, error)) {
    log.Fail(VReportMessageParams(msg::ConfigFileNotOpened)
                 .With(commandLine.configPath)
                 .With(error.GetSingleLineTextTrimmed()));
    return error.GetMessageId();
  }
  SetConfigPath(configPath);
  if (commandLine.usesProfileStore) SetProfileStoreRoot(configPath.c_str());

  const RunMode mode = commandLine.mode;
  if (mode == RunMode::Version) {
    log.AddConsole();
    Report(topic::kInformation, msg::ProductVersion, GetProductName(),
           FormatVersionText(kProductVersion));
    return 0;
  }
  // A test shows the configuration's warnings on the console, and resolves paths from "/", as the
  // daemon does.
  const bool isForReload = mode == RunMode::SignalDaemon;
  const bool onlyTests = isForReload || mode == RunMode::TestConfiguration;
  if (onlyTests) {
    log.AddConsole();
    if (chdir("/") != 0) return log.Fail(LastError());
  }

  const VUnknownPointer<VServerUnix> server = program.createServer();
  server->SetRunMode(mode);
  if (!server->Initialize(error)) return log.Fail(error);
  uint32_t failure = server->GetConfigError() == 0 ? 0 : log.Fail(server->GetConfigError());
  if (!onlyTests) return failure == 0 ? Serve(*server, mode, log) : failure;

  if (failure == 0) failure = TestConfiguration(*server, isForReload, log);
  if (failure == 0) {
    Report(topic::kInformation, msg::ConfigurationValid, commandLine.configPath);
    return isForReload ? SignalDaemon(*server, program.name, log) : 0;
  }
  if (isForReload) Report(topic::kInformation, msg::HangupNotSent, program.name);
  return failure;
}

int DaemonMain(int argc, char** argv, const DaemonProgram& program) {
  PrepareProcessTitle(argv);
  // The caller's open descriptors may be locks, or pipes whose other end waits for them to close.
  close_range(STDERR_FILENO + 1, ~0U, 0);
  CarrySharedMessages();
  UseProgramLocale();
  InitializeProtectedStrings();
  SetApplicationName(program.applicationName);
  VArgumentList arguments;
  arguments.SetArgs(argc, argv);
  DaemonLog log;
  return static_cast<int>(RunProgram(arguments, program, log));
}
