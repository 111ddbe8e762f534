// Bans addresses from which too many log-ins fail.

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/VTime.h"
#include "server/session/CommonClientSession.h"
#include "server/session/LoginTables.h"
#include "server/session/SessionMessages.h"

// Logs a message whose first inserts are the session's number, the user and the client's address.
template <class... Texts>
static void LogAboutAddress(int32_t topic, uint32_t id, const IClientSession& session,
                            const IUser& user, const Texts&... texts) {
  const VUnicodeString name = user.GetDisplayName();
  VLogEvent event = MakeSessionEvent(
      session, topic,
      MakeSessionMessage(session, id, name, session.GetClientAddressText(), texts...));
  event.SetUserName(name.c_str());
  PostLogEvent(event);
}

// Gives the key under which failures are counted and forgotten, so both must use this function. An
// IPv4 address mapped into IPv6 is unmapped first, which gives a client the same key over either
// kind of socket. Without an address the key is empty.
static VString GetCountedNetwork(const AddressPointer& client) {
  return client ? FormatClientNetwork(*UnmapIPv4(client)) : VString();
}

// Trust is judged by the address alone: the host name in `host_` isn't passed on.
bool CommonClientSession::CanBeBanned() const {
  const auto config = GetServerConfig();
  return config->DenyHostAfterFailure &&
         !GetConnectionFilterList().IsTrustedAddress({{}, {client_}, {}}) &&
         !config->DenyHostsWhiteList.CreateWhiteList().Contains(client_.Get());
}

// True means that the client is banned, whether by this failure or before it.
bool CommonClientSession::OnAuthenticationFailure() {
  const auto config = GetServerConfig();
  if (!CanBeBanned()) return false;
  // A client that is banned already is neither counted nor logged again.
  if (IsClientBanned()) return true;
  // While the user database's file is missing or unsafe, internal users fail with the right
  // password, too. So failures of names that have no Unix account aren't counted.
  const bool lacksDatabase =
      config->EnableUserDatabase && !config->UserDatabaseFile.GetUserDatabase().IsEnabled();
  if (lacksDatabase && !user_->Exists()) return false;

  ITervox& server = *GetServer();
  const VString network = GetCountedNetwork(client_);
  const uint64_t failures = server.GetLoginTables().CountAuthenticationFailure(
      network, user_->GetUserName(), config->DenyHostAfterFailureTime);
  const std::string count = std::to_string(failures);
  const std::string window = std::to_string(config->DenyHostAfterFailureTime);
  LogAboutAddress(topic::kAuthentication, msg::FailureCounted, *this, *user_, count, window);
  // With a DenyHostAfterFailureCount of 5, a result of 4 ends here and a result of 5 leads to the
  // ban.
  if (failures < config->DenyHostAfterFailureCount) return false;

  if (config->DenyHostsTemporarily) {
    LogAboutAddress(topic::kAuthentication, msg::HostBannedTemporarily, *this, *user_, count,
                    window);
    server.DenyHostTemporarily(client_, VGetMonotonicSeconds());
  } else {
    LogAboutAddress(topic::kAuthentication, msg::HostBannedInFile, *this, *user_,
                    config->DenyHostsFile.GetValue(), count, window);
    server.DenyHostPermanently(client_, static_cast<uint32_t>(failures));
  }
  // No user name is given here, unlike after a successful log-in: the ban answers for the whole
  // network, and counting starts afresh after it.
  server.GetLoginTables().ForgetFailures(network);
  return true;
}

// The server is asked anew at each call, so NameUser also notices a ban that was made after the
// connection was accepted.
bool CommonClientSession::IsClientBanned() const {
  return !GetServer()->IsHostAllowed(*this, host_);
}

// Only this user's failures are forgotten in the shared table. Otherwise a client could clear its
// failures with other names by logging in to an account of its own.
void CommonClientSession::RecordLoginSuccess(const char* method) {
  failedLogins_.Reset();
  if (GetServerConfig()->DenyHostAfterFailure) {
    GetServer()->GetLoginTables().ForgetFailures(GetCountedNetwork(client_), user_->GetUserName());
    LogAboutAddress(topic::kAuthentication, msg::FailureCountReset, *this, *user_);
  }
  Log(topic::kAuthentication, msg::AuthenticationAccepted, method, user_->GetDisplayName(),
      GetClientAddressText());
}
