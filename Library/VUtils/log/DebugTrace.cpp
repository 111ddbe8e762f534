#include "Library/VUtils/log/DebugTrace.h"

#include <unistd.h>

#include <memory>
#include <mutex>

#include "Library/VUtils/system/VTextFile.h"

// Created once, whether it succeeds or not. A forked process begins a file of its own: two would
// write over each other's lines.
static VTextFile& GetTraceFile() {
  static std::unique_ptr<VTextFile> file;
  static pid_t owner = 0;
  if (owner != getpid()) {
    owner = getpid();
    file = std::make_unique<VTextFile>();
    file->SetSecurityAttributes(VSecurityAttributes(0600));
    VUnicodeString path;
    file->CreateTempFile(L"/tmp", L"MarvossTrace", 0, &path);
  }
  return *file;
}

void WriteDebugTrace(const std::wstring& text) {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  VUnicodeString line = VTime::Now().Format(L"%Y-%m-%d %H:%M:%S.000 : ");
  line.Append(text);
  GetTraceFile().Write(line);
}
