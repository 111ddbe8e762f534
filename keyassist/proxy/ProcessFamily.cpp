#include "keyassist/proxy/ProcessFamily.h"

#include <dirent.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

namespace {

struct Process {
  pid_t parent;
  uint64_t startTime;
};

// Nothing when it has ended.
std::optional<Process> ReadProcess(pid_t id) {
  constexpr int kParentField = 4, kStartTimeField = 22;
  std::string text;
  std::getline(std::ifstream("/proc/" + std::to_string(id) + "/stat"), text, '\0');
  std::istringstream fields(text.substr(text.rfind(')') + 1));  // behind the name, which is free
  char state = 0;
  Process process;
  fields >> state >> process.parent;
  for (int field = kParentField + 1; field < kStartTimeField; ++field) fields >> text;
  if (!(fields >> process.startTime) || state == 'Z') return {};
  return process;
}

std::map<pid_t, Process> ListProcesses() {
  std::map<pid_t, Process> processes;
  DIR* folder = opendir("/proc");
  if (!folder) return processes;
  while (const dirent* entry = readdir(folder)) {
    const pid_t id = atoi(entry->d_name);
    if (const auto process = ReadProcess(id)) processes[id] = *process;
  }
  closedir(folder);
  return processes;
}

}  // namespace

void ProcessFamily::SetHead(pid_t head) {
  // In a container /proc may list the processes of another namespace, where this number belongs to
  // a stranger. Our child has us as its parent.
  const auto process = ReadProcess(head);
  if (process && process->parent == getpid()) startTimes_[head] = process->startTime;
}

void ProcessFamily::Update() {
  if (startTimes_.empty()) return;
  const std::map<pid_t, Process> running = ListProcesses();
  std::erase_if(startTimes_, [&](const auto& member) {
    const auto found = running.find(member.first);
    return found == running.end() || found->second.startTime != member.second;
  });
  for (size_t known = 0; known < startTimes_.size();) {
    known = startTimes_.size();
    for (const auto& [id, process] : running) {
      if (startTimes_.contains(process.parent)) startTimes_[id] = process.startTime;
    }
  }
}

void ProcessFamily::Signal(int number) {
  Update();
  for (const auto& [id, startTime] : startTimes_) kill(id, number);
}

bool ProcessFamily::HasEnded() {
  Update();
  return startTimes_.empty();
}
