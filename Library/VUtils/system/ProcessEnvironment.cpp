/*
 * Asks the kernel, the C library and the user database about the process, its machine and its
 * users, and turns the answers into the program's strings. Lookups of users all run through
 * GetUserText, which takes the field wanted and the function that finds the entry.
 */
#include "Library/VUtils/system/ProcessEnvironment.h"

#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <thread>
#include <vector>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Encoding.h"

VUnicodeString VGetModuleFileName() {
  char path[PATH_MAX];
  const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
  if (length < 0) return {};
  // readlink writes no null at the end, so the length goes along.
  return VFileNameFromNative({path, static_cast<size_t>(length)});
}

VUnicodeString GetExecutableFolder() {
  VUnicodeString name;
  return VSplitPath(VGetModuleFileName(), name);
}

static bool GetNodeName(VUnicodeString& out) {
  utsname system;
  if (uname(&system) != 0) return false;
  out = VUnicodeString(system.nodename);
  return true;
}

bool VGetComputerName(VUnicodeString& out, ComputerName kind) {
  if (kind == ComputerName::Node) return GetNodeName(out);
  // The zeros and the byte held back end the name with a null even if it was cut short.
  char name[256] = {};
  if (gethostname(name, sizeof name - 1) != 0) return false;
  out = VUnicodeString(name);
  return true;
}

VUnicodeString VGetHostName() {
  VUnicodeString name;
  VGetComputerName(name);
  return name;
}

unsigned VGetProcessorCount() {
  const unsigned count = std::thread::hardware_concurrency();
  return count ? count : 2;
}

// `findUser` is getpwuid_r or getpwnam_r without its first argument.
template <class FindUser>
static bool GetUserText(char* passwd::*field, FindUser findUser, VUnicodeString& out) {
  // The entry's fields point into this buffer, so `out` is made before it goes. ERANGE means that
  // it was too small: 1024 bytes, then 2048, and so on.
  std::vector<char> texts(1024);
  passwd entry;
  passwd* found = nullptr;
  int error;
  while ((error = findUser(&entry, texts.data(), texts.size(), &found)) == ERANGE) {
    texts.resize(texts.size() * 2);
  }
  // An unknown user is no error to the system: it answers 0 and leaves `found` null.
  if (error || !found) return false;
  out = VFileNameFromNative(found->*field);
  return true;
}

static bool GetCurrentUserText(char* passwd::*field, VUnicodeString& out) {
  // The real user, which a change of the effective one leaves as it is.
  return GetUserText(
      field, [](auto... rest) { return getpwuid_r(getuid(), rest...); }, out);
}

VUnicodeString VGetCurrentUserName() {
  VUnicodeString name;
  GetCurrentUserText(&passwd::pw_name, name);
  name.MakeSecure();
  return name;
}

bool VGetCurrentUserHomeDirectory(VUnicodeString& out) {
  return GetCurrentUserText(&passwd::pw_dir, out);
}

bool VGetUserHomeDirectory(const wchar_t* user, VUnicodeString& out) {
  std::string name;
  const auto findUser = [&](auto... rest) { return getpwnam_r(name.c_str(), rest...); };
  // The name is converted first, since findUser reads it by reference.
  return VFileNameToNative(user, name) && GetUserText(&passwd::pw_dir, findUser, out);
}
