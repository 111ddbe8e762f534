#pragma once

#include <security/pam_appl.h>

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "server/tervoxd/auth/Authenticator.h"
#include "server/users/PamSession.h"

// "keyboard-interactive": PAM asks, and the client answers, any number of times. An internal user
// is asked the same questions, and logs in by answering one with the password.
//
// PAM runs on a thread of its own, which waits for the answers, and is the only one to use the
// user's PAM session meanwhile. It passes questions and the verdict to the event loop. The thread
// has ended before the service gets the verdict, and before Cancel returns.
class PamAuthenticator final : public Authenticator {
 public:
  using Authenticator::Authenticator;

  void Authenticate(SSH2::SSHPacket& request, IUser& user) override;
  bool HandleMethodMessage(SSH2::SSHPacket& message) override;
  void Cancel() override;
  bool HasTakenGuess() const override { return hasTakenGuess_ && !isFailureForgiven_; }
  const char* GetMethodName() const override { return "keyboard-interactive"; }

 private:
  using Answers = std::vector<VString>;  // one for each question

  // On PAM's thread.
  void Run(PamSession& pam, IUser& user);
  int Transact(PamSession& pam, IUser& user);
  int Converse(const IUser& user, int count, const pam_message** messages,
               pam_response** responses);

  // On the session's thread.
  void Ask(const SSH2::SSHPacketPointer& questions, uint32_t count);
  bool ReadAnswers(SSH2::SSHPacket& message, uint32_t questions);
  void Fail();
  void Finish(int result);

  bool isBarred_ = false;      // the user is barred by a rule, so every answer is refused
  bool isKeyAwaited_ = false;  // a required key is still missing, so no password is changed
  bool isCancelled_ = false;
  bool hasTakenGuess_ = false;
  std::optional<uint32_t> awaited_;  // the number of answers that the client has still to send
  std::thread thread_;
  PamSession decoyPam_;  // for internal users and barred ones
  // Set by the thread, and read once it has ended.
  bool isInternalPasswordGiven_ = false;
  // The failure doesn't count: the answers were right, but PAM was unable to check the account, or
  // an expired password wasn't changed.
  bool isFailureForgiven_ = false;

  std::mutex mutex_;  // guards the members below
  std::condition_variable change_;
  std::optional<Answers> answers_;
  bool hasFailed_ = false;  // PAM gets no more answers
};
