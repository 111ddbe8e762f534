/*
 * Carries PAM's questions to the client and the answers back, between a blocking thread and the
 * session's event loop. Authenticate picks the user's PAM session or the decoy and starts Run on
 * the thread. When PAM asks, Converse queues Ask and sleeps on change_, until HandleMethodMessage
 * and ReadAnswers have stored the answers and woken it. At the end Run queues Finish, which joins
 * the thread and gives the verdict. Fail sets hasFailed_, which ends a wait and refuses later
 * questions; Cancel relies on this to make the thread stop before joining it.
 */
#include "server/tervoxd/auth/PamAuthenticator.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/interfaces/ServerMessages.h"
#include "server/tervoxd/auth/AuthMessages.h"
#include "server/tervoxd/auth/SecretText.h"
#include "server/users/LoginWatchdog.h"
#include "server/users/PamSession.h"
#include "server/users/RefusalTime.h"
#include "server/users/UserMessages.h"
#include "ssh/packet/UserauthMessages.h"

using SSH2::SSHPacket;
using SSH2::SSHPacketPointer;

using PamMessages = std::span<const pam_message* const>;

static bool IsQuestion(const pam_message* message) {
  return message->msg_style == PAM_PROMPT_ECHO_OFF || message->msg_style == PAM_PROMPT_ECHO_ON;
}

static bool IsText(const pam_message* message) {
  return message->msg_style == PAM_TEXT_INFO || message->msg_style == PAM_ERROR_MSG;
}

// ---- On PAM's thread. ----

int PamAuthenticator::Transact(PamSession& pam, IUser& user) {
  int result = pam.Authenticate();
  // Wrong answers end here with isFailureForgiven_ still false, so Finish counts the failure.
  if (result != PAM_SUCCESS) return result;
  result = pam.AccountManagement();
  isFailureForgiven_ = IsPamFault(result);
  if (result == PAM_NEW_AUTHTOK_REQD) {
    // While a key is missing, the password stays as it is: the result remains
    // PAM_NEW_AUTHTOK_REQD, isFailureForgiven_ becomes true, and Finish reports a failure that
    // doesn't count. After a successful change the flag is false again, and the renewed account
    // check decides.
    if (!isKeyAwaited_) result = pam.ChangeAuthToken();
    isFailureForgiven_ = result != PAM_SUCCESS;
    // PAM may have stopped at the expired password, before it checked all account rules.
    if (result == PAM_SUCCESS) result = pam.AccountManagementAnew();
  }
  if (result == PAM_SUCCESS) {
    pam.EstablishCredentials();  // a failure doesn't matter, as not all accounts have credentials
  } else {
    user.DelayRefusal(pam_service::kSsh);  // as after wrong answers
  }
  return result;
}

void PamAuthenticator::Run(PamSession& pam, IUser& user) {
  const LoginWatchdog watchdog;  // PAM may never answer, and Cancel waits for this thread
  pam.SetConversation([&](int count, const pam_message** messages, pam_response** responses) {
    return Converse(user, count, messages, responses);
  });
  int result;
  if (&pam == &decoyPam_) {
    // The decoy only asks the questions, and its own result is dropped. Converse doesn't compare
    // the answers of a barred user with the password, so such a user gets PAM_AUTH_ERR whatever
    // the client sends.
    pam.Authenticate();
    result = isInternalPasswordGiven_ ? PAM_SUCCESS : PAM_AUTH_ERR;
  } else {
    result = Transact(pam, user);
  }
  // The conversation refers to this object and the user, so it is removed before the thread
  // reports its end.
  pam.SetConversation({});
  // The retained pointer keeps the object alive until Finish has run on the event loop.
  GetDeferredProcedureDispatcher()->QueueCall(
      [self = VUnknownPointer<PamAuthenticator>::Retain(this), result] { self->Finish(result); });
}

static SSHPacketPointer MakeQuestions(PamMessages messages, uint32_t count) {
  VUnicodeString instruction;
  for (const pam_message* message : messages) {
    // Texts become lines of the instruction: texts A and B with a question C give an instruction
    // of two lines, A and B, and a single prompt, C.
    if (IsQuestion(message)) continue;
    if (!instruction.IsEmpty()) instruction += L'\n';
    instruction.Append(message->msg);
  }
  const SSHPacketPointer packet =
      SSHPacket::Message(SSH2::SSH_MSG_USERAUTH_INFO_REQUEST, /*sensitive=*/true);
  packet->PutString("");  // name
  packet->PutUTF8String(instruction.c_str());
  packet->PutString("");  // language
  packet->PutUInt32(count);
  for (const pam_message* message : messages) {
    if (!IsQuestion(message)) continue;
    packet->PutUTF8String(VUnicodeString(message->msg).c_str());
    packet->PutBoolean(message->msg_style == PAM_PROMPT_ECHO_ON);
  }
  return packet;
}

// PAM expects a response to each message, also to texts, and frees the responses.
static pam_response* MakeResponses(PamMessages messages, const std::vector<VString>& answers) {
  auto* const responses = static_cast<pam_response*>(calloc(messages.size(), sizeof(pam_response)));
  if (!responses) return nullptr;
  auto answer = answers.begin();
  for (size_t i = 0; i < messages.size(); ++i) {
    // Only a question uses up an answer. For text, question, text, question and the answers x and
    // y, the responses are "", x, "", y. ReadAnswers has made sure that there are as many answers
    // as questions.
    responses[i].resp = strdup(IsQuestion(messages[i]) ? (answer++)->c_str() : "");
  }
  return responses;
}

int PamAuthenticator::Converse(const IUser& user, int count, const pam_message** list,
                               pam_response** responses) {
  if (isInternalPasswordGiven_ || count <= 0 || count > PAM_MAX_NUM_MSG) return PAM_CONV_ERR;
  const PamMessages messages(list, static_cast<size_t>(count));
  const auto questions = static_cast<uint32_t>(std::ranges::count_if(messages, IsQuestion));
  const auto texts = static_cast<uint32_t>(std::ranges::count_if(messages, IsText));
  // A message that is neither question nor text can't be passed on to the client, so the whole
  // round is refused.
  if (questions + texts != messages.size()) return PAM_CONV_ERR;

  std::unique_lock lock(mutex_);
  if (hasFailed_) return PAM_CONV_ERR;
  GetDeferredProcedureDispatcher()->QueueCall(
      [self = VUnknownPointer<PamAuthenticator>::Retain(this),
       packet = MakeQuestions(messages, questions), questions] { self->Ask(packet, questions); });
  // Waiting releases mutex_, which ReadAnswers and Fail need. A round of texts alone waits too:
  // the client replies with zero answers, and answers_ then holds an empty list, which still
  // counts as set.
  change_.wait(lock, [this] { return hasFailed_ || answers_; });
  if (hasFailed_) return PAM_CONV_ERR;
  // Emptied, so that the next round waits for new answers instead of using these again.
  const Answers answers = *std::exchange(answers_, {});
  if (user.IsInternalUser() && !isBarred_) {
    const auto isPassword = [&](const VString& answer) { return user.IsInternalPassword(answer); };
    isInternalPasswordGiven_ = std::ranges::any_of(answers, isPassword);
    if (isInternalPasswordGiven_) {  // so PAM's other questions don't matter
      decoyPam_.StopDelays();
      return PAM_CONV_ERR;
    }
  }
  *responses = MakeResponses(messages, answers);
  return *responses ? PAM_SUCCESS : PAM_BUF_ERR;
}

// ---- On the session's thread. ----

void PamAuthenticator::Authenticate(SSHPacket&, IUser& user) {
  VReportMessageParams error;
  PamSession* pam;
  // Both flags are read before the thread starts, so PAM's thread needs neither the service nor
  // the session for them.
  isKeyAwaited_ = service_.IsKeyAwaited();
  isBarred_ = GetSession().IsUserBarred();
  if (user.IsInternalUser() || isBarred_) {
    pam = user.StartDecoyPam(decoyPam_, pam_service::kSsh) ? &decoyPam_ : nullptr;
    if (!pam) error = decoyPam_.GetLastError();
  } else {
    pam = user.StartPam(pam_service::kSsh, error);
  }
  if (!pam) {
    Log(msg::SessionError, error.GetSingleLineTextTrimmed());
    return service_.AuthenticationFailed(*this, /*countFailure=*/false);
  }
  thread_ = std::thread([this, pam, &user] { Run(*pam, user); });
}

void PamAuthenticator::Ask(const SSHPacketPointer& questions, uint32_t count) {
  // The call may have been queued before Cancel and run after it, when the connection must no
  // longer be used.
  if (isCancelled_) return;
  awaited_ = count;
  service_.GetPacketPump().SendPacket(questions);
}

bool PamAuthenticator::HandleMethodMessage(SSHPacket& message) {
  if (message.GetMessageNumber() != SSH2::SSH_MSG_USERAUTH_INFO_RESPONSE) {
    LogForSession(GetSession(), topic::kAuthentication,
                  VReportMessageParams(msg::PamMessageUnexpected));
    return false;
  }
  // An answer without a question is refused: PAM would take it for the answer to its next question.
  if (!awaited_) return false;
  // Taking the number out makes a second response to the same questions fail the test above. That
  // test is for presence, not for zero: after a round of texts alone the number is 0, and an empty
  // response is accepted.
  return ReadAnswers(message, *std::exchange(awaited_, {}));
}

bool PamAuthenticator::ReadAnswers(SSHPacket& message, uint32_t questions) {
  const auto refuse = [this](uint32_t reason) {
    LogForSession(GetSession(), topic::kAuthentication, VReportMessageParams(reason));
    return false;
  };
  uint32_t count;
  const SSH2::SSHPacketNoThrowScope noThrow(message);
  if (!message.GetUInt32(&count)) return refuse(msg::PamAnswersNotReadable);
  // Compared before the list is allocated, so a client can't ask for more entries than Converse
  // let through, at most PAM_MAX_NUM_MSG.
  if (count != questions) return refuse(msg::PamAnswersDiffer);

  constexpr size_t kLongestAnswer = PAM_MAX_RESP_SIZE;
  Answers answers(count);
  bool areExact = true;
  for (VString& answer : answers) {
    const size_t start = message.GetReadPosition();
    areExact &= ReadSecretText(message, answer);
    // Even an empty answer moves the position past its four-byte length, so no movement means that
    // the field couldn't be read. That is a protocol error, unlike an answer that is merely
    // inexact.
    if (message.GetReadPosition() == start) return refuse(msg::PamAnswersNotReadable);
    if (answer.length() > kLongestAnswer) return refuse(msg::PamAnswerTooLong);
  }
  hasTakenGuess_ |= count > 0;
  // An answer that holds a NUL or changes in conversion is never shown to PAM. Converse returns
  // PAM_CONV_ERR instead, and the verdict comes through Finish as usual.
  if (!areExact) {
    Fail();  // counts as a wrong answer
    return true;
  }
  const std::lock_guard lock(mutex_);
  refusal_time::Start();
  answers_ = std::move(answers);
  change_.notify_all();
  return true;
}

void PamAuthenticator::Fail() {
  const std::lock_guard lock(mutex_);
  hasFailed_ = true;
  change_.notify_all();
}

void PamAuthenticator::Cancel() {
  // Set before the join, so that an Ask or Finish that the thread has already queued does nothing
  // when it runs.
  isCancelled_ = true;
  Fail();
  if (thread_.joinable()) thread_.join();
}

void PamAuthenticator::Finish(int result) {
  if (isCancelled_) return;
  thread_.join();
  // PAM may report success although the conversation was broken off, so hasFailed_ overrules it.
  if (result == PAM_SUCCESS && !hasFailed_) {
    service_.AuthenticationSucceeded(*this);
  } else {
    const PamSession* const pam = GetSession().GetUser()->GetPamSession();
    if (pam && pam->GetLastError() == msg::PamRestrictsAccount) {
      Log(msg::SessionError, pam->GetLastError().GetSingleLineTextTrimmed());
    }
    service_.AuthenticationFailed(*this, /*countFailure=*/!isFailureForgiven_);
  }
}
