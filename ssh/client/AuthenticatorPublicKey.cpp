/*
 * Tries keys from several sources, the agent, chosen identities and the files of a folder, until
 * the server takes one. UseNextSource picks the source, which becomes store_; TryNextKey walks its
 * keys and TryCurrentKey puts one into a form that the server accepts before going on with it. A
 * refusal returns to OnFailure, which tries older forms, then further signature formats, then the
 * next key or source. Steps may wait for the UI or the agent, so the state lives in members, and a
 * new source must begin with DropStore.
 */
#include "ssh/client/AuthenticatorPublicKey.h"

#include <algorithm>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "ssh/agent/AgentKeyStore.h"
#include "ssh/agent/AgentMessages.h"
#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/KeyStoreName.h"
#include "ssh/client/KeyWarnings.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/transport/KexNegotiation.h"

namespace SSH2 {

// Failures to open a store that mustn't be passed off as a missing file.
static constexpr uint32_t kTellingOpenErrors[] = {
    msg::TokenCertificateNotFound, msg::OpenSSHProtectionUnsupported, msg::PuttyFileCorrupt};

static bool IsX509(const VString& algorithm) {
  return algorithm.find("x509v3") != VString::npos;
}

static bool IsOpenSSHCertificate(std::string_view algorithm) {
  return algorithm.ends_with(kCertificateEnding);
}

AuthenticatorPublicKey::AuthenticatorPublicKey(ClientAuthenticationService& service,
                                               IPublicKeyUI* ui)
    : VUnknown(service),
      ui_(VUnknownPointer<IPublicKeyUI>::Retain(ui)),
      form_(GetNewestX509Form(GetPacketPump().GetCapabilities())) {
  IPacketPump& pump = GetPacketPump();
  pump.GetTransport().GetServerSigAlgs(serverAlgorithms_);
  // Adding keys needs the agent too, so agent_ may be set although keys mustn't be taken from it.
  // UseNextSource therefore checks UseAgent again.
  if (ui->UseAgent() || ui->AddKeysToAgent()) {
    pump.Trace(kLevelLookups, L"[Agent] : Creating SSH Agent interface.");
    // The callback holds its own reference to the UI and so doesn't depend on this object.
    agent_ = CreateAgentClient([ui = ui_] { return ui->CreateAgentSocket(); }, &pump);
  } else {
    pump.Trace(kLevelLookups, L"[Agent] : SSH Agent not configured.");
  }
}

void AuthenticatorPublicKey::Start() {
  ui_->OnStatus(VReportMessageParams(), this);
}

void AuthenticatorPublicKey::OnDropped() {
  // The store goes before the agent that it may be using. agent_ is emptied before Close, so that
  // a call back from there finds no agent.
  DropStore();
  if (const AgentPointer agent = std::move(agent_)) agent->Close();
}

// ---- Sources. ----

void AuthenticatorPublicKey::Begin(const wchar_t* user) {
  if (!IsCurrent()) return;
  // Calls to the UI or the agent may release the last reference to this object, so one is held
  // until the return.
  const Self self = Self::Retain(this);
  user_ = user;
  // A copy, since OnConnect may clear agent_ while Connect is still running.
  const AgentPointer agent = agent_;
  if (!agent) return UseNextSource(VReportMessageParams());
  GetPacketPump().Trace(kLevelLookups, L"[Agent] : Connecting to SSH Agent.");
  agent->SetSink(this);
  agent->Connect();
}

// A failed connection doesn't end the method. With agent_ cleared, UseNextSource passes over the
// agent and goes on with the identities.
void AuthenticatorPublicKey::OnConnect(uint32_t status) {
  if (status != 0) {
    if (const AgentPointer agent = std::move(agent_)) agent->Close();
    VReportMessageParams failure(msg::AgentConnectFailed);
    failure.AddMessageInsert(status);
    GetPacketPump().Trace(kLevelLookups, L"[Agent] : Connecting to SSH Agent failed.");
    GetPacketPump().Trace(kLevelEvents, L"%1", failure.GetSingleLineText());
  }
  UseNextSource(VReportMessageParams());
}

// An open folder is finished first. Otherwise the user's identity comes before the agent, and the
// agent is used once. With both in use, the first call asks for an identity, the second turns to
// the agent and the third asks again, showing status. Without identities, the agent is followed by
// the next method.
void AuthenticatorPublicKey::UseNextSource(const VReportMessageParams& status) {
  if (!IsCurrent()) return;
  if (walker_) return UseNextFile();
  const bool offersIdentities = ui_->OffersIdentities();
  const bool isFirstIdentity = offersIdentities && !std::exchange(wasIdentityAsked_, true);
  if (!isFirstIdentity && agent_ && !wasAgentTried_ && ui_->UseAgent()) return UseAgentStore();
  if (offersIdentities) {
    ui_->SelectIdentity(status, this);
  } else {
    NextMethod();
  }
}

void AuthenticatorPublicKey::UseAgentStore() {
  GetPacketPump().Trace(kLevelLookups, L"[Agent] : Using agent for key store.");
  DropStore();
  // Set before any key is tried, so that a failure leading back to UseNextSource can't choose the
  // agent again.
  wasAgentTried_ = true;
  storeName_ = AgentKeyStore::kName;
  store_ = AgentKeyStore::Open(agent_, AgentKeys::SSH2, this);
  TryNextKeyOrSource();
}

// Goes on where TryNextKey stopped with IoPending, once the agent has answered.
void AuthenticatorPublicKey::OnIdentity(uint32_t status, const PublicKey*) {
  // The answer may arrive after another source has taken the store's place.
  if (!IsAgentStore()) return;
  VReportMessageParams failure;
  // The plain end of the agent's keys isn't reported as a failure.
  if (status != 0 && status != msg::NoMoreFiles) {
    failure = DescribeStoreError(msg::PublicPartNotLoaded, VReportMessageParams(status));
  }
  // If the key that has arrived can't be used, the walk goes on with those after it. True also
  // covers a further wait for the agent, so the source mustn't be changed then.
  const bool isTried = status == 0 && (TryCurrentKey(failure) || TryNextKey(failure));
  if (!isTried) UseNextSource(failure);
}

// The end of a folder is the end of the method.
void AuthenticatorPublicKey::UseNextFile() {
  for (VUnicodeString name; walker_->Next(name);) {
    const std::wstring_view view = name;
    // Passes over folders, public halves such as "id_rsa.pub" and lists of authorized keys.
    if (!S_ISREG(walker_->GetStat().st_mode) || view.ends_with(L".pub") ||
        view.starts_with(L"authorized_keys")) {
      continue;
    }
    // The store opened below is just a test; UseKeyStore opens the file again.
    const VUnicodeString path = VCombinePath(folder_, name);
    VReportMessageParams error;
    // UseKeyStore would call this function again for each file without a key.
    if (OpenKeyStore(path.c_str(), error)) return UseKeyStore(path.c_str());
  }
  NextMethod();
}

void AuthenticatorPublicKey::UseKeyStore(const wchar_t* text) {
  if (!IsCurrent()) return;
  const Self self = Self::Retain(this);
  const KeyStoreName name(text);
  DropStore();
  storeName_ = text;
  // Raw keys are to be shown without X.509, and later steps leave None as it is.
  if (name.options.rawKeys) form_ = X509Form::None;
  // A folder is entered only if none is being walked. From then on walker_ makes UseNextSource
  // take the next file instead of asking the user.
  if (!walker_ && VFileStatus(name.expanded.c_str()).IsDirectory()) {
    folder_ = name.expanded;
    walker_.emplace().Open(folder_.c_str());
    return UseNextFile();
  }

  VReportMessageParams error;
  store_ = OpenKeyStoreEx(name.store.c_str(), name.certificateFile.c_str(), error, name.options);
  if (!store_) {
    // Errors in the table are shown as they are. Others are wrapped: a path that doesn't exist
    // gives IdentityFileNotFound, an existing one that can't be opened PrivateKeyFileNotLoaded.
    const bool isTelling = std::ranges::count(kTellingOpenErrors, error.GetMessageId()) > 0;
    const uint32_t failure = VFileStatus(name.store.c_str()).Exists() ? msg::PrivateKeyFileNotLoaded
                                                                      : msg::IdentityFileNotFound;
    return UseNextSource(isTelling ? error : DescribeStoreError(failure, error));
  }
  GetPacketPump().Trace(kLevelLookups, L"Created key store for %1", name.expanded);
  if (store_->NeedsPassphrase()) {
    AskForPassphrase(VReportMessageParams());
  } else {
    TryNextKeyOrSource();
  }
}

// The key goes before the store that it came from. store_ is emptied first, so that IsAgentStore
// is false for a late answer, and an agent store is detached because it was opened with this
// object as its sink.
void AuthenticatorPublicKey::DropStore() {
  DropKey();
  const KeyStorePointer store = std::move(store_);
  if (auto* agentStore = dynamic_cast<AgentKeyStore*>(store.Get())) agentStore->Detach();
}

bool AuthenticatorPublicKey::IsAgentStore() const {
  return dynamic_cast<AgentKeyStore*>(store_.Get()) != nullptr;
}

VReportMessageParams AuthenticatorPublicKey::DescribeStoreError(
    uint32_t id, const VReportMessageParams& cause) const {
  return VReportMessageParams(id)
      .With(storeName_)
      .With(cause.GetTextWithSource(msg::ErrorWithSource));
}

void AuthenticatorPublicKey::AskForPassphrase(const VReportMessageParams& status) {
  VUnicodeString name;
  store_->GetAttribute(L"Comment", name);
  // A key without a comment, or with one that is just two quotation marks, is named by its store.
  if (name.IsEmpty() || name == L"\"\"") name = storeName_;
  ui_->PromptForPassphrase(status, name, this);
}

// Serves two prompts. With a request waiting, the passphrase is for signing it; otherwise it opens
// the store. A wrong one for the store leads to another prompt, with the store's error.
void AuthenticatorPublicKey::SubmitPassphrase(const wchar_t* passphrase) {
  // The store may have been dropped while the prompt was open.
  if (!store_) return;
  const Self self = Self::Retain(this);
  if (request_) return SignWithStore(passphrase);
  if (store_->Login(passphrase)) return TryNextKeyOrSource();
  AskForPassphrase(VReportMessageParams(store_->GetLastError()));
}

// ---- The keys of a source. ----

void AuthenticatorPublicKey::DropKey() {
  key_.reset();
  privateKey_.reset();
  request_.Release();
  format_ = SignatureFormat::NoneYet;
  awaited_ = Awaited::Nothing;
}

// whenExhausted replaces the message only if the store simply ran out of keys. After a refusal of
// the last key the user thus reads of the refusal, while a real error of the store is still shown.
void AuthenticatorPublicKey::TryNextKeyOrSource(const VReportMessageParams* whenExhausted) {
  VReportMessageParams status;
  if (TryNextKey(status)) return;
  UseNextSource(whenExhausted && status == msg::KeyStoreExhausted ? *whenExhausted : status);
}

// True means that a key is under way or the agent's answer is awaited, so the caller must leave
// the store alone. False means that the store has no more to give, and status says why.
bool AuthenticatorPublicKey::TryNextKey(VReportMessageParams& status) {
  for (;;) {
    DropKey();
    // Every new key starts with its certificate, even if the last one had fallen back to the bare
    // key.
    showsCertificate_ = true;
    const bool hasKey = store_->MoveNext();
    GetPacketPump().Trace(kLevelLookups, L"Loaded next key from store: %1",
                          hasKey ? L"SUCCEEDED" : L"FAILED");
    if (!hasKey) break;
    if (TryCurrentKey(status)) return true;
  }
  const VReportMessageParams error = store_->GetLastError();
  // The agent hasn't answered yet; OnIdentity takes over when it does.
  if (error == msg::IoPending) return true;
  if (status != 0) return false;  // tells why the last key couldn't be tried
  if (error == msg::ObjectNotFound) {
    status = VReportMessageParams(msg::KeyStoreExhausted).With(storeName_).With(error.GetText());
  } else {
    GetPacketPump().Trace(kLevelLookups, L"Keystore error was not expected; generating error.");
    status = DescribeStoreError(msg::PublicPartNotLoaded, error);
  }
  return false;
}

// Fetches the store's current key afresh, so it can be called again for the same key after form_
// or showsCertificate_ has changed. True means that the key is in use or waits for the user's word
// on a warning.
bool AuthenticatorPublicKey::TryCurrentKey(VReportMessageParams& status) {
  DropKey();
  key_ = store_->GetKey();
  if (!key_) {
    status = DescribeStoreError(msg::PublicPartNotLoaded, store_->GetLastError());
    return false;
  }
  // Must come before the name is read, as the name depends on the form.
  ShapeKey();
  const VString name = key_->GetAlgorithmName();
  // Without a certificate there is nothing to fall back from, and OnFailure would otherwise try
  // the same key twice.
  if (!IsOpenSSHCertificate(name)) showsCertificate_ = false;
  // The form Sha256 fits one algorithm name. Another X.509 key moves to Standard, and a plain one
  // such as "ssh-ed25519" to None; the key is then shaped again to match.
  if (form_ == X509Form::Sha256 && name != "x509v3-rsa2048-sha256") {
    form_ = IsX509(name) ? X509Form::Standard : X509Form::None;
    ShapeKey();
  }
  // Comes before the warning, so that the user isn't asked about a key that the server wouldn't
  // take.
  if (!ChooseAcceptedForm(status)) return false;

  const VReportMessageParams warning = GetKeyWarning(*key_, GetPacketPump());
  if (warning == 0) {
    ProceedWithKey();
  } else {
    ui_->ConfirmKeyWarning(warning, this);
  }
  return true;
}

// Has to follow each change of form_ or showsCertificate_, or the key goes on giving its former
// algorithm name.
void AuthenticatorPublicKey::ShapeKey() {
  key_->SetCertificateMode(showsCertificate_);
  key_->SetCompatibilityFlags(GetCompatibilityWord(GetPacketPump().GetCapabilities(), form_));
}

bool AuthenticatorPublicKey::IsAcceptedByServer() const {
  const IPacketPump& peer = GetPacketPump();
  const VString name = key_->GetAlgorithmName();
  const auto isListed = [&](std::string_view one) { return HasAlgorithm(serverAlgorithms_, one); };
  // With no list to judge by, a key counts as accepted and the server decides.
  if (serverAlgorithms_.IsEmpty() || !peer.ReportsServerSigAlgs()) return true;
  // OpenSSH doesn't list the names of certificates.
  if (IsOpenSSHCertificate(name) && peer.Has(Capability::CertificateAlgorithms)) return true;
  // An RSA key keeps the name "ssh-rsa" even when it signs with SHA-2 (RFC 8332). A server listing
  // just "rsa-sha2-256" therefore still takes it.
  return isListed(name) ||
         (name == "ssh-rsa" && (isListed("rsa-sha2-512") || isListed("rsa-sha2-256")));
}

// Falls back from a certificate to its key, and from one X.509 name to the next.
bool AuthenticatorPublicKey::ChooseAcceptedForm(VReportMessageParams& status) {
  // Read before the loop, since a step may change the name. The loop ends because both ways run
  // out: the X.509 forms at the oldest, the certificate after one step, when the exchange yields
  // false.
  const bool isX509 = IsX509(key_->GetAlgorithmName());
  while (!IsAcceptedByServer()) {
    if (isX509 ? StepToOlder(form_) : std::exchange(showsCertificate_, false)) {
      ShapeKey();
      continue;
    }
    // The list is the server's text, so it's made printable before it goes into a message.
    VString name, supported = MakePrintable(serverAlgorithms_, serverAlgorithms_.length());
    supported.Replace(",", ", ");
    SSH::DescribeAlgorithmList(key_->GetAlgorithmName(), name, GetAlgorithmTables().clientUserKey,
                               SSH::kKeepUnknown);
    status.Reset(isX509 ? msg::ServerTakesNoSuchCertificate : msg::ServerTakesNoSuchKey);
    status.With(name).With(supported);
    return false;
  }
  return true;
}

// Goes on after the user has turned down a key. The message about skipping appears only if the
// store has no further key.
void AuthenticatorPublicKey::SkipKey() {
  if (!store_) return;
  const Self self = Self::Retain(this);
  const VReportMessageParams skipped(msg::IdentitySkipped);
  TryNextKeyOrSource(&skipped);
}

void AuthenticatorPublicKey::OnFailure() {
  // A refusal counts only while a request is awaited, and just once.
  if (std::exchange(awaited_, Awaited::Nothing) == Awaited::Nothing) return;
  VReportMessageParams ignored;
  // The same key is tried in its older X.509 forms first. key_ is checked each time because
  // TryCurrentKey may leave it null.
  while (key_ && IsX509(key_->GetAlgorithmName()) && StepToOlder(form_)) {
    if (TryCurrentKey(ignored)) return;
  }
  // The flag is cleared before the call, so that TryCurrentKey shapes the bare key.
  if (std::exchange(showsCertificate_, false) && TryCurrentKey(ignored)) return;
  if (!GetService().MayContinueWith("publickey")) {
    return ui_->OnStatus(VReportMessageParams(msg::ServerTakesNoPublicKey), this);
  }
  // TryCurrentKey resets format_, so this is reached with a format set only if no other form was
  // tried above.
  if (format_ != SignatureFormat::NoneYet) return StartSignedRequest();  // in the next format

  // The refused key may have stepped down to an older form, so the next starts from the newest
  // again.
  if (form_ != X509Form::None) form_ = GetNewestX509Form(GetPacketPump().GetCapabilities());
  VReportMessageParams refused(msg::PublicKeyLoginFailed);
  TryNextKeyOrSource(&refused.With(storeName_).With(user_));
}

}  // namespace SSH2
