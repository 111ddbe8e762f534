#include "server/interfaces/UserLimits.h"

#include <sys/resource.h>

#include <algorithm>
#include <optional>

#include "server/interfaces/RunAs.h"

namespace {

struct ChangedLimit {
  rlimit own;    // the daemon's
  rlimit users;  // what PAM asked for
};

bool isRecording = false;
std::optional<ChangedLimit> changed[RLIM_NLIMITS];

int SetLimit(int resource, const rlimit& limit) {
  return prlimit(0, static_cast<__rlimit_resource>(resource), &limit, nullptr);
}

int RecordLimit(int resource, const rlimit& wanted) {
  rlimit own;
  if (getrlimit(resource, &own) != 0) return -1;
  if (changed[resource]) own = changed[resource]->own;
  const rlim_t soft = resource == RLIMIT_FSIZE ? own.rlim_cur : wanted.rlim_cur;
  if (SetLimit(resource, {soft, std::max(own.rlim_max, wanted.rlim_max)}) != 0) return -1;
  changed[resource] = {own, wanted};
  if (resource == RLIMIT_FSIZE) SetUserFileSizeLimit(wanted.rlim_cur);
  return 0;
}

}  // namespace

// Takes the place of the C library's setrlimit for PAM's modules. The sanitizers call it before
// they are set up.
extern "C" int SetLimitForModule(int resource, const rlimit* limit) __asm__("setrlimit");
__attribute__((no_sanitize("address"))) int SetLimitForModule(int resource, const rlimit* limit) {
  if (isRecording) return RecordLimit(resource, *limit);
  return prlimit(0, static_cast<__rlimit_resource>(resource), limit, nullptr);
}

void RecordUserLimits(const std::function<void()>& openSession) {
  isRecording = true;
  openSession();
  isRecording = false;
}

bool ImposeUserLimits() {
  for (int resource = 0; resource < RLIM_NLIMITS; ++resource) {
    if (changed[resource] && SetLimit(resource, changed[resource]->users) != 0) return false;
  }
  return true;
}

void ForgetUserLimits() {
  for (int resource = 0; resource < RLIM_NLIMITS; ++resource) {
    if (changed[resource]) SetLimit(resource, changed[resource]->own);
    changed[resource].reset();
  }
  SetUserFileSizeLimit(RLIM_INFINITY);
}
