#include "server/tervoxd/publickey/PublicKeyChannel.h"

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/interfaces/RunAs.h"
#include "server/tervoxd/auth/AuthenticatorRegistry.h"
#include "server/tervoxd/channels/SubsystemRegistry.h"
#include "server/tervoxd/publickey/PublicKeyMessages.h"
#include "server/users/KeyFolderPlace.h"
#include "server/users/PublicKeyFolder.h"
#include "server/users/PublicKeyFolderEditor.h"
#include "server/users/UserMessages.h"

using SSH2::SSHPacket;

const PublicKeyChannel::Request PublicKeyChannel::kRequests[] = {
    {"version", false, &PublicKeyChannel::AnswerVersion},
    {"add", true, &PublicKeyChannel::AnswerAdd},
    {"remove", true, &PublicKeyChannel::AnswerRemove},
    {"list", true, &PublicKeyChannel::AnswerList},
    {"listattributes", false, &PublicKeyChannel::AnswerListAttributes},
};

// ---- The channel. ----

void RegisterPublicKeySubsystem() {
  RegisterSubsystem("publickey@" VENDOR_DOMAIN,
                    [](SSH2::IPacketPump& pump, SSH2::IChannelProcessor& channel, bool wantReply) {
                      auto& session = dynamic_cast<IClientSession&>(*pump.GetSink());
                      return MakeObject<PublicKeyChannel>(session, pump, channel, wantReply);
                    });
}

PublicKeyChannel::PublicKeyChannel(IClientSession& session, SSH2::IPacketPump& pump,
                                   SSH2::IChannelProcessor& channel, bool wantReply)
    : SubsystemSink(channel),
      session_(SessionPointer::Retain(&session)),
      packets_(MakeObject<SSH2::PacketChannel>(pump, channel, /*closesWithExitStatus=*/true)) {
  constexpr uint32_t kVersion = 2;
  packets_->SetSink(this);
  packets_->EnableYielding(GetTimerQueue());
  channel.SendSuccess(wantReply);
  Log(msg::PublicKeyChannelOpened);
  const SSH2::SSHPacketPointer version = MakeReply("version");
  version->PutUInt32(kVersion);
  Send(version);
}

void PublicKeyChannel::OnExtendedData(uint32_t, SSHPacket::Bytes, SSHPacket&) {
  End(msg::PublicKeyExtendedData);
}

// ---- Requests. ----

void PublicKeyChannel::OnPacket(SSHPacket& record) {
  const SSH2::SSHPacketNoThrowScope noThrow(record);
  VString name;
  record.Skip(sizeof(uint32_t));
  if (!record.GetString(name)) return End(msg::PublicKeyRequestInvalid);
  const auto* const type = std::ranges::find(kRequests, std::string_view(name), &Request::name);
  if (type == std::end(kRequests)) {
    Log(msg::PublicKeyRequestUnknown, name);
    return SendStatus(StatusCode::RequestNotSupported);
  }
  if (type->concernsKeys) {
    AnswerAsUser(*type, record);
  } else {
    (this->*type->answer)(record);
  }
}

void PublicKeyChannel::AnswerAsUser(const Request& type, SSHPacket& request) try {
  if (clientVersion_ == 0) {
    const VReportMessageParams refusal(msg::PublicKeyVersionMissing);
    SendStatus(StatusCode::GeneralFailure, refusal);
    return End(msg::PublicKeyError, refusal.GetSingleLineTextTrimmed());
  }
  const Impersonator identity(*session_->GetUser());
  (this->*type.answer)(request);
} catch (const std::system_error& failure) {  // the process can't work as the user
  End(msg::PublicKeyNotAsUser, ErrorText{failure.code().value()});
}

static constexpr size_t kLongestComment = 1024;

void PublicKeyChannel::AnswerVersion(SSHPacket& request) {
  uint32_t version;
  if (!request.GetUInt32(&version)) return End(msg::PublicKeyVersionInvalid);
  if (version == 0) return End(msg::PublicKeyVersionNotSupported);
  clientVersion_ = version;
}

void PublicKeyChannel::AnswerAdd(SSHPacket& request) {
  VUnicodeString comment;
  if (clientVersion_ == 1 && !request.GetUTF8String(comment, /*sanitize=*/false)) {
    return End(msg::PublicKeyCommentInvalid);
  }
  const auto key = ReadKey(request);
  if (!key) return;
  // Where users may not log in with keys, they may not add any: a guest of an account with a public
  // password could keep access for good.
  if (!IsMethodAllowed("publickey", *session_->GetConfig())) {
    return SendStatus(StatusCode::AccessDenied, VReportMessageParams(EACCES));
  }
  if (clientVersion_ == 1) {
    key->SetAttribute(L"Comment", comment.Left(kLongestComment).c_str());
  } else if (!ReadAttributes(request, *key)) {
    return End(msg::PublicKeyDataInvalid);
  }

  PublicKeyFolderEditor folder(GetKeyFolder(), *session_);
  if (folder.AddKey(*key)) {
    LogChange(msg::PublicKeyAdded, *key);
    return SendStatus(StatusCode::Success);
  }
  LogError(folder.GetLogMessage());
  SendStatus(StatusCode::GeneralFailure, folder.GetClientMessage());
}

void PublicKeyChannel::AnswerRemove(SSHPacket& request) {
  const auto key = ReadKey(request);
  if (!key) return;
  PublicKeyFolderEditor folder(GetKeyFolder(), *session_);
  if (folder.RemoveKey(*key)) {
    LogChange(msg::PublicKeyRemoved, *key);
    return SendStatus(StatusCode::Success);
  }
  LogError(folder.GetLogMessage());
  const bool isMissing = folder.GetClientMessage() == msg::PublicKeyNotFound;
  SendStatus(isMissing ? StatusCode::KeyNotFound : StatusCode::GeneralFailure,
             folder.GetClientMessage());
}

void PublicKeyChannel::AnswerListAttributes(SSHPacket&) {
  const SSH2::SSHPacketPointer attribute = MakeReply("attribute");
  attribute->PutString("comment");
  attribute->PutBoolean(false);  // not compulsory
  Send(attribute);
  SendStatus(StatusCode::Success);
}

void PublicKeyChannel::AnswerList(SSHPacket&) {
  const VUnicodeString path = GetKeyFolder();
  if (!VFileStatus(path.c_str()).Exists() && VGetLastError() == ENOENT) {
    // A user who has no folder yet gets one, and an empty list.
    if (KeyFolderPlace().Make(path, *session_->GetUser())) return SendStatus(StatusCode::Success);
    return RefuseFolder(StatusCode::GeneralFailure, path, VReportMessageParams(VGetLastError()));
  }

  PublicKeyFolder folder(path, *session_);
  if (!folder.IsUsable()) {
    const bool isDenied = folder.GetLastError() == EACCES;
    return RefuseFolder(isDenied ? StatusCode::AccessDenied : StatusCode::GeneralFailure, path,
                        folder.GetLastError());
  }
  // The list is kept in memory until the client has read it.
  constexpr size_t kLongestList = 4 << 20;
  for (std::unique_ptr<SSH2::PublicKey> key; folder.Next(key);) {
    if (key) SendKey(*key);
    if (packets_->GetQueuedBytes() > kLongestList) {
      return RefuseFolder(StatusCode::GeneralFailure, path, VReportMessageParams(EFBIG));
    }
  }
  SendStatus(StatusCode::Success);
}

void PublicKeyChannel::RefuseFolder(StatusCode code, const VUnicodeString& folder,
                                    const VReportMessageParams& cause) {
  const wchar_t* const text = cause.GetSingleLineTextTrimmed();
  LogError(VReportMessageParams(msg::NamedPublicKeyFolderNotOpened).With(folder).With(text));
  SendStatus(code, VReportMessageParams(msg::PublicKeyFolderNotOpened).With(text));
}

VUnicodeString PublicKeyChannel::GetKeyFolder() const {
  return ExpandUserPath(GetServerConfig()->PublicKeyFolder, *session_->GetUser());
}

// ---- Keys. ----

std::unique_ptr<SSH2::PublicKey> PublicKeyChannel::ReadKey(SSHPacket& request) {
  VString algorithm;
  SSHPacket blob;
  if (!request.GetString(algorithm) || !request.GetSubPacket(blob)) {
    End(msg::PublicKeyDataInvalid);
    return {};
  }
  auto key = SSH2::CreatePublicKey(algorithm.c_str());
  if (!key || IsCertificate(*key)) {
    Log(msg::PublicKeyTypeRefused, algorithm);
    SendStatus(StatusCode::KeyTypeNotSupported,
               VReportMessageParams(msg::PublicKeyTypeNotSupported).With(algorithm));
    key.reset();
  } else if (!key->ImportBlob(blob)) {
    LogError(key->GetLastError());
    SendStatus(StatusCode::GeneralFailure, key->GetLastError());
    key.reset();
  }
  return key;
}

// False also for a critical attribute that isn't supported.
bool PublicKeyChannel::ReadAttributes(SSHPacket& request, SSH2::PublicKey& key) {
  bool overwrites, isCritical;
  uint32_t count;
  if (!request.GetBoolean(&overwrites) || !request.GetUInt32(&count)) return false;
  for (; count > 0; --count) {
    VString name;
    VUnicodeString comment;
    SSHPacket::Bytes value;
    if (!request.GetString(name)) return false;
    const bool isComment = name == "comment";
    const bool isRead = isComment ? request.GetUTF8String(comment, /*sanitize=*/false)
                                  : request.GetStringInPlace(&value);
    if (!isRead || !request.GetBoolean(&isCritical) || (isCritical && !isComment)) return false;
    if (isComment) key.SetAttribute(L"Comment", comment.Left(kLongestComment).c_str());
  }
  return true;
}

void PublicKeyChannel::SendKey(const SSH2::PublicKey& key) {
  VUnicodeString comment;
  key.GetAttribute(L"Comment", comment);
  comment = comment.Left(kLongestComment);
  SSHPacket blob;
  key.GetBlob(blob);

  const SSH2::SSHPacketPointer reply = MakeReply("publickey");
  if (clientVersion_ == 1) reply->PutUTF8String(comment.c_str());
  reply->PutString(key.GetAlgorithmName());
  reply->PutPacket(blob);
  if (clientVersion_ != 1) {
    reply->PutUInt32(1);
    reply->PutString("comment");
    reply->PutUTF8String(comment.c_str());
  }
  Send(reply);
}

// ---- Replies. ----

SSH2::SSHPacketPointer PublicKeyChannel::MakeReply(const char* name) {
  auto reply = MakeObject<SSHPacket>();
  reply->PutUInt32(0);  // the length, once it is known
  reply->PutString(name);
  return reply;
}

void PublicKeyChannel::SendStatus(StatusCode code) {
  const SSH2::SSHPacketPointer reply = MakeReply("status");
  reply->PutUInt32(static_cast<uint32_t>(code));
  reply->PutString("");
  reply->PutString("");
  Send(reply);
}

void PublicKeyChannel::SendStatus(StatusCode code, const VReportMessageParams& text) {
  const SSH2::SSHPacketPointer reply = MakeReply("status");
  reply->PutUInt32(static_cast<uint32_t>(code));
  reply->PutUTF8String(text.GetSingleLineTextTrimmed());
  reply->PutString("en");
  Send(reply);
}

void PublicKeyChannel::LogError(const VReportMessageParams& error) const {
  Log(msg::PublicKeyError, error.GetSingleLineTextTrimmed());
}

void PublicKeyChannel::LogChange(uint32_t message, const SSH2::PublicKey& key) const {
  Log(message,
      key.GetFingerprint(SSH2::FingerprintType::MD5, SSH2::FingerprintEncoding::Hexadecimal));
}
