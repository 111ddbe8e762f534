#include "server/daemon/PidFile.h"

#include <unistd.h>

#include <charconv>
#include <cstdlib>
#include <fstream>
#include <string>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/VFile.h"
#include "Library/VUtils/text/Encoding.h"

bool WritePidFile(const VUnicodeString& path) {
  VFile file;
  const std::string line = std::to_string(getpid()) + "\n";
  return file.Open(path.c_str(), kWriteData, FileDisposition::CreateAlways) &&
         file.WriteAll(line.data(), line.size());
}

pid_t ReadPidFile(const VUnicodeString& path) {
  VFile file;
  VString line;
  if (!file.Open(path.c_str(), kReadData, FileDisposition::OpenExisting)) return 0;
  if (!file.ReadLine(line)) return 0;
  pid_t pid = 0;
  std::from_chars(line.c_str(), line.c_str() + line.length(), pid);
  return pid > 0 ? pid : 0;  // kill takes other numbers for groups of processes
}

bool RunsThisProgram(pid_t process) {
  const auto readName = [](const std::string& folder) {
    std::string name;
    std::getline(std::ifstream("/proc/" + folder + "/comm"), name);
    return name;
  };
  return readName(std::to_string(process)) == readName("self");
}

void DeletePidFile(const VUnicodeString& path) {
  if (ReadPidFile(path) == getpid()) VDeleteFile(path.c_str());
}

VUnicodeString TakeServicePidFilename() {
  const char* const path = getenv("PIDFILE");
  const VUnicodeString name = path ? VFileNameFromNative(path) : VUnicodeString();
  unsetenv("PIDFILE");
  return name;
}
