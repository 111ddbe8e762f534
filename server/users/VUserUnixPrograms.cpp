/*
 * Starts a program as the logged-in user and connects it to pipes. StartProcess prepares
 * arguments, environment and home, hands them to ChildProgram with a callback that takes on the
 * user's identity, and then turns the child's reports into log entries and an error code. It
 * relies on the program settings that a log-in leaves in the identity, and on the jail for
 * chrooted users.
 */
#include <unistd.h>

#include "config/accounts/LoginShell.h"
#include "server/interfaces/ITervox.h"
#include "server/users/ChildProgram.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"
#include "server/users/VUserUnix.h"

// Creates the pipes. The child's ends belong to the user, as programs may open them again by names
// such as /dev/stdin.
static bool CreatePipes(ProcessPipes& ours, ProcessPipes& childs, const IUser& user) {
  const auto give = [&](int end) { return fchown(end, user.GetUid(), user.GetGid()) == 0; };
  if (CreatePipe(childs.input, ours.input) && CreatePipe(ours.output, childs.output) &&
      CreatePipe(ours.error, childs.error) && give(childs.input) && give(childs.output) &&
      give(childs.error)) {
    return true;
  }
  // Saved first, as closing the pipes may overwrite the error that the caller is to see.
  const int error = VGetLastError();
  ours.Close();
  childs.Close();
  VSetLastError(error);
  return false;
}

// False for a chrooted user whose account has a shell such as nologin. The home is this user's root
// folder, so the user could put any program in the place of nologin.
bool VUserUnix::MayRunPrograms() const {
  return !who_->programSettings->isChrooted || !IsNoShell(who_->account->shell.c_str());
}

bool VUserUnix::StartProcess(ProcessPipes& pipes, const VString& program,
                             const std::vector<VString>& arguments,
                             const EnvironmentTable& environment) {
  // BuildEnvironment fills the settings and LogOff clears them, so outside a log-in each start
  // ends here with EACCES.
  if (!who_->programSettings) {
    VSetLastError(EACCES);
    return false;
  }
  std::vector<char*> argumentPointers;
  for (const VString& text : arguments) argumentPointers.push_back(const_cast<char*>(text.c_str()));
  argumentPointers.push_back(nullptr);
  EnvironmentTable variables = environment;
  // Once the root folder is changed, the home is "/": with a home of /home/ann, a chrooted program
  // gets HOME=/, others /home/ann.
  const VString home =
      who_->programSettings->isChrooted ? VString("/") : who_->programSettings->home;
  if (who_->programSettings->isChrooted) variables["HOME"] = home;
  const EnvironmentBlock block(variables);
  const auto takeOnIdentity = [&, mayRun = MayRunPrograms()]() -> uint32_t {
    if (mayRun) return TakeOnIdentity();
    VSetLastError(EACCES);
    return msg::ProgramNotStarted;
  };
  if (who_->programSettings->isChrooted) (void)OpenJail();  // if it fails, the child reports why

  // An input of -1 asks for new pipes. Otherwise the caller's own descriptors go to the child, and
  // stay open here even on failure.
  const bool makesPipes = pipes.input == -1;
  ProcessPipes streams = pipes;
  if (makesPipes && !CreatePipes(pipes, streams, *this)) return false;
  std::vector<ChildReport> reports;
  pipes.process = ChildProgram{program.c_str(), argumentPointers.data(), block.Get(), home.c_str(),
                               streams,         takeOnIdentity}
                      .Start(reports);
  int error = pipes.process == -1 ? VGetLastError() : 0;
  if (pipes.process != -1) GetServer()->RegisterChild(pipes.process, nullptr);
  // While this process held the child's ends, reading the program's output would never reach the
  // end.
  if (makesPipes) streams.Close();

  // A fatal report makes the start fail even though a process was created; others are just passed
  // on. A report that onReport accepts isn't logged.
  for (const ChildReport& report : reports) {
    if (report.IsFatal()) error = report.error;
    if (pipes.onReport && pipes.onReport(report.message, report.error)) continue;
    LogForUser(*this, GetUserName(), topic::kError, DescribeReport(report, program, home));
  }
  if (error == 0) return true;
  if (makesPipes) pipes.Close();
  VSetLastError(error);
  return false;
}

VReportMessageParams VUserUnix::DescribeReport(const ChildReport& report, const VString& program,
                                               const VString& home) const {
  VReportMessageParams message = MakeSessionMessage(*this, report.message);
  // Names the real path, since `home` is just "/" for a chrooted user.
  if (report.message == msg::RootNotChanged) message.AddInsert(who_->programSettings->home);
  if (report.message == msg::HomeNotEntered) message.AddInsert(home);
  if (report.message == msg::ProgramNotStarted) message.AddInsert(program);
  AddInsert(message, ErrorText{report.error});
  return message;
}
