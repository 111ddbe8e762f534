#include "server/interfaces/UserLimits.h"

#include <sys/resource.h>

#include <array>
#include <optional>

#include "server/interfaces/RunAs.h"

static bool isRecording = false;
static std::array<std::optional<rlimit>, RLIM_NLIMITS> usersLimits;

static int SetLimit(int resource, const rlimit& limit) {
  return prlimit(0, static_cast<__rlimit_resource>(resource), &limit, nullptr);
}

// Takes the place of the C library's setrlimit, which PAM's modules call. It isn't instrumented, as
// the address sanitizer calls it before it is ready itself.
extern "C" int SetLimitForModule(int resource, const rlimit* limit) __asm__("setrlimit");
__attribute__((no_sanitize("address"))) int SetLimitForModule(int resource, const rlimit* limit) {
  if (!isRecording) return SetLimit(resource, *limit);
  usersLimits[static_cast<size_t>(resource)] = *limit;
  return 0;
}

void RecordUserLimits(const std::function<void()>& openPamSession) {
  isRecording = true;
  openPamSession();
  isRecording = false;
  if (const auto& size = usersLimits[RLIMIT_FSIZE]) SetUserFileSizeLimit(size->rlim_cur);
}

bool ImposeUserLimits() {
  for (int resource = 0; resource < RLIM_NLIMITS; ++resource) {
    const auto& limit = usersLimits[static_cast<size_t>(resource)];
    if (limit && SetLimit(resource, *limit) != 0) return false;
  }
  return true;
}

void ForgetUserLimits() {
  usersLimits = {};
  SetUserFileSizeLimit(RLIM_INFINITY);
}
