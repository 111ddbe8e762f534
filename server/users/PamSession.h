#pragma once

#include <security/pam_appl.h>

#include <functional>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/EnvironmentBlock.h"

// The daemons' services in /etc/pam.d.
namespace pam_service {
inline constexpr wchar_t kSsh[] = L"tervoxd";
inline constexpr wchar_t kFtps[] = L"tervox-ftpsd";
inline constexpr wchar_t kHttps[] = L"tervox-httpsd";
}  // namespace pam_service

// One PAM transaction for one account and one service, from pam_start to pam_end. Functions that
// return an int return PAM's result, 0 for success; GetLastError says more about a failure. If a
// module has changed the user, they fail with PAM_USER_UNKNOWN.
//
// The object has no lock: callers make sure that only one thread uses it at a time.
class PamSession {
 public:
  // Answers PAM's questions: fills `responses` with memory that PAM frees.
  using Conversation =
      std::function<int(int count, const pam_message** messages, pam_response** responses)>;

  PamSession() = default;
  ~PamSession();
  PamSession(const PamSession&) = delete;
  PamSession& operator=(const PamSession&) = delete;

  // `clientHost` is empty if the client's host isn't known. Even then, PAM's rules for local
  // log-ins don't apply.
  int Start(const VString& service, const VString& account, const VString& clientHost);
  bool IsFor(const VString& service, const VString& account) const;
  const VString& GetService() const { return service_; }
  // An empty function restores the default, which answers every question with an empty text and
  // keeps PAM's last message.
  void SetConversation(Conversation conversation);
  const VString& GetLastMessage() const { return lastMessage_; }

  int Authenticate();
  void StopDelays() { delays_ = false; }  // refusals then come at once
  int AccountManagement();
  int ChangeAuthToken();  // asks for a new password in place of an expired one
  // Checks the account again after ChangeAuthToken. Uses another transaction, as the modules of
  // this one remember that the password had expired.
  int AccountManagementAnew();
  bool IsAccountChecked() const { return isAccountChecked_; }  // whether the check has succeeded
  int SetCredentials(int flags);
  int EstablishCredentials();  // refreshes them if there are any
  bool SetRemoteHost(const VString& host);
  bool OpenSession();
  bool IsOpen() const { return isOpen_ && IsAboutAccount(); }
  bool CloseSession();
  bool GetEnvironment(EnvironmentTable& table);  // adds PAM's variables to the table
  void End();  // closes the session and deletes the credentials, if there are any

  const VReportMessageParams& GetLastError() const { return lastError_; }

 private:
  static int Converse(int count, const pam_message** messages, pam_response** responses,
                      void* session);
  static void DelayRefusal(int result, unsigned microseconds, void* session);
  int AnswerNothing(int count, const pam_message** messages, pam_response** responses);
  bool IsAboutAccount() const;
  int Check(int result, uint32_t error);

  pam_handle_t* handle_ = nullptr;
  VString service_, account_;
  Conversation conversation_;
  VString lastMessage_;
  VReportMessageParams lastError_;
  bool delays_ = true;
  bool hasCredentials_ = false;
  bool isAccountChecked_ = false;
  bool isOpen_ = false;
};

// Whether PAM's rules or modules have failed, which says nothing about the user.
bool IsPamFault(int result);

// Loads the modules of PAM's rules for the service, and those that look accounts up, and keeps
// them for the processes that are forked later: loading them took a fifth of every log-in. The
// rules are still read anew each time.
void LoadLoginModules(const VString& service);
