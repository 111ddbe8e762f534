/*
 * Runs keyboard-interactive log-ins against the PAM library, with a module that calls OnPamCall so
 * that each test scripts what PAM does. The script runs on PAM's thread, and Ask blocks there
 * until the client has answered or the conversation fails. Meanwhile the test thread plays the
 * client and runs the process loop, through which questions and verdicts arrive; Begin and Answer
 * wait for them. `script` and `handle` are plain globals, so a script may be replaced only while
 * no PAM call is running.
 */
#include <security/pam_appl.h>
#include <unistd.h>

#include <atomic>
#include <chrono>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/users/PamSession.h"
#include "tests/server/tervoxd/auth/LoginFixture.h"

namespace {

using Asked = std::vector<std::pair<int, const char*>>;  // style and text

// What PAM does on its own thread. `call` is the name that ScriptedPam.cpp gives to the call.
std::function<int(const std::string& call)> script;
pam_handle_t* handle;

// Asks the client; the answers are joined by ",".
int Ask(const Asked& asked, std::string* answers = nullptr) {
  std::vector<pam_message> messages;
  std::vector<const pam_message*> pointers;
  for (const auto& [style, text] : asked) messages.push_back({style, text});
  // A loop of its own, because growing `messages` can move its elements and leave earlier pointers
  // dangling.
  for (const pam_message& message : messages) pointers.push_back(&message);
  const void* item = nullptr;
  pam_get_item(handle, PAM_CONV, &item);
  const auto* conversation = static_cast<const pam_conv*>(item);
  pam_response* responses = nullptr;
  const int result = conversation->conv(static_cast<int>(messages.size()), pointers.data(),
                                        &responses, conversation->appdata_ptr);
  if (result != PAM_SUCCESS) return result;
  for (size_t i = 0; i < messages.size(); ++i) {
    // A text that needs no answer adds an empty one: a text between two prompts gives "grün,,xxx".
    if (answers) *answers += std::string(i > 0 ? "," : "") + responses[i].resp;
    // By PAM's convention the caller frees each answer and then the array; after an error there is
    // nothing to free.
    free(responses[i].resp);
  }
  free(responses);
  return result;
}

class PamAuthenticatorTest : public LoginTest {
 protected:
  PamAuthenticatorTest() {
    SetProcessLoop(loop.Get(), nullptr);
    const std::string rule = " required " PAM_MODULE "\n";
    WriteTestFile("/etc/pam.d/" + service, "auth" + rule + "account" + rule + "password" + rule);
    Allow(*config, {L"keyboard-interactive", L"none"});
    client.emplace();
    client->user.pamService = service.c_str();
    client->user.startPam = [this] {
      // One PAM session serves all attempts of a test and is started when first needed.
      if (!pam) pam.emplace().Start(service.c_str(), "nobody", "192.0.2.7");
      return &*pam;
    };
    script = [](const std::string&) { return PAM_SUCCESS; };
  }
  ~PamAuthenticatorTest() override {
    // The client goes first, since its service may still be using the PAM session; the loop is
    // withdrawn after both.
    client.reset();
    pam.reset();
    SetProcessLoop(nullptr, nullptr);
    unlink(("/etc/pam.d/" + service).c_str());
  }

  // What the client is told next.
  std::string Wait() {
    // After a minute the result is empty, so a lost reply fails the comparison instead of hanging
    // the test.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    std::string told;
    while ((told = client->Take()).empty() && std::chrono::steady_clock::now() < end) {
      loop->RunOnce(nullptr, 100);
    }
    return told;
  }
  std::string Begin() {
    const std::string told = client->Request("bob", "keyboard-interactive");
    return told.empty() ? Wait() : told;
  }
  static SSH2::SSHPacketPointer MakeAnswer(uint32_t count, std::vector<std::string> answers) {
    const auto packet = SSH2::SSHPacket::Message(SSH2::SSH_MSG_USERAUTH_INFO_RESPONSE, true);
    // The count is separate from the answers so that a test can make the two disagree.
    packet->PutUInt32(count);
    for (const std::string& answer : answers) packet->PutString(answer);
    return packet;
  }
  std::string Answer(const std::vector<std::string>& answers) {
    const std::string told =
        client->Send(MakeAnswer(static_cast<uint32_t>(answers.size()), answers));
    return told.empty() ? Wait() : told;
  }

  // The process ID keeps simultaneous test runs from sharing a rule file.
  const std::string service = "tvx" + std::to_string(getpid());
  const VUnknownPointer<VSelector> loop = MakeObject<VSelector>();
  std::optional<PamSession> pam;
  std::optional<LoginClient> client;
};

TEST_F(PamAuthenticatorTest, LetsPamTalkToTheClient) {
  std::string calls;
  script = [&](const std::string& call) {
    calls += call + ":";
    int result = PAM_SUCCESS;
    if (call == "authenticate") {
      EXPECT_EQ(Ask({{PAM_TEXT_INFO, "Grüße"}, {PAM_ERROR_MSG, "Beware"}}, &calls), PAM_SUCCESS);
      EXPECT_EQ(Ask({{PAM_PROMPT_ECHO_OFF, "Password:"},
                     {PAM_TEXT_INFO, "Then"},
                     {PAM_PROMPT_ECHO_ON, "Token:"}},
                    &calls),
                PAM_SUCCESS);
    } else if (call == "account") {
      // The first check demands a new password, which leads to "change"; the second, after it,
      // accepts.
      result = calls.find("change:") != calls.npos ? PAM_SUCCESS : PAM_NEW_AUTHTOK_REQD;
    } else if (call == "change") {
      result = Ask({{PAM_PROMPT_ECHO_OFF, "New:"}}, &calls);
    } else {
      result = PAM_CRED_ERR;  // which doesn't matter
    }
    calls += " ";
    return result;
  };
  EXPECT_EQ(Begin(), "ask [Grüße\nBeware]");
  // Even texts without a prompt need a reply, with no answers in it, before PAM goes on.
  EXPECT_EQ(Answer({}), "ask [Then] Password: Token:(shown)");
  // An answer of 512 bytes is still accepted; one of 513 ends the connection in a later test.
  EXPECT_EQ(Answer({"grün", std::string(512, 'x')}), "ask [] New:");
  EXPECT_EQ(Answer({"n"}), "success, compression");
  EXPECT_EQ(calls, "authenticate:,grün,," + std::string(512, 'x') +
                       " account: change:n account: credentials: ");
}

TEST_F(PamAuthenticatorTest, RefusesUsersThatPamRefuses) {
  for (const std::string refusing : {"authenticate", "account"}) {
    script = [&](const std::string& call) {
      return call == refusing ? PAM_PERM_DENIED : PAM_SUCCESS;
    };
    EXPECT_EQ(Begin(), "failure [keyboard-interactive]") << refusing;
  }
  // PAM may check the other account rules only after an expired password has been changed.
  bool isChanged = false;
  script = [&](const std::string& call) {
    if (call == "change") isChanged = true;
    if (call != "account") return PAM_SUCCESS;
    return isChanged ? PAM_PERM_DENIED : PAM_NEW_AUTHTOK_REQD;
  };
  EXPECT_EQ(Begin(), "failure [keyboard-interactive]");
  // If a module changes the user name, the log-in fails.
  script = [](const std::string&) { return pam_set_item(handle, PAM_USER, "root"); };
  // pam_set_item itself succeeds, so the PAM calls report success and only the changed name is
  // left as a reason to refuse.
  EXPECT_EQ(Begin(), "failure [keyboard-interactive]");
}

// PAM asks internal users the same questions as all others, but its verdict doesn't let them in.
TEST_F(PamAuthenticatorTest, AsksInternalUsersForTheirOwnPassword) {
  client->user.isInternal = true;
  script = [](const std::string&) {
    for (const char* question : {"Code:", "Password:", "Again:"}) {
      Ask({{PAM_PROMPT_ECHO_OFF, question}});
    }
    return PAM_SUCCESS;
  };
  EXPECT_EQ(Begin(), "ask [] Code:");
  EXPECT_EQ(Answer({"1"}), "ask [] Password:");
  EXPECT_EQ(Answer({"wrong"}), "ask [] Again:");
  EXPECT_EQ(Answer({"wrong"}), "failure [keyboard-interactive]");
  EXPECT_EQ(Begin(), "ask [] Code:");
  EXPECT_EQ(Answer({"1"}), "ask [] Password:");
  // The right password ends the log-in at once; "Again:" is not put to the client.
  EXPECT_EQ(Answer({"secret"}), "success, compression");
}

TEST_F(PamAuthenticatorTest, TakesOnlyTheAnswersThatWereAskedFor) {
  const std::string never =
      "disconnect 2 Server received packet 61, which should never be sent by the client";
  // Two answers are due. Wrong counts, a count of 2 with one answer, and an answer of 513 bytes
  // break the protocol. The last case is well formed but not UTF-8, so just the log-in fails.
  const struct {
    uint32_t count;
    std::vector<std::string> answers;
    std::string told;
  } cases[] = {
      {1, {"secret"}, never},
      {3, {"secret", "1", "2"}, never},
      {0xFFFFFFFF, {"secret", "1"}, never},
      {2, {"secret"}, never},
      {2, {"secret", std::string(513, 'x')}, never},
      {2, {"secret", "\xFF"}, "failure [keyboard-interactive]"},
  };
  int result = PAM_SUCCESS;
  script = [&](const std::string& call) {
    if (call != "authenticate") return PAM_SUCCESS;
    result = Ask({{PAM_PROMPT_ECHO_OFF, "Password:"}, {PAM_PROMPT_ECHO_OFF, "Token:"}});
    return PAM_SUCCESS;  // whatever the client said
  };
  for (const auto& c : cases) {
    // The previous case may have ended the connection, and the same service is used again.
    client->isDisconnected = false;
    EXPECT_EQ(Begin(), "ask [] Password: Token:");
    const std::string told = client->Send(MakeAnswer(c.count, c.answers));
    EXPECT_EQ(told.empty() ? Wait() : told, c.told) << c.count;
    EXPECT_EQ(result, PAM_CONV_ERR);
  }

  // An answer that comes before the question, or after another answer, isn't kept for later.
  client->isDisconnected = false;
  // Not Begin, because the loop must not run: PAM may have asked already, but the client hasn't
  // been sent the question.
  client->Request("bob", "keyboard-interactive");
  EXPECT_EQ(client->Send(MakeAnswer(2, {"secret", "1"})), never);
  EXPECT_EQ(result, PAM_CONV_ERR);
  client->isDisconnected = false;
  EXPECT_EQ(Begin(), "ask [] Password: Token:");
  // Taken, but PAM's reaction needs the loop, so nothing comes back yet. The question is now used
  // up.
  EXPECT_EQ(client->Send(MakeAnswer(2, {"secret", "1"})), "");
  EXPECT_EQ(client->Send(MakeAnswer(2, {"secret", "1"})), never);
}

TEST_F(PamAuthenticatorTest, AsksOnlyWhatItUnderstands) {
  std::vector<int> results;
  script = [&](const std::string& call) {
    if (call != "authenticate") return PAM_SUCCESS;
    // A braced list is evaluated from left to right, so the calls keep their order. One
    // unsupported style spoils the whole batch, prompt included, and the client sees no question
    // at all.
    results = {Ask({}), Ask({{PAM_PROMPT_ECHO_OFF, "Password:"}, {PAM_RADIO_TYPE, "Yes?"}}),
               Ask(Asked(PAM_MAX_NUM_MSG + 1, {PAM_PROMPT_ECHO_OFF, "?"}))};
    return PAM_AUTH_ERR;
  };
  EXPECT_EQ(Begin(), "failure [keyboard-interactive]");
  EXPECT_EQ(results, std::vector<int>(3, PAM_CONV_ERR));
}

// A client may answer PAM's question as bob and then name ann at once. PAM must be done with bob
// before the server looks at ann, and its verdict on bob must not count for ann.
TEST_F(PamAuthenticatorTest, NeverCreditsAnotherUser) {
  std::atomic<bool> isAtWork = false;
  std::atomic<int> decided = 0;
  // Runs on the test thread just before the name changes, by which time the script must have
  // finished.
  client->user.onNewName = [&] { EXPECT_FALSE(isAtWork); };
  script = [&](const std::string& call) {
    if (call != "authenticate") return PAM_SUCCESS;
    isAtWork = true;
    // Once the client has turned to ann, the remaining questions must fail without an answer, or
    // the script would not end.
    for (int i = 0; i < 3; ++i) Ask({{PAM_PROMPT_ECHO_OFF, "Password:"}});
    isAtWork = false;
    ++decided;
    return PAM_SUCCESS;
  };
  // Runs the loop until it brings nothing more; any text is a late message about bob and fails the
  // test.
  const auto expectNothingFor = [&](const char* user) {
    EXPECT_EQ(client->Request(user, "none"), "failure [keyboard-interactive]");
    while (loop->RunOnce(nullptr, 0), !client->Take().empty()) ADD_FAILURE();
  };

  EXPECT_EQ(Begin(), "ask [] Password:");  // PAM waits for the client
  expectNothingFor("ann");
  EXPECT_EQ(Begin(), "ask [] Password:");  // PAM works on the answer
  client->Send(MakeAnswer(1, {"secret"}));
  expectNothingFor("ann");
  EXPECT_EQ(decided, 2);

  script = [&](const std::string& call) {
    if (call == "credentials") ++decided;
    return PAM_SUCCESS;
  };
  // The loop isn't run during the wait below, so the verdict on bob is still undelivered when ann
  // is named.
  client->Request("bob", "keyboard-interactive");
  while (decided < 3) std::this_thread::yield();  // PAM accepts bob; the service isn't told yet
  expectNothingFor("ann");

  script = [](const std::string&) { return Ask({{PAM_PROMPT_ECHO_OFF, "Password:"}}); };
  EXPECT_EQ(Begin(), "ask [] Password:");
  // PAM is still waiting for an answer; the end of its conversation must not bring a message after
  // the close.
  client->Close();
  loop->RunOnce(nullptr, 0);
  EXPECT_EQ(client->Take(), "");
}

}  // namespace

extern "C" int OnPamCall(pam_handle_t* pam, const char* call) {
  // Set before the script runs, because Ask needs it. An empty `script` would throw in the next
  // line.
  handle = pam;
  return script(call);
}
