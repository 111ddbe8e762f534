#include "server/interfaces/RunAs.h"

#include <cstdlib>
#include <system_error>

#include "Library/VUtils/system/ProcessGroups.h"

namespace {

UserPointer impersonated;

rlim_t userFileSizeLimit = RLIM_INFINITY;
rlimit ownFileSizeLimit;

void ApplyFileSizeLimit(bool forUser) {
  if (userFileSizeLimit == RLIM_INFINITY) return;
  rlimit limit = ownFileSizeLimit;
  if (forUser) limit.rlim_cur = userFileSizeLimit;
  if (setrlimit(RLIMIT_FSIZE, &limit) != 0) std::abort();
}

// Switches to the identity of `user`, or to the daemon's own if it is null. False with the cause in
// errno; the process then works as the daemon.
bool SwitchTo(IUser* user) {
  if (user == impersonated.Get()) return true;
  if (impersonated) {
    if (!impersonated->RevertRaw()) std::abort();
    impersonated.Release();
    ApplyFileSizeLimit(/*forUser=*/false);
  }
  if (!user) return true;
  if (!user->ImpersonateRaw()) return false;
  impersonated = user;
  ApplyFileSizeLimit(/*forUser=*/true);
  return true;
}

// At its end, switches back to the identity that was in force at its beginning.
class IdentityRestorer {
 public:
  ~IdentityRestorer() {
    if (!SwitchTo(previous_.Get())) std::abort();
  }

 private:
  const UserPointer previous_ = impersonated;
};

}  // namespace

void RunAsUser(IUser& user, const std::function<void()>& function) {
  const IdentityRestorer restorer;
  if (!SwitchTo(&user)) std::abort();
  function();
}

void RunAsSelf(const std::function<void()>& function) {
  if (!impersonated) return function();
  const IdentityRestorer restorer;
  SwitchTo(nullptr);
  process_groups::RestoreOwn();  // `function` may create files without VFile, which does this
  function();
}

void RunWithUidOf(IUser& user, const std::function<void()>& function) {
  const uid_t uid = user.GetUid();
  if (impersonated) return RunAsUser(user, function);  // Scope always goes back to the daemon
  if (uid == process_groups::GetOwnUser() && userFileSizeLimit == RLIM_INFINITY) return function();

  class Scope {
   public:
    explicit Scope(uid_t uid) {
      if (!process_groups::Become(uid)) std::abort();
      ApplyFileSizeLimit(/*forUser=*/true);
    }
    ~Scope() {
      if (!process_groups::BecomeSelf()) std::abort();
      ApplyFileSizeLimit(/*forUser=*/false);
    }
  };
  const Scope scope(uid);
  function();
}

void SetUserFileSizeLimit(rlim_t bytes) {
  userFileSizeLimit = bytes;
  getrlimit(RLIMIT_FSIZE, &ownFileSizeLimit);
}

void RunWithOwnFileSizeLimit(const std::function<void()>& function) {
  rlimit current;
  if (userFileSizeLimit == RLIM_INFINITY || getrlimit(RLIMIT_FSIZE, &current) != 0)
    return function();
  setrlimit(RLIMIT_FSIZE, &ownFileSizeLimit);
  function();
  if (setrlimit(RLIMIT_FSIZE, &current) != 0) std::abort();
}

IUser* GetImpersonatedUser() {
  return impersonated.Get();
}

Impersonator::Impersonator(IUser& user) : previous_(impersonated) {
  if (SwitchTo(&user)) return;
  const int error = errno;
  if (!SwitchTo(previous_.Get())) std::abort();
  throw std::system_error(error, std::generic_category());
}

Impersonator::~Impersonator() {
  if (!SwitchTo(previous_.Get())) std::abort();
}
