#include "server/daemon/DaemonCommandLine.h"

#include <wchar.h>

#include "Library/VUtils/log/VersionText.h"
#include "server/daemon/DaemonMessages.h"
#include "ssh/transport/LibrarySettings.h"

static VReportMessageParams MakeUsage(const wchar_t* program) {
  return VReportMessageParams(msg::Usage)
      .With(FormatVersionText(kProductVersion))
      .With(SSH2::GetLibraryVersionText())
      .With(program);
}

struct ModeWord {
  const wchar_t* word;
  RunMode mode;
};
static constexpr ModeWord kModeWords[] = {
    {L"-version", RunMode::Version},     {L"-debug", RunMode::Debug},
    {L"-t", RunMode::TestConfiguration}, {L"-test_config", RunMode::TestConfiguration},
    {L"-reload", RunMode::SignalDaemon}, {L"-restart", RunMode::SignalDaemon},
};

// Whether the argument is this option, which may also begin with two dashes.
static bool Is(const wchar_t* argument, const wchar_t* word) {
  const bool hasTwoDashes = wcsncmp(argument, L"--", 2) == 0;
  return wcscasecmp(argument + hasTwoDashes, word) == 0;
}

static const ModeWord* FindMode(const wchar_t* argument) {
  for (const ModeWord& candidate : kModeWords) {
    if (Is(argument, candidate.word)) return &candidate;
  }
  return nullptr;
}

bool DaemonCommandLine::Parse(VArgumentList& arguments, const wchar_t* program,
                              IReportMessageParams& error) {
  const auto refuse = [&](const wchar_t* argument) {
    error.Reset(msg::ArgumentNotValid);
    error.AddInsert(argument);
    error.AddInsert(MakeUsage(program).GetText());
    return false;
  };

  wchar_t** const end = arguments.GetArgv() + arguments.GetArgc();
  for (wchar_t** next = arguments.GetArgv() + 1; next < end; ++next) {
    const wchar_t* const argument = *next;
    if (Is(argument, L"-help") || Is(argument, L"-h")) {
      const VReportMessageParams usage = MakeUsage(program);
      error.CopyFrom(&usage);
      return false;
    }
    if (const ModeWord* word = FindMode(argument)) {
      if (mode != RunMode::Daemon) return refuse(argument);
      mode = word->mode;
      continue;
    }

    const bool isStore = Is(argument, L"-store");
    if (!isStore && !Is(argument, L"-config") && !Is(argument, L"-f")) return refuse(argument);
    if (++next == end) return refuse(argument);
    if (!isStore) {
      configPath = *next;
    } else if (Is(*next, L"inifile")) {
      usesProfileStore = true;
    } else {
      return refuse(*next);
    }
  }
  return true;
}
