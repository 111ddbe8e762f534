#include "httpsd/logins/TokenManager.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <span>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/Hasher.h"
#include "CommonCrypto/RandomSource.h"
#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/text/Hex.h"
#include "httpsd/logins/AccountMark.h"
#include "httpsd/logins/TokenEnd.h"
#include "httpsd/logins/WebLoginMessages.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/text/AsciiText.h"
#include "server/actions/Trigger.h"
#include "server/actions/TriggerFileTransferredList.h"
#include "server/users/VUserUnix.h"

// How old a log-in by password may be when another connection takes it over. If it is older, the
// password is checked again: nothing tells the daemon that it has changed in a directory such as
// LDAP.
static constexpr time_t kPasswordSeconds = 60 * 60;

static bool FillRandomly(std::span<uint8_t> bytes) {
  const auto random = GetRandomSource();
  return random && random->GenerateBlock(bytes.data(), bytes.size());
}

// «0a:ff:…»
static std::string FormatToken(std::span<const uint8_t> bytes) {
  return VString(VBytesToHex(bytes.data(), bytes.size())).c_str();
}

// Returns nothing without a random source, since any other token could be guessed.
static std::string GenerateToken() {
  uint8_t bytes[32];
  return FillRandomly(bytes) ? FormatToken(bytes) : "";
}

// Returns false if the text doesn't fit: a name that is cut off could be another user's.
template <size_t kSize>
static bool Store(char (&field)[kSize], std::string_view text) {
  if (text.size() >= kSize) return false;
  field[text.copy(field, kSize)] = '\0';
  return true;
}

static size_t HashPath(const VUnicodeString& path) {
  return std::hash<std::wstring_view>()(path);
}

static std::optional<SharedLogin> DescribeLogin(const IClientSession& session,
                                                bool outlivesConnections) {
  constexpr time_t kMinute = 60;
  const UserPointer user = session.GetUser();
  const AddressPointer server = session.GetServerAddress();
  VUnicodeString protocol = session.GetProtocolNames();
  protocol.MakeLower();
  SharedLogin login;
  if (!Store(login.userName, Str::ToUtf8(user->GetUserName())) ||
      !Store(login.clientAddress, session.GetClientAddressText()) ||
      !Store(login.serverAddress, server->ToNarrowString(/*withPort=*/false)) ||
      !Store(login.protocol, Str::ToUtf8(protocol))) {
    return {};
  }
  login.account = GetAccountMark(*user);
  login.umask = user->GetUmask();
  login.sessionNumber = session.GetSessionId();
  login.clientPort = session.GetClientAddress()->GetPort();
  login.serverPort = server->GetPort();
  login.outlivesConnections = outlivesConnections;
  const auto config = session.GetConfig();
  std::ranges::transform(config->GetAppliedSubconfigurations(), login.subconfigurations.begin(),
                         HashPath);
  login.idleSeconds = static_cast<uint32_t>(config->HTTPSIdleTimeout);
  login.lastActivity = VGetMonotonicSeconds();
  login.hardExpiry = login.lastActivity + GetServerConfig()->HTTPSHardExpireTimeout * kMinute;
  return login;
}

bool TokenManager::MakePasswordKey() {
  return FillRandomly(passwordKey_);
}

bool TokenManager::Create(IReportMessageParams& error) {
  if (!MakePasswordKey()) {
    error.Reset(msg::RandomSourceFailed);
    return false;
  }
  if (masterWatch_.Begin()) return cache_.Create(error);
  error.Reset(static_cast<uint32_t>(VGetLastError()));
  return false;
}

std::string TokenManager::GetPasswordToken(const std::string& userName,
                                           const VString& password) const {
  VString text(session_->GetClientAddressText().c_str(), StringMode::Secure);
  text.Append(' ');
  text.Append(userName.c_str());
  text.Append(':');
  text.Append(password);
  return FormatToken(ComputeHmac(
      {reinterpret_cast<const uint8_t*>(text.c_str()), size_t(text.GetLength())}, passwordKey_));
}

uint32_t TokenManager::IssueToken(bool outlivesConnections, const std::string& passwordToken) {
  const std::string token = passwordToken.empty() ? GenerateToken() : passwordToken;
  if (token.empty()) return msg::RandomSourceFailed;
  std::optional<SharedLogin> login = DescribeLogin(*session_, outlivesConnections);
  if (!login) return ENAMETOOLONG;
  if (!passwordToken.empty()) login->passwordRecheckTime = login->lastActivity + kPasswordSeconds;
  hold_ = cache_.AddToken(token, *login, getpid(), ended_);
  if (hold_) token_ = token;
  ReportEnded();
  return hold_ ? 0 : msg::WebLoginsExhausted;
}

std::optional<TokenEnd> TokenManager::ValidateToken(const std::string& token) {
  TokenEnd reason;
  hold_ = cache_.JoinToken(token, session_->GetClientAddressText(), getpid(), reason, ended_);
  ReportEnded();
  if (!hold_) return reason;
  token_ = token;
  return {};
}

bool TokenManager::TakeToken(const std::string& passwordToken) {
  hold_ = cache_.TakeToken(passwordToken, getpid(), ended_);
  if (hold_) token_ = passwordToken;
  ReportEnded();
  return hold_.has_value();
}

std::optional<TokenEnd> TokenManager::BeginRequest() {
  if (!hold_) return {};
  const std::optional<TokenEnd> reason = cache_.BeginRequest(*hold_, ended_);
  ReportEnded();
  return reason;
}

void TokenManager::EndRequest() {
  if (hold_) cache_.EndRequest(*hold_, session_->GetUser()->GetUmask());
}

void TokenManager::RemoveConnection(Leaving why) {
  if (!hold_) return;
  cache_.RemoveConnection(getpid(), ended_, why);
  ReportEnded();
  hold_.reset();
  token_.clear();
}

void TokenManager::EndToken(std::string_view token, TokenEnd reason) {
  cache_.EndToken(token, reason, ended_);
  ReportEnded();
}

void TokenManager::Sweep() {
  cache_.Sweep(ended_);
  ReportEnded();
}

void TokenManager::OnProcessEnded(pid_t process) {
  cache_.RemoveConnection(process, ended_);
  ReportEnded();
}

// ---- Reporting tokens that have ended. ----

void TokenManager::ReportEnded() {
  for (const EndedLogin& ended : std::exchange(ended_, {})) ReportEnd(ended);
}

// The daemon's configuration, with the sub-configurations that applied at the log-in, except those
// that a reload has dropped.
static std::shared_ptr<const KovelConfig> FindConfig(const SharedLogin& login) {
  const auto main = GetServerConfig();
  std::shared_ptr<const KovelConfig> result = main;
  for (const size_t hash : login.subconfigurations) {
    for (const VUnicodeString& path : main->GetSubconfigurations()) {
      if (HashPath(path) != hash) continue;
      const auto config = std::make_shared<KovelConfig>(*result);
      VReportMessageParams error;
      if (config->ApplySubconfiguration(ConfigText::Read(path), error)) result = config;
    }
  }
  return result;
}

// Uses the login's record and not the session: this process may serve another user by now, or be
// the master.
void TokenManager::ReportEnd(const EndedLogin& ended) {
  const SharedLogin& login = ended.login;
  const UserPointer user = CreateUser(login.sessionNumber);
  const VUnicodeString name(Str::ToText(login.userName));
  const AddressPointer client =
      CreateInternetAddressFromText(login.clientAddress, login.clientPort);

  VReportMessageParams message(msg::WebSessionEnded);
  user->InsertSessionId(message);
  message.With(name).AddMessageInsert(GetTokenEndTexts(ended.reason).words);
  VLogEvent record(topic::kConnection);
  user->InsertSessionId(record);
  record.SetUserName(name.c_str());
  record.SetClientAddress(client.Get());
  record.SetServerAddress(
      CreateInternetAddressFromText(login.serverAddress, login.serverPort).Get());
  record.SetReportMessage(message);
  PostLogEvent(record);

  const auto config = FindConfig(login);
  const TriggerGroup triggers = config->GetTriggers(TriggerEvent::Logout);
  if (triggers.empty()) return;
  user->SetUserName(name, /*checkDeniedUsers=*/false);
  // A process knows of the transfers on its own connection only.
  const bool isOwn = hold_ && hold_->login.sessionNumber == login.sessionNumber;
  TriggerSubstitutions substitutions;
  substitutions.SetTimeNow();
  substitutions.SetSource(client.Get());
  substitutions.SetUser(*user, *config);
  substitutions.SetProtocol(VUnicodeString(Str::ToText(login.protocol)));
  substitutions.SetTransferredFiles(
      isOwn ? session_->GetTransferredFiles() : TriggerFileTransferredList(), *config);
  record.SetTopic(topic::kAuthentication);
  for (const TriggerInfo& trigger : triggers) {
    Trigger::Fire(TriggerEvent::Logout, trigger,
                  session_ ? session_->GetTriggerQueue() : *triggerQueue_, record, substitutions);
  }
}
