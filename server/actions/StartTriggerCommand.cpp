#include "server/actions/StartTriggerCommand.h"

#include <fcntl.h>
#include <unistd.h>

#include <csignal>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/text/Encoding.h"

[[noreturn]] static void BecomeCommand(char* const* arguments) {
  signal(SIGPIPE, SIG_DFL);
  closefrom(0);
  if (open("/dev/null", O_RDWR) == 0 && dup(0) == 1 && dup(0) == 2) {
    execvp(arguments[0], arguments);
  }
  _exit(errno);
}

pid_t StartTriggerCommand(const VStringArray& arguments) {
  if (arguments.IsEmpty()) {
    VSetLastError(ENOTSUP);
    return -1;
  }
  std::vector<std::string> texts(arguments.GetCount());
  std::vector<char*> pointers;
  for (size_t i = 0; i < texts.size(); ++i) {
    if (!VFileNameToNative(arguments[i], texts[i])) return -1;
    pointers.push_back(texts[i].data());
  }
  pointers.push_back(nullptr);

  const pid_t pid = fork();
  if (pid == 0) BecomeCommand(pointers.data());
  return pid;
}
