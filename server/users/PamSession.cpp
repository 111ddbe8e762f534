#include "server/users/PamSession.h"

#include <grp.h>

#include <csignal>
#include <cstdlib>
#include <cstring>

#include "config/ServerConfig.h"
#include "server/users/RefusalTime.h"
#include "server/users/UserMessages.h"

PamSession::~PamSession() {
  End();
}

int PamSession::Start(const VString& service, const VString& account, const VString& clientHost) {
  service_ = service;
  account_ = account;
  lastError_.Reset(0);
  const pam_conv conversation = {Converse, this};
  const int result = pam_start(service.c_str(), account.c_str(), &conversation, &handle_);
  if (result != PAM_SUCCESS) {
    lastError_.Reset(msg::PamNotStarted);
    lastError_.AddFormattedInsert(L"%1!d!", static_cast<uint64_t>(result));
    return result;
  }
  pam_set_item(handle_, PAM_FAIL_DELAY, reinterpret_cast<const void*>(&DelayRefusal));
  // pam_systemd recognises SSH by this terminal, and counts the session as a user's.
  if (service == VString(pam_service::kSsh)) pam_set_item(handle_, PAM_TTY, "ssh");
  // Without a host, PAM's rules for local log-ins would apply.
  return SetRemoteHost(clientHost.IsEmpty() ? "UNKNOWN" : clientHost) ? PAM_SUCCESS
                                                                      : PAM_SYSTEM_ERR;
}

bool PamSession::IsFor(const VString& service, const VString& account) const {
  return service_ == service && account_ == account;
}

void PamSession::SetConversation(Conversation conversation) {
  conversation_ = std::move(conversation);
}

int PamSession::Converse(int count, const pam_message** messages, pam_response** responses,
                         void* session) {
  auto* const self = static_cast<PamSession*>(session);
  return self->conversation_ ? self->conversation_(count, messages, responses)
                             : self->AnswerNothing(count, messages, responses);
}

// PAM calls this instead of waiting itself. PAM's work takes longer for a name that has an account.
// As PAM would only add a fixed time, the client could tell such names by the sum.
void PamSession::DelayRefusal(int result, unsigned microseconds, void* session) {
  constexpr uint64_t kStep = 250 * kFileTimeMillisecond;  // longer than hashing a password
  const bool isDelayed = result != PAM_SUCCESS && static_cast<PamSession*>(session)->delays_;
  if (isDelayed) refusal_time::Await(uint64_t{microseconds} * kFileTimeMillisecond / 1000, kStep);
}

int PamSession::AnswerNothing(int count, const pam_message** messages, pam_response** responses) {
  if (count <= 0) return PAM_CONV_ERR;
  auto* const answers =
      static_cast<pam_response*>(calloc(static_cast<size_t>(count), sizeof(pam_response)));
  if (!answers) return PAM_CONV_ERR;
  for (int i = 0; i < count; ++i) answers[i].resp = strdup("");
  *responses = answers;

  const int style = messages[0]->msg_style;
  if (count == 1 && (style == PAM_ERROR_MSG || style == PAM_TEXT_INFO)) {
    lastMessage_ = messages[0]->msg;
  }
  return PAM_SUCCESS;
}

// Modules may ask for a user name, and then go on with that user.
bool PamSession::IsAboutAccount() const {
  const void* name = nullptr;
  pam_get_item(handle_, PAM_USER, &name);
  return name && account_ == static_cast<const char*>(name);
}

int PamSession::Check(int result, uint32_t error) {
  // PAM's modules switch SIGCHLD off while they run programs, so a trigger may have ended unseen.
  raise(SIGCHLD);
  lastError_.Reset(0);
  if (result == PAM_SUCCESS && !IsAboutAccount()) result = PAM_USER_UNKNOWN;
  if (result == PAM_SUCCESS) return result;
  lastError_.Reset(error);
  lastError_.AddInsert(account_);
  lastError_.AddFormattedInsert(L"%1!d!", static_cast<uint64_t>(result));
  return result;
}

int PamSession::Authenticate() {
  // Without this flag, PAM's rules may let in users who have no password, and ask nothing.
  const int flags = GetServerConfig()->DisallowBlankPasswords ? PAM_DISALLOW_NULL_AUTHTOK : 0;
  const int result = pam_authenticate(handle_, flags);
  return Check(result, result == PAM_AUTH_ERR ? msg::PamRefusesUser : msg::PamAuthenticationError);
}

// PAM_SYSTEM_ERR isn't among these faults: it is how pam_exec refuses a user.
bool IsPamFault(int result) {
  constexpr int kFaults[] = {PAM_OPEN_ERR, PAM_SYMBOL_ERR,     PAM_SERVICE_ERR,     PAM_BUF_ERR,
                             PAM_ABORT,    PAM_MODULE_UNKNOWN, PAM_AUTHINFO_UNAVAIL};
  return std::ranges::find(kFaults, result) != std::end(kFaults);
}

int PamSession::AccountManagement() {
  lastMessage_.Empty();
  const int result = Check(pam_acct_mgmt(handle_, 0), msg::PamRestrictsAccount);
  if (result != PAM_SUCCESS) {
    lastError_ = VReportMessageParams(msg::PamRestrictsAccount)
                     .With(account_)
                     .With(pam_strerror(handle_, result));
  }
  isAccountChecked_ = result == PAM_SUCCESS;
  return result;
}

int PamSession::AccountManagementAnew() {
  PamSession other;
  const void* host = nullptr;
  pam_get_item(handle_, PAM_RHOST, &host);
  int result = other.Start(service_, account_, static_cast<const char*>(host));
  if (result == PAM_SUCCESS) result = other.AccountManagement();
  lastError_ = other.GetLastError();
  isAccountChecked_ = result == PAM_SUCCESS;
  return result;
}

int PamSession::ChangeAuthToken() {
  return Check(pam_chauthtok(handle_, PAM_CHANGE_EXPIRED_AUTHTOK), msg::PamTokenNotChanged);
}

int PamSession::SetCredentials(int flags) {
  const int result = Check(pam_setcred(handle_, flags), msg::PamCredentialsNotSet);
  hasCredentials_ = result == PAM_SUCCESS;
  return result;
}

int PamSession::EstablishCredentials() {
  return SetCredentials(hasCredentials_ ? PAM_REINITIALIZE_CRED : PAM_ESTABLISH_CRED);
}

bool PamSession::SetRemoteHost(const VString& host) {
  if (host.IsEmpty()) {
    Check(PAM_BAD_ITEM, msg::PamHostMissing);
    return false;
  }
  return Check(pam_set_item(handle_, PAM_RHOST, host.c_str()), msg::PamItemNotSet) == PAM_SUCCESS;
}

bool PamSession::OpenSession() {
  const int result = pam_open_session(handle_, PAM_SILENT);
  isOpen_ = result == PAM_SUCCESS;
  return Check(result, msg::PamAuthenticationError) == PAM_SUCCESS;
}

bool PamSession::CloseSession() {
  isOpen_ = false;
  return pam_close_session(handle_, PAM_SILENT) == PAM_SUCCESS;
}

bool PamSession::GetEnvironment(EnvironmentTable& table) {
  char** const list = pam_getenvlist(handle_);
  if (!list) return false;
  for (char** entry = list; *entry; ++entry) {
    if (const char* const equals = strchr(*entry, '=')) {
      table[VString(*entry, static_cast<size_t>(equals - *entry))] = equals + 1;
    }
    free(*entry);
  }
  free(list);
  return true;
}

void PamSession::End() {
  if (!handle_) return;
  if (isOpen_) CloseSession();
  if (hasCredentials_) SetCredentials(PAM_DELETE_CRED);
  pam_end(std::exchange(handle_, nullptr), PAM_SUCCESS);
  hasCredentials_ = false;
}

void LoadLoginModules(const VString& service) {
  static constexpr pam_conv kNoConversation = {
      [](int, const pam_message**, pam_response**, void*) { return PAM_CONV_ERR; }, nullptr};
  static pam_handle_t* handle;  // keeps the modules loaded
  if (!handle) pam_start(service.c_str(), "root", &kNoConversation, &handle);

  // This makes the system load its modules for users and groups. The answer isn't needed.
  gid_t group;
  int count = 1;
  getgrouplist("root", 0, &group, &count);
}
