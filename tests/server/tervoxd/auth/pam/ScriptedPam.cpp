#include <security/pam_modules.h>

extern "C" {

// In the test program.
int OnPamCall(pam_handle_t* pam, const char* call);

int pam_sm_authenticate(pam_handle_t* pam, int, int, const char**) {
  return OnPamCall(pam, "authenticate");
}
int pam_sm_setcred(pam_handle_t* pam, int, int, const char**) {
  return OnPamCall(pam, "credentials");
}
int pam_sm_acct_mgmt(pam_handle_t* pam, int, int, const char**) {
  return OnPamCall(pam, "account");
}
int pam_sm_chauthtok(pam_handle_t* pam, int flags, int, const char**) {
  return flags & PAM_PRELIM_CHECK ? PAM_SUCCESS : OnPamCall(pam, "change");
}

}  // extern "C"
