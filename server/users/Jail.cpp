#include "server/users/Jail.h"

#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <unistd.h>

// Whoever stands in a folder that others move out of his root could go on upwards from there, but
// not out of a mount. Some containers allow none.
static void MountOnItself(const char* folder) {
  if (unshare(CLONE_NEWNS) != 0) return;
  if (mount(nullptr, "/", nullptr, MS_REC | MS_SLAVE, nullptr) != 0) return;
  (void)mount(folder, folder, nullptr, MS_BIND | MS_REC, nullptr);
}

bool EnterJail(const char* folder) {
  MountOnItself(folder);
  return chroot(folder) == 0 && chdir("/") == 0 && prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0;
}
