#include "keyassist/PublicKeyProcessor.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/Console.h"
#include "keyassist/KeyassistMessages.h"
#include "keyassist/Questions.h"
#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/packet/SshMessages.h"

using SSH2::PublicKey;

// What -s prints is what -f takes.
static VString GetFingerprint(const PublicKey& key) {
  return key.GetFingerprint(SSH2::FingerprintType::MD5, SSH2::FingerprintEncoding::Hexadecimal);
}

static VUnicodeString GetComment(const PublicKey& key) {
  VUnicodeString comment;
  key.GetAttribute(L"Comment", comment);
  comment.Replace(L'\t', L' ');  // an attribute has no other control characters
  comment.Trim();
  std::wstring_view bare = comment;
  const bool isQuoted = bare.size() > 1 && bare.starts_with(L'"') && bare.ends_with(L'"');
  if (isQuoted) bare = bare.substr(1, bare.size() - 2);
  return VUnicodeString(bare);
}

PublicKeyProcessor::PublicKeyProcessor(KeyassistUnix& application)
    : application_(application), commandLine_(application.GetCommandLine()) {}

uint32_t PublicKeyProcessor::Run() {
  IConnectionSink& owner = *this;
  connection_ = MakeObject<Connection>(application_, owner);
  connection_->Connect();
  const uint32_t failure = application_.Run([&](auto waited) { connection_->OnTick(waited); });
  state_ = State::Done;
  connection_->Close();
  channel_.Release();
  connection_.Release();
  return failure;
}

void PublicKeyProcessor::Fail(const VReportMessageParams& failure) {
  ReportMessage(topic::kError, failure);
  if (firstFailure_ == 0) firstFailure_ = failure.GetMessageId();
}

void PublicKeyProcessor::Finish() {
  state_ = State::Done;
  application_.Stop(firstFailure_);
}

// ---- What the connection and the channel report. ----

void PublicKeyProcessor::OnConnected(SSH2::IPacketPump& pump) {
  channel_ = MakeObject<SSH2::PublicKeyChannel>(pump, this);
  channel_->Open();
}

void PublicKeyProcessor::OnConnectionClosed(const VReportMessageParams& reason) {
  // After a success it doesn't matter why the connection ended; after a failure it may be the
  // cause.
  const bool hasSucceeded = state_ == State::Done && firstFailure_ == 0;
  if (!hasSucceeded) Fail(reason);
  Finish();
}

void PublicKeyProcessor::OnClosed(const VReportMessageParams& reason) {
  if (reason == msg::ChannelsLeftOpen) return;  // the connection is about to say why
  if (state_ != State::Done) {
    Fail(reason == 0 ? VReportMessageParams(msg::ConnectionClosed) : reason);
  }
  Finish();
}

void PublicKeyProcessor::OnServerText(const VString& line) {
  Report(topic::kError, msg::ServerKeyOperationFailed, line);
}

void PublicKeyProcessor::OnUnsupportedKeyType(const VString& algorithm) {
  isListWhole_ = false;
  Report(topic::kError, msg::ListedKeyTypeUnknown, algorithm);
}

void PublicKeyProcessor::OnPublicKey(std::unique_ptr<PublicKey> key) {
  constexpr size_t kMostKeys = 100000;
  if (state_ != State::Listing) return;
  if (listedKeys_.size() == kMostKeys) return OnClosed(VReportMessageParams(ENOMEM));
  connection_->OnAnswer();
  listedKeys_.push_back(std::move(key));
}

void PublicKeyProcessor::OnStatus(const VReportMessageParams& failure) {
  if (state_ == State::Done) return;
  if (state_ == State::Connecting) {  // in place of a version
    return OnClosed(failure == 0 ? VReportMessageParams(msg::PacketInvalid) : failure);
  }
  connection_->OnAnswer();
  if (failure != 0) {
    isListWhole_ = false;
    Fail(failure);
  }
  if (state_ == State::Changing) {
    FetchList();
  } else {
    StartNextOperation();
  }
}

// ---- The operations. ----

void PublicKeyProcessor::FetchList() {
  if (state_ == State::Done) return;
  state_ = State::Listing;
  listedKeys_.clear();
  isListWhole_ = true;
  channel_->List();
}

void PublicKeyProcessor::StartNextOperation() {
  state_ = State::Changing;
  while (const auto key = TakeKey(toAdd_)) {
    if (Add(*key, toAdd_.names[toAdd_.opened - 1])) return;
    if (application_.IsStopped()) return Finish();
  }
  if (const auto key = TakeKey(toRemove_)) return channel_->Remove(*key);
  while (nextFingerprint_ < commandLine_.fingerprintsToDelete.size()) {
    if (RemoveFingerprint(commandLine_.fingerprintsToDelete[nextFingerprint_++])) return;
  }
  if (commandLine_.wantsList) PrintKeyList();
  state_ = State::Done;
  channel_->Close();
}

std::unique_ptr<PublicKey> PublicKeyProcessor::TakeKey(KeyFiles& files) {
  while (files.keys.empty() && files.opened < files.names.size()) {
    VReportMessageParams error;
    files.keys = SSH2::LoadPublicKeys(files.names[files.opened++], error);
    if (error != 0) Fail(error);
  }
  if (files.keys.empty()) return nullptr;
  auto key = std::move(files.keys.front());
  files.keys.pop_front();
  return key;
}

bool PublicKeyProcessor::IsOnServer(const PublicKey& key) const {
  SSH2::SSHPacket blob;
  key.GetBlob(blob);
  return std::ranges::any_of(
      listedKeys_, [&](const auto& listed) { return listed->MatchesBlob(blob.GetView()); });
}

bool PublicKeyProcessor::Add(const PublicKey& key, const VUnicodeString& file) {
  for (const wchar_t* limit : {L"X-Command", L"X-Subsystem", L"x-key-usage"}) {
    if (VUnicodeString value; !key.GetAttribute(limit, value)) continue;
    Fail(VReportMessageParams(msg::KeyToAddIsLimited).With(file));
    return false;
  }
  if (IsOnServer(key)) return false;
  if (key.HasPublicExponentThree() &&
      !AskToContinue(application_,
                     VReportMessageParams(msg::KeyToAddHasExponentThree).With(file))) {
    if (firstFailure_ == 0) firstFailure_ = msg::KeyToAddHasExponentThree;
    return false;
  }
  channel_->Add(key);
  return true;
}

bool PublicKeyProcessor::RemoveFingerprint(const VString& fingerprint) {
  for (const auto& key : listedKeys_) {
    if (GetFingerprint(*key) != fingerprint) continue;
    channel_->Remove(*key);
    return true;
  }
  Fail(VReportMessageParams(msg::KeyNotOnServer));
  return false;
}

void PublicKeyProcessor::PrintKeyList() {
  if (listedKeys_.empty() && isListWhole_) {
    const VUnicodeString text = VReportMessageParams(msg::NoKeysOnServer).GetText();
    if (!VWriteStdout(text.c_str())) Fail(VReportMessageParams(errno));
  }
  for (const auto& key : listedKeys_) {
    const VString algorithm = SSH::IntersectAlgorithmList(key->GetAlgorithmName(),
                                                          SSH2::GetAlgorithmTables().clientUserKey);
    if (algorithm.IsEmpty()) continue;
    VUnicodeString text;
    text.FormatMessage(L"\nFingerprint: %1!s!\nAlgorithm:   %2!s!\nComment:     %3!s!\n",
                       GetFingerprint(*key), algorithm, GetComment(*key));
    if (!VWriteStdout(text.c_str())) return Fail(VReportMessageParams(errno));
  }
}
