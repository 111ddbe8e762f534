/*
 * Checks the log-in service from the client's side: tests send requests and compare the answers,
 * put into words, with the expected text. Sending a packet also fetches and clears the answer. The
 * verdicts of GSSAPI methods come from the test itself, through HeldMethod::latest, and their
 * replies are fetched with Take. The configuration is shared, so a test can change it between two
 * requests, but the banner goes out when a client is built and depends on what was set before.
 */
#include "tests/server/tervoxd/auth/LoginFixture.h"

namespace {

using AuthenticationServiceTest = LoginTest;

// Request clears its own answer, so the result holds just what the verdict brings. The request
// must start a new method; otherwise `latest` is null or belongs to an earlier request.
std::string LogInByGssapi(LoginClient& client, const char* user) {
  client.Request(user, "gssapi-with-mic");
  HeldMethod& method = *HeldMethod::latest;
  method.service_.AuthenticationSucceeded(method);
  return client.Take();
}

TEST_F(AuthenticationServiceTest, OffersWhatIsAllowedAndRegistered) {
  const struct {
    VStringArray allowed;
    // The order is the service's, not the setting's: keyboard-interactive is allowed first but
    // offered after publickey. Names must match in case, and "none" isn't offered.
    const char* offered;
  } cases[] = {
      // "gssapi-keyex" is only offered after a key exchange with GSSAPI.
      {config->AuthenticationsAllowed, "failure [publickey,password,gssapi-with-mic]"},
      {{L"keyboard-interactive", L"none", L"publickey"},
       "failure [publickey,keyboard-interactive]"},
      {{L"Password", L"hostbased", L"gssapi"}, "failure []"},
  };
  for (const auto& c : cases) {
    Allow(*config, c.allowed);
    LoginClient client;
    for (int i = 0; i < 10; ++i) EXPECT_EQ(client.Request("bob", "none"), c.offered);
  }
}

TEST_F(AuthenticationServiceTest, LogsInOnceAllRequiredMethodsHaveSucceeded) {
  config->AuthenticationsRequired.SetValue({L"password", L"gssapi-with-mic"});
  LoginClient client;
  EXPECT_EQ(client.LogInByPassword("bob", "secret"), "failure [gssapi-with-mic] partial");
  // Password has already succeeded and is no longer offered; sending it again is a plain failure
  // that leaves the first success in place.
  EXPECT_EQ(client.LogInByPassword("bob", "secret"), "failure [gssapi-with-mic]");
  EXPECT_EQ(LogInByGssapi(client, "bob"), "success, compression");

  // A password that fails may have expired. By keyboard-interactive the user can change it.
  Allow(*config, {L"password", L"keyboard-interactive", L"gssapi-with-mic"});
  LoginClient other;
  EXPECT_EQ(LogInByGssapi(other, "bob"), "failure [password] partial");
  EXPECT_EQ(other.LogInByPassword("bob", "old"), "failure [password,keyboard-interactive]");
  EXPECT_EQ(other.LogInByPassword("bob", "secret"), "success, compression");
}

TEST_F(AuthenticationServiceTest, ForgetsWhatSucceededForAnotherUserOrService) {
  config->AuthenticationsRequired.SetValue({L"password", L"gssapi-with-mic"});
  config->MaximumAuthenticationRetries.SetValue(3);
  LoginClient client;
  EXPECT_EQ(client.LogInByPassword("bob", "wrong"), "failure [publickey,password,gssapi-with-mic]");
  // Partial successes don't use up the limit: with the wrong password before them, this one and
  // ann's would make three and end the connection.
  client.LogInByPassword("bob", "secret");
  EXPECT_EQ(LogInByGssapi(client, "ann"), "failure [password] partial");
  EXPECT_EQ(LogInByGssapi(client, "bob"), "failure [password] partial");
  EXPECT_EQ(client.Send(LoginClient::MakeRequest("bob", "none", "ssh-agent")),
            "failure [publickey,password,gssapi-with-mic]");
  EXPECT_EQ(client.LogInByPassword("bob", "secret"), "failure [gssapi-with-mic] partial");
  // The failures of all users count.
  EXPECT_EQ(client.LogInByPassword("ann", "wrong"),
            "disconnect 14 Maximum authentication retries for user ann exceeded.");
}

// The verdict of a cancelled method may be about another user than the one who now logs in.
TEST_F(AuthenticationServiceTest, IgnoresLateVerdicts) {
  LoginClient client;
  client.Request("bob", "gssapi-with-mic");
  const auto late = HeldMethod::latest;
  EXPECT_EQ(client.Request("ann", "none"), "failure [publickey,password,gssapi-with-mic]");
  EXPECT_TRUE(late->isCancelled);
  late->service_.AuthenticationSucceeded(*late);
  client.Request("ann", "gssapi-with-mic");
  // Now ann's method is running, so the service must compare the method it is given with the
  // current one, not just check that some method is running.
  late->service_.AuthenticationSucceeded(*late);
  late->service_.AuthenticationFailed(*late, true);
  EXPECT_EQ(client.Take(), "");

  HeldMethod& present = *HeldMethod::latest;
  config->AuthenticationsRequired.SetValue({L"password"});
  present.service_.AuthenticationSucceeded(present);
  // The second verdict of the same method has to be ignored, or Take would return two messages
  // joined by a comma.
  present.service_.AuthenticationSucceeded(present);
  EXPECT_EQ(client.Take(), "failure [password] partial");

  client.Request("ann", "gssapi-with-mic");
  client.Close();
  EXPECT_TRUE(HeldMethod::latest->isCancelled);
}

TEST_F(AuthenticationServiceTest, EndsAfterTooManyFailures) {
  config->MaximumAuthenticationRetries.SetValue(2);
  LoginClient client;
  client.Request("bob", "none");
  EXPECT_EQ(client.Request("bob", "hostbased"), "failure [publickey,password,gssapi-with-mic]");
  EXPECT_EQ(client.LogInByPassword("bob", "wrong"),
            "disconnect 14 Maximum authentication retries for user bob exceeded.");
  // Lets packets through again, to show that the service itself stays silent after it has ended
  // the connection.
  client.isDisconnected = false;
  EXPECT_EQ(client.LogInByPassword("bob", "secret"), "");

  // Zero means no limit: after 40 wrong passwords the right one still logs in. A ban reported by
  // the session ends the connection at the first failure even so.
  config->MaximumAuthenticationRetries.SetValue(0);
  LoginClient patient, banned;
  for (int i = 0; i < 40; ++i) patient.LogInByPassword("bob", "wrong");
  EXPECT_EQ(patient.LogInByPassword("bob", "secret"), "success, compression");
  banned.session->isBanned = true;
  banned.user.ownName = L"robert";  // the client must not learn it
  EXPECT_EQ(banned.LogInByPassword("bob", "wrong"),
            "disconnect 14 Maximum authentication retries for user bob exceeded.");
}

TEST_F(AuthenticationServiceTest, AnswersWhatTheAccountAllows) {
  const std::string refused = "failure [publickey,password,gssapi-with-mic]";
  const struct {
    AccountOutcome outcome;
    std::string answer;
    int delays;  // refusals that take as long as that of a wrong password
  } cases[] = {
      {AccountOutcome::Allowed, "success, compression", 0},
      {AccountOutcome::NotFound, refused, 1},
      {AccountOutcome::PamFailure, refused, 1},
      {AccountOutcome::RootDenied, "disconnect 11 Connection closed.", 0},
      {AccountOutcome::LoginsDisabled, "disconnect 11 Connection closed.", 0},
      {AccountOutcome::AccessDenied, refused, 1},
  };
  // NotFound, PamFailure and AccessDenied must look like a wrong password, in text and in delay.
  // RootDenied and LoginsDisabled end the connection with the report that LogIn filled in.
  for (const auto& [outcome, answer, delays] : cases) {
    LoginClient client;
    client.user.outcome = outcome;
    EXPECT_EQ(client.LogInByPassword("bob", "secret"), answer);
    EXPECT_EQ(client.user.delayedRefusals, delays) << answer;
  }
  // GSSAPI itself has succeeded, hence "partial", but with the account denied no further method is
  // offered.
  LoginClient proved;
  proved.user.outcome = AccountOutcome::AccessDenied;
  EXPECT_EQ(LogInByGssapi(proved, "bob"), "failure [] partial");
  LoginClient client;
  client.user.deniedName = L"eve";
  EXPECT_EQ(client.LogInByPassword("eve", "secret"), "failure []");
  EXPECT_EQ(client.Request("bob", "none"), "failure [publickey,password,gssapi-with-mic]");
  EXPECT_EQ(client.Request("root", "none"), "disconnect 11 Connection closed.");
}

// A user's own configuration comes into force before a password is checked, or once another method
// has succeeded.
TEST_F(AuthenticationServiceTest, HoldsUsersToTheirOwnMethods) {
  LoginClient client;
  client.session->userConfig = std::make_shared<KovelConfig>();
  Allow(*client.session->userConfig, {L"gssapi-with-mic", L"publickey"});
  // Both passwords get the same answer, so the client can't learn which is right while the method
  // is closed to it.
  for (const char* const password : {"wrong", "secret"}) {
    EXPECT_EQ(client.LogInByPassword("bob", password), "failure [publickey,gssapi-with-mic]");
  }
  client.session->userConfig->AuthenticationsRequired.SetValue({L"publickey"});
  EXPECT_EQ(LogInByGssapi(client, "bob"), "failure [publickey] partial");

  // Ann can use a password only if the change of name has dropped bob's configuration; with
  // `userConfig` null, nothing replaces the server's.
  client.session->userConfig.reset();
  EXPECT_EQ(client.LogInByPassword("ann", "secret"), "success, compression");
}

TEST_F(AuthenticationServiceTest, DisconnectsClientsThatBreakTheProtocol) {
  const auto never = [](const std::string& name) {
    return "disconnect 2 Server received packet " + name +
           ", which should never be sent by the client";
  };
  // 61 and 79 are refused because no method is running that could take them. 50 comes without its
  // fields, and for 80 OnPacket returns false.
  const std::pair<uint8_t, std::string> cases[] = {
      {51, never("SSH_MSG_USERAUTH_FAILURE")},
      {52, never("SSH_MSG_USERAUTH_SUCCESS")},
      {53, never("SSH_MSG_USERAUTH_BANNER")},
      {54, never("54")},
      {61, never("61")},
      {79, never("79")},
      {50, "disconnect 2 A received packet had an invalid structure."},
      {80, "unknown"},
  };
  for (const auto& [number, answer] : cases) {
    LoginClient client;
    EXPECT_EQ(client.Send(SSH2::SSHPacket::Message(number)), answer);
  }
  LoginClient client;
  client.Request("bob", "gssapi-with-mic");
  EXPECT_EQ(client.Send(SSH2::SSHPacket::Message(63)), "");
  EXPECT_EQ(client.Send(SSH2::SSHPacket::Message(64)), never("64"));
  EXPECT_EQ(LoginClient().Request("b\xFF", "none"),
            "disconnect 2 A received packet had an invalid structure.");
}

TEST_F(AuthenticationServiceTest, SendsTheBanner) {
  config->AuthenticationBannerPath.SetValue(VFileNameFromNative(folder / "banner"));
  EXPECT_EQ(LoginClient().Take(), "");
  std::string lines;
  for (int i = 0; i < 1024; ++i) lines += "x\n";
  // Line ends become a single \n, and a missing last one is added. The limit is on lines: 2048
  // short ones are cut to 1024, while one line of 5000 characters passes whole.
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {"Grüße\r\n\nlast", "banner Grüße\n\nlast\n"},
      {lines + lines, "banner " + lines},
      {std::string(5000, 'x'), "banner " + std::string(5000, 'x') + "\n"},
  };
  for (const auto& [text, banner] : cases) {
    WriteTestFile(folder / "banner", text);
    EXPECT_EQ(LoginClient().Take(), banner);
  }
  config->EnableAuthenticationBanner.SetValue(false);
  LoginClient client;
  EXPECT_EQ(client.Take(), "");
  client.user.SetPamMessage("Expires soon");  // sent even if banners are disabled
  EXPECT_EQ(client.LogInByPassword("bob", "secret"), "banner Expires soon\n, success, compression");
}

TEST_F(AuthenticationServiceTest, ComparesPasswordsExactly) {
  // Takes `given` with its length, so that a NUL inside it reaches the service. With `isChange`
  // the request asks for a new password, which must not log in even if the password is right.
  const auto logIn = [](const char* actual, std::string_view given, bool isChange = false) {
    LoginClient client;
    client.user.password = actual;
    const auto request = LoginClient::MakeRequest("bob", "password");
    request->PutBoolean(isChange);
    request->PutString(given);
    return client.Send(request) == "success, compression";
  };
  EXPECT_TRUE(logIn("grün", "grün"));
  EXPECT_FALSE(logIn("secret", "secret", /*isChange=*/true));
  // These bytes have to count in full: a comparison that stops at the NUL would see nothing of
  // what was given.
  EXPECT_FALSE(logIn("", std::string_view("\0x", 2)));
  EXPECT_FALSE(logIn("", "\xFC"));
  // As UTF-8 these bytes are invalid, so even equal ones don't match; once the setting is off they
  // are compared as they are.
  EXPECT_FALSE(logIn("gr\xFCn", "gr\xFCn"));
  config->EncodeAuthDataAsUTF8.SetValue(false);
  EXPECT_TRUE(logIn("gr\xFCn", "gr\xFCn"));
  EXPECT_FALSE(logIn("", std::string_view("\0x", 2)));

  // A character that the locale can't express must not match its substitute.
  config->EncodeAuthDataAsUTF8.SetValue(true);
  setlocale(LC_CTYPE, "C");
  EXPECT_TRUE(logIn("secret", "secret"));
  EXPECT_FALSE(logIn("gr?n", "grün"));
  // The locale belongs to the whole process, so it is set back for later tests. EXPECT doesn't
  // leave the test early, so this line is reached after a mismatch too.
  setlocale(LC_CTYPE, "C.UTF-8");
}

}  // namespace
