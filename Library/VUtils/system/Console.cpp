#include "Library/VUtils/system/Console.h"

#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "Library/VUtils/text/Encoding.h"

bool VWriteStdout(const char* text) {
  return VWriteStream(stdout, std::string_view(text));
}
bool VWriteStdout(const wchar_t* text) {
  return VWriteStream(stdout, std::wstring_view(text));
}
bool VWriteStderr(const char* text) {
  return VWriteStream(stderr, std::string_view(text));
}
bool VWriteStderr(const wchar_t* text) {
  return VWriteStream(stderr, std::wstring_view(text));
}

// The stream's own functions don't serve: they take either narrow or wide text for the stream's
// whole life, and after an interruption don't tell how much was written.
bool VWriteStream(FILE* stream, std::string_view text) {
  fflush(stream);
  const int descriptor = fileno(stream);
  while (!text.empty()) {
    const ssize_t written = write(descriptor, text.data(), text.size());
    if (written >= 0) {
      text.remove_prefix(static_cast<size_t>(written));
    } else if (errno == EAGAIN) {
      pollfd writable{descriptor, POLLOUT, 0};
      poll(&writable, 1, -1);
    } else if (errno != EINTR) {
      return false;
    }
  }
  return true;
}

bool VWriteStream(FILE* stream, std::wstring_view text) {
  return VWriteStream(stream, VWideToLocale(text));
}
