#pragma once

#include <security/pam_appl.h>

#include <functional>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/EnvironmentBlock.h"

// The daemons' rules for log-ins.
namespace pam_service {
inline constexpr wchar_t kSsh[] = L"tervoxd";
inline constexpr wchar_t kFtps[] = L"tervox-ftpsd";
inline constexpr wchar_t kHttps[] = L"tervox-httpsd";
}  // namespace pam_service

// One PAM transaction for one account and one service, from pam_start to pam_end. Operations answer
// PAM's result, 0 for success; GetLastError says more of a failure. If a module has changed the
// user, they fail with PAM_USER_UNKNOWN.
//
// It has no lock: while another thread uses it, the caller makes sure that no other does.
class PamSession {
 public:
  // Answers PAM's questions: fills `responses` with memory that PAM frees.
  using Conversation =
      std::function<int(int count, const pam_message** messages, pam_response** responses)>;

  PamSession() = default;
  ~PamSession();
  PamSession(const PamSession&) = delete;
  PamSession& operator=(const PamSession&) = delete;

  // `clientHost` may be empty if it isn't known. Rules for local log-ins don't apply then.
  int Start(const VString& service, const VString& account, const VString& clientHost);
  bool IsFor(const VString& service, const VString& account) const;
  const VString& GetService() const { return service_; }
  // An empty function restores the default, which answers every question with an empty text and
  // keeps PAM's last message.
  void SetConversation(Conversation conversation);
  const VString& GetLastMessage() const { return lastMessage_; }

  int Authenticate();
  void StopDelays() { delays_ = false; }  // before refusals
  int AccountManagement();
  int ChangeAuthToken();  // an expired one
  // In another transaction, as modules remember that the password had expired.
  int AccountManagementAnew();
  bool IsAccountChecked() const { return isAccountChecked_; }  // by one of the two, with success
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

// Loads the modules that PAM's rules for the service name, and those that look accounts up, and
// keeps them. Processes that are forked later find them there: loading them took a fifth of every
// log-in. The rules are still read anew each time.
void LoadAccountModules(const VString& service);
