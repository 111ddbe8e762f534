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

// One dealing with PAM for one account and one service, from pam_start to pam_end. Operations
// answer PAM's result, 0 for success; GetLastError says more of a failure. What PAM allows another
// user fails with PAM_USER_UNKNOWN.
//
// It has no lock: whoever runs it on a thread of his own keeps others away meanwhile.
class PamSession {
 public:
  // Answers PAM's questions: fills `responses` with memory that PAM frees.
  using Conversation =
      std::function<int(int count, const pam_message** messages, pam_response** responses)>;

  PamSession() = default;
  ~PamSession();
  PamSession(const PamSession&) = delete;
  PamSession& operator=(const PamSession&) = delete;

  // The client's host may be empty when it isn't known; it counts as a strange one then.
  int Start(const VString& service, const VString& account, const VString& clientHost);
  bool IsFor(const VString& service, const VString& account) const;
  const VString& GetService() const { return service_; }
  // An empty one restores the default, which answers every question with nothing and remembers what
  // it is told.
  void SetConversation(Conversation conversation);
  const VString& GetLastMessage() const { return lastMessage_; }

  int Authenticate();
  void StopDelays() { delays_ = false; }  // of refusals
  int AccountManagement();
  int ChangeAuthToken();  // an expired one
  // In a dealing of its own: modules remember that the password had expired.
  int AccountManagementAnew();
  int SetCredentials(int flags);
  int EstablishCredentials();  // or again
  bool SetRemoteHost(const VString& host);
  bool OpenSession();
  bool IsOpen() const { return isOpen_ && IsAboutAccount(); }
  bool CloseSession();
  bool GetEnvironment(EnvironmentTable& table);  // adds PAM's variables
  void End();  // closes the session and deletes the credentials, as far as there are any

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
  bool isOpen_ = false;
};

// Whether a result tells of PAM's rules and modules, and nothing of the user.
bool IsPamFault(int result);

// Loads the modules that PAM's rules for the service name, and those that look accounts up, and
// keeps them. Processes that are forked later find them there: loading them took a fifth of every
// log-in. The rules are still read anew each time.
void LoadAccountModules(const VString& service);
