#include "httpsd/engine/HttpFileProcessor.h"

#include "httpsd/forms/PostProcessor.h"
#include "httpsd/message/ErrorResponse.h"
#include "httpsd/methods/Methods.h"
#include "server/interfaces/ServerMessages.h"
#include "server/session/SessionMessages.h"
#include "server/users/CutForLog.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/VfsMessages.h"

using Verdict = IHttpProcessorSink::Verdict;

HttpFileProcessor::HttpFileProcessor(IHttpProcessorSink& session, ISocket* socket,
                                     TokenManager& tokens)
    : HttpProcessor(session, socket),
      tokens_(tokens),
      authorization_(*this, *this, session.GetClientSession(), tokens) {
  tokens_.BeginSession(session.GetClientSession());
  const auto config = session.GetClientSession().GetConfig();
  // No setting makes anonymous roots yet.
  for (const VirtualRoot& root : config->SFTPVirtualDirectories.GetValue()) {
    if (root.protocol != VirtualRoot::Protocol::AnonymousFile) continue;
    anonymousFiles_.AddFolder(Str::ToUtf8(root.alias), Str::ToUtf8(root.directory));
  }
}

// ---- Requests. ----

// A proxy keeps its connections open, so a log-in can outlive a change of the account. Each request
// therefore asks whether the account has changed.
void HttpFileProcessor::OnRequestHead() {
  if (IsLoggedOn() && !session_.GetClientSession().GetUser()->IsStillAdmitted()) {
    authorization_.LogOff();
  }
  authorization_.ParseAuthorization(GetRequestHeaders());
}

bool HttpFileProcessor::OnRequest(const RequestLine& request, HttpData& data) {
  if (!processor_) {
    IRequestProcessorSink& sink = *this;
    processor_ = request.method == "POST" ? ProcessorPointer(new PostProcessor(sink, *this))
                                          : CreateRequestProcessor(request.method, sink);
  }
  const ProcessorPointer processor = processor_;
  if (processor) processor->Process(request.target.path, data);
  return static_cast<bool>(processor);
}

void HttpFileProcessor::OnWriteCompleted() {
  if (const ProcessorPointer processor = processor_) processor->ContinueResponse();
}

void HttpFileProcessor::OnResponseComplete() {
  if (const ProcessorPointer processor = std::move(processor_)) processor->End();
}

// Requests for the browser client's own files would drown the transfers in the log, so they are
// logged for debugging only. Listings stay in the log: «/?data», and "/" if the client is no
// browser. Until the headers are complete, the client counts as a browser.
void HttpFileProcessor::AdjustLogEvent(VLogEvent& event) const {
  if (GetRequestHeaders().IsComplete() && !IsBrowser()) return;
  const auto& [method, target] = GetRequest();
  if (event.GetTopic() == topic::kHttps && method == "GET" && target.query != "data" &&
      AnonymousFileSystem::IsConfigPath(target.path)) {
    event.SetTopic(topic::kDebug);
  }
}

std::optional<uint32_t> HttpFileProcessor::GetIdleTimeout() {
  const SharedLogin* const login = tokens_.GetLogin();
  if (!login) return HttpProcessor::GetIdleTimeout();
  return login->idleSeconds == 0 ? std::nullopt : std::optional(login->idleSeconds);
}

// ---- Logging in. ----

// No further request is taken until the returned completion is called. A log-in may have to wait
// until the previous user's throttle has sent its data.
HttpFileProcessor::Done HttpFileProcessor::HoldUntil(Done done) {
  HoldInput();
  return [this, done = std::move(done)](bool result) {
    done(result);
    ReleaseInput();
  };
}

void HttpFileProcessor::ValidateAuthorization(Done done) {
  authorization_.ValidateAuthorization(AuthorizationProcessor::Refusal::Answered,
                                       HoldUntil(std::move(done)));
}

void HttpFileProcessor::ValidateQuietly(Done done) {
  authorization_.ValidateAuthorization(AuthorizationProcessor::Refusal::Quiet,
                                       HoldUntil(std::move(done)));
}

void HttpFileProcessor::Login(const std::string& userName, const VString& password, Done done) {
  authorization_.Login(userName, password, HoldUntil(std::move(done)));
}

void HttpFileProcessor::LogInWithPassword(const std::string& userName, const VString& password,
                                          Done done) {
  const VUnicodeString name(Str::ToText(userName));
  session_.LogInWithPassword(name, password, [this, name, done = std::move(done)](Verdict verdict) {
    if (verdict == Verdict::Accepted) return InitializeFileSystem(done);
    RefuseLogin(verdict, name);
    done(false);
  });
}

void HttpFileProcessor::RefuseLogin(Verdict verdict, const VUnicodeString& userName) {
  // After 401, clients would forget a password that is right.
  if (verdict == Verdict::LoginsDisabled) {
    return SendErrorResponse({MakeMessage(msg::LoginsDisabled), "Login Unavailable"});
  }
  // A browser isn't told: it opens another connection by itself, and its user can go on trying.
  if (verdict == Verdict::TooManyRetries && GetsBasicChallenge()) {
    // The name as the client wrote it: the account's own spelling would tell that it exists.
    return authorization_.AskForPassword(AfterError::Close,
                                         MakeMessage(msg::TooManyRetries, CutForLog(userName)));
  }
  authorization_.AskForPassword(verdict == Verdict::Refused ? AfterError::KeepOpen
                                                            : AfterError::Close);
}

void HttpFileProcessor::AdoptLogin(const SharedLogin& login, std::function<void(Adoption)> done) {
  session_.AdoptLogin(login, [this, done = std::move(done)](Verdict verdict) {
    if (verdict != Verdict::Accepted) return done(Adoption::Refused);
    InitializeFileSystem(
        [done](bool isReady) { done(isReady ? Adoption::LoggedOn : Adoption::Answered); });
  });
}

void HttpFileProcessor::ClearLoggedOn() {
  files_.Release();
  session_.ClearLoggedOn();
}

// ---- The user's files. ----

VirtualFileSystem& HttpFileProcessor::GetVirtualFileSystem() {
  using Protocol = VirtualFileSystem::Protocol;
  if (!files_) {
    files_ = MakeObject<VirtualFileSystem>(session_.GetClientSession(),
                                           IsSecure() ? Protocol::Https : Protocol::Http);
  }
  return *files_;
}

std::optional<std::string> HttpFileProcessor::ReadIndexPage() {
  return anonymousFiles_.ReadIndexPage(GetVirtualFileSystem());
}

std::string HttpFileProcessor::GetHomeDirectory() const {
  VString path;
  return files_->GetDefaultDirectory(path) ? PathToClient(path).c_str() : "/";
}

std::string HttpFileProcessor::GetRootDirectory() const {
  const bool hasOnlyHome = files_->IsRestrictedToHome() && files_->GetRoots().size() < 2;
  return hasOnlyHome ? "" : "/";
}

void HttpFileProcessor::InitializeFileSystem(Done done) {
  UpdateBandwidthLimit([this, done = std::move(done)] { SetUpRoots(done); });
}

void HttpFileProcessor::SetUpRoots(Done done) {
  const auto files = VUnknownPointer<VirtualFileSystem>::Retain(&GetVirtualFileSystem());
  files->SetupConfiguredRoots(
      [this, done = std::move(done)](const Status& /*forLog*/, const Status& forClient) {
        if (forClient) {
          ReserveConfigRoot();
        } else {
          ReportRootFailure(forClient);
        }
        done(forClient.Succeeded());
      });
}

// If "/" is the list of the user's roots, ".config" in it is reserved for the browser client's
// files, and users have no rights there. If "/" is a folder of the user, so is ".config" in it.
void HttpFileProcessor::ReserveConfigRoot() {
  if (!files_->IsTopDirectory("/")) return;
  VirtualRoot root;
  root.alias = AnonymousFileSystem::kConfigFolder;
  root.directory = AnonymousFileSystem::kConfigDirectory;
  root.accessList.AddDenyEntry("*", /*isGroup=*/false, root_right::kAll);
  VReportMessageParams error;
  root.accessList.ResolveEntries(nullptr, AccessControlList::Warnings::Log, error);
  files_->AddVirtualDirectory(root);
}

void HttpFileProcessor::ReportRootFailure(const Status& status) {
  const bool isNoneGranted = status.GetId() == msg::NoRootsGrantedForClient;
  if (!isNoneGranted && status.GetId() != msg::NoRootsAvailableForClient) {
    return SendError(status.GetReport(), "Error Configuring Virtual Roots");
  }
  SendErrorResponse(ErrorResponse(
      http_status::kTervoxError,
      MakeMessage(isNoneGranted ? msg::WebUserHasNoRoots : msg::WebUserHasNoAvailableRoots,
                  session_.GetClientSession().GetUser()->GetUserName()),
      Str::ToUtf8(VReportMessageParams::GetMessageTextForId(msg::NoVirtualRootsTitle)),
      AfterError::Close));
}
