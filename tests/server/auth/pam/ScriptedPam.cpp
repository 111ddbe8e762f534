/*
 * Passes PAM's calls on to OnPamCall as a name and the application's conversation, and returns its
 * result to PAM.
 */
#include <security/pam_modules.h>

extern "C" {

// In the test program.
int OnPamCall(const pam_conv* conversation, const char* call);

static int Forward(pam_handle_t* pam, const char* call) {
  const void* conversation = nullptr;
  pam_get_item(pam, PAM_CONV, &conversation);
  return OnPamCall(static_cast<const pam_conv*>(conversation), call);
}

int pam_sm_authenticate(pam_handle_t* pam, int, int, const char**) {
  return Forward(pam, "authenticate");
}
int pam_sm_setcred(pam_handle_t* pam, int, int, const char**) {
  return Forward(pam, "credentials");
}
int pam_sm_acct_mgmt(pam_handle_t* pam, int, int, const char**) {
  return Forward(pam, "account");
}
int pam_sm_chauthtok(pam_handle_t* pam, int flags, int, const char**) {
  // PAM makes this call twice for one change of a password, first with PAM_PRELIM_CHECK. Answering
  // that pass here lets OnPamCall see "change" once.
  return flags & PAM_PRELIM_CHECK ? PAM_SUCCESS : Forward(pam, "change");
}

}  // extern "C"
