#pragma once

#include <security/pam_appl.h>

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "server/tervoxd/auth/AuthenticatorBase.h"
#include "server/users/PamSession.h"

// "keyboard-interactive": PAM asks, and the client answers, any number of times. An internal user
// hears the same questions, and his password is the answer that counts.
//
// PAM runs on a thread of its own and waits there for the answers. Only it uses the user's PAM
// session meanwhile. What it has to say goes through the event loop, and its thread has ended
// before the service hears the verdict and before Cancel returns.
class PamAuthenticator final : public AuthenticatorBase {
 public:
  using AuthenticatorBase::AuthenticatorBase;

  void Authenticate(SSH2::SSHPacket& request, IUser& user) override;
  bool HandleMethodMessage(SSH2::SSHPacket& message) override;
  void Cancel() override;
  bool HasTakenGuess() const override { return hasTakenGuess_ && !wasPasswordRight_; }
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

  bool isBarred_ = false;      // no answer is right
  bool isKeyAwaited_ = false;  // or a ticket: without it nobody changes a password
  bool isCancelled_ = false;
  bool hasTakenGuess_ = false;
  std::optional<uint32_t> awaited_;  // as many answers as the client owes
  std::thread thread_;
  PamSession pamForNobody_;  // for an internal user, and for who is barred
  // Read when the thread has ended.
  bool isInternalUserKnown_ = false;  // by his password
  bool wasPasswordRight_ = false;     // but expired, or PAM can't tell more

  std::mutex mutex_;  // for what follows
  std::condition_variable change_;
  std::optional<Answers> answers_;
  bool hasFailed_ = false;  // for good: PAM gets no more answers
};
