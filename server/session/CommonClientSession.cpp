/*
 * Keeps the state of one client session: its number, user, addresses, settings, timers and
 * triggers. Settings come in layers, with the server's at the bottom, then those for the client's
 * address, then the user's. SetConnectionAddresses and ApplyUserSubconfiguration add the upper
 * layers in that order, and the getters read the topmost one present. The debug level is worked
 * out again when a layer is loaded or dropped.
 */
#include "server/session/CommonClientSession.h"

#include <unistd.h>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "server/actions/SessionTriggers.h"
#include "server/session/ProcessTitle.h"
#include "server/session/SessionMessages.h"

// The process of each session inherits the master's count. No session has the number 1.
static uint32_t sessionCounter = 1;

uint32_t CommonClientSession::TakeSessionNumber() {
  // Counts before it returns, so the first number given out is 2.
  return ++sessionCounter;
}

// Without a number the session takes the current count and doesn't advance it. number_ must be
// declared before user_, whose creation reads it.
CommonClientSession::CommonClientSession(UserFactory createUser, std::optional<uint32_t> number)
    : createUser_(createUser),
      number_(number.value_or(sessionCounter)),
      user_(createUser(number_)) {
  UpdateDebugLevel();
  SetProcessTitle(kNobodysTitle);
  VReportMessageParams message = MakeSessionMessage(*this, msg::SessionProcessCreated);
  // The process ID is padded to five digits: 42 becomes 00042.
  message.AddFormattedInsert(L"%1!05d!", static_cast<uint64_t>(getpid()));
  Log(topic::kDebug, message);
}

void CommonClientSession::Shutdown() {
  // Timers go first, or a time-out could still disconnect a session that is being logged off.
  StopTimers();
  keptObjects_.clear();
  LogOff();
}

bool CommonClientSession::IsEnding() const {
  return GetServer()->IsTerminating();
}

void CommonClientSession::SetSessionId(uint32_t number) {
  number_ = number;
  // The user was given the earlier number when it was created, so both must change together.
  user_->SetSessionId(number);
}

void CommonClientSession::SetLogEventInfo(VLogEvent& event) const {
  InsertSessionId(event);
  event.SetClientAddress(client_.Get());
  event.SetServerAddress(local_.Get());
  event.SetUserName(user_->GetUserName().c_str());
}

// Holds a reference until Shutdown clears the list.
void CommonClientSession::KeepObject(IUnknown* object) {
  keptObjects_.push_back(VUnknownPointer<IUnknown>::Retain(object));
}

void CommonClientSession::CloseSocket() {
  if (!socket_) return;
  socket_->Close();
  socket_.Release();
}

// ---- Configuration. ----

const Subconfiguration* CommonClientSession::GetSettings() const {
  // Null if neither layer is loaded; the getters below then fall back to the server.
  return userSettings_ ? userSettings_.get() : networkSettings_.get();
}

std::shared_ptr<const KovelConfig> CommonClientSession::GetConfig() const {
  const Subconfiguration* settings = GetSettings();
  return settings ? settings->GetConfig() : GetServerConfig();
}

const ConnectionFilterList& CommonClientSession::GetConnectionFilterList() const {
  const Subconfiguration* settings = GetSettings();
  return settings ? settings->GetConnectionFilters() : GetServer()->GetConnectionFilterList();
}

const ConnectionFilterList& CommonClientSession::GetPortForwardFilterList() const {
  const Subconfiguration* settings = GetSettings();
  return settings ? settings->GetPortForwardFilters() : GetServer()->GetPortForwardFilterList();
}

void CommonClientSession::SetConnectionAddresses(IInternetAddress* client,
                                                 IInternetAddress* local) {
  client_ = client;
  local_ = local;
  host_.addresses = {client_};
  user_->SetClientHost(GetClientAddressText());
  // The result is stored, not returned, so a caller must ask for it. It is also true if no
  // settings exist for this address.
  isNetworkSubconfigurationValid_ = LoadSubconfiguration(
      networkSettings_, msg::LoadingLocationSubconfig,
      FindLocationSubconfig(GetServerConfig()->SubconfigurationNetworkMap, client));
}

bool CommonClientSession::ApplyUserSubconfiguration() {
  // Only success is remembered, so a call after a failure tries again.
  if (isUserSubconfigurationApplied_) return true;
  GetServer()->ResolveAccessLists();
  if (networkSettings_) networkSettings_->ResolveAccessLists();
  isUserSubconfigurationApplied_ = LoadSubconfiguration(
      userSettings_, msg::LoadingUserSubconfig, user_->FindSubconfiguration(*GetServerConfig()));
  return isUserSubconfigurationApplied_;
}

void CommonClientSession::DropUserSubconfiguration() {
  isUserSubconfigurationApplied_ = false;
  userSettings_.reset();
  UpdateDebugLevel();
}

bool CommonClientSession::LoadSubconfiguration(std::unique_ptr<Subconfiguration>& settings,
                                               uint32_t notice, const VUnicodeString& path) {
  // An empty path means that no settings apply. That is a success, and `settings` stays as it was.
  if (path.IsEmpty()) return true;
  Log(topic::kAuthentication, notice, path);
  VReportMessageParams error;
  // GetSettings runs before the assignment, so on a first load it gives the layer beneath: null
  // for the address's settings, and those for the user's. A failure leaves `settings` null, and
  // the getters go on with the lower layer.
  settings = Subconfiguration::Load(path, number_, GetSettings(), error);
  if (!settings) Log(topic::kAuthentication, error);
  UpdateDebugLevel();
  return settings != nullptr;
}

void CommonClientSession::UpdateDebugLevel() {
  const auto config = GetConfig();
  // The stored level counts only while the topic is on: level 3 with the topic off gives 0.
  debugLevel_ = config->LogTopicDebug ? config->LogTopicDebugLevel : 0;
}

// ---- Time-outs. ----

void CommonClientSession::StartAuthenticationTimer() {
  // The limit comes from the server's own settings, not from a layer above. The callback holds a
  // reference, so the session outlives the wait.
  authenticationTimer_.Set(static_cast<uint32_t>(GetServerConfig()->AuthenticationTimeout),
                           [self = VUnknownPointer<CommonClientSession>::Retain(this)] {
                             self->DisconnectFor(msg::AuthenticationTimedOut);
                           });
}

void CommonClientSession::SetIdleTimer(uint32_t seconds) {
  idleTimer_.Set(seconds, [self = VUnknownPointer<CommonClientSession>::Retain(this)] {
    self->CheckIdleTime();
  });
}

// The timer isn't reset at each activity. It fires, looks at the idle time and waits for the rest:
// with a limit of 300 seconds and 120 idle, it is set to 180. A limit of 0 ends the checks until
// SetIdleTimer is called again.
void CommonClientSession::CheckIdleTime() {
  const uint64_t idle = GetIdleSeconds();
  const IdleLimit limit = GetIdleLimit();
  if (limit.seconds == 0) return;
  if (idle >= limit.seconds) return DisconnectFor(limit.message);
  SetIdleTimer(limit.seconds - static_cast<uint32_t>(idle));
}

void CommonClientSession::StopTimers() {
  CancelAuthenticationTimer();
  CancelIdleTimer();
}

void CommonClientSession::DisconnectFor(uint32_t id) {
  // Made before Terminate, while the session is still whole, and used for the log as well.
  const VReportMessageParams message = MakeSessionMessage(*this, id);
  Terminate(message);
  Log(topic::kConnection, message);
}

// ---- Triggers. ----

void CommonClientSession::FireLoginTriggers() {
  FireSessionTriggers(TriggerEvent::Login, *this);
}

void CommonClientSession::FireLogoutTriggers() {
  // Only the logout passes on the transferred files, so it should be fired after the last
  // transfer.
  FireSessionTriggers(TriggerEvent::Logout, *this, &transferredFiles_);
}

void CommonClientSession::FireAuthenticationFailedTriggers(bool maximumReached) {
  // The last permitted failure fires the "maximum" event instead of the ordinary one, not in
  // addition to it.
  FireSessionTriggers(maximumReached ? TriggerEvent::AuthenticationFailedMax
                                     : TriggerEvent::AuthenticationFailedOnce,
                      *this);
}
