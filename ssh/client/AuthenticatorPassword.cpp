/*
 * Logs in with a password, remembered or typed, and handles changes of it. Start picks between the
 * change prompt, the cache and the password prompt; the two Submit methods send what the UI or the
 * cache gave. password_ follows the password last sent, so that OnFailure and OnFinished can
 * report its fate to the cache. isChangeSent_ decides how a later refusal is explained.
 */
#include "ssh/client/AuthenticatorPassword.h"

#include <algorithm>

#include "ssh/client/ClientMessages.h"
#include "ssh/client/ServerText.h"
#include "ssh/packet/UserauthMessages.h"

namespace SSH2 {

namespace {

// Shorter passwords are padded to this length, so that the packet doesn't tell theirs.
constexpr size_t kHiddenLength = 32;

// The padding is fixed on creation, so it must be worked out before the password is written.
class SSHPasswordPacket final : public SSHPacket {
 public:
  explicit SSHPasswordPacket(size_t padding)
      : SSHPacket(0, /*sensitive=*/true), padding_(padding) {}
  size_t GetExtraPadding() const override { return padding_; }

 private:
  const size_t padding_;
};

}  // namespace

void AuthenticatorPassword::Start() {
  VString host;
  // Without a config the host stays empty.
  if (ITransportConfig* config = GetPacketPump().GetConfig()) {
    config->GetRemoteAddress(&host, nullptr);
  }
  password_.host = host.c_str();
  const VReportMessageParams noFailure;
  // Comes before the cache, which would otherwise log in with the old password and skip the
  // change.
  if (ui_->IsPasswordChangeRequested()) return ui_->PromptForPasswordChange(noFailure, this, {});
  // The order counts: GetUserName fills in the user that Lookup searches by.
  if (ui_->UseCache() && ui_->GetUserName(password_.user) && password_.Lookup()) {
    const RememberedSecret found = password_;  // which SubmitPassword changes
    return SubmitPassword(found.user.c_str(), found.secret.c_str());
  }
  ui_->PromptForPassword(noFailure, this);
}

// Writes what both kinds of request share and records the user. The caller appends one password,
// or the old and then the new one for a change.
SSHPacketPointer AuthenticatorPassword::StartRequest(const wchar_t* user, bool isChange,
                                                     size_t padding) {
  password_.user = user;
  SSHPacketPointer request = MakeObject<SSHPasswordPacket>(padding);
  request->PutByte(SSH_MSG_USERAUTH_REQUEST);
  PutRequestStart(*request, user, "password", &GetPacketPump());
  request->PutBoolean(isChange);
  return request;
}

void AuthenticatorPassword::SubmitPassword(const wchar_t* user, const wchar_t* password) {
  if (!IsCurrent()) return;
  IPacketPump& pump = GetPacketPump();
  password_.secret = password;
  // 8 characters give 24 bytes of padding, and 32 or more give none. The length is counted in
  // characters, before they are encoded.
  const size_t padding = kHiddenLength - std::min(password_.secret.length(), kHiddenLength);
  const SSHPacketPointer request = StartRequest(user, /*isChange=*/false, padding);
  request->PutUTF8String(password, &pump);
  pump.SendPacket(request);
  pump.Trace(kLevelEvents, L"SENT : USERAUTH_REQUEST [password]");
}

void AuthenticatorPassword::SubmitPasswordChange(const wchar_t* user, const wchar_t* oldPassword,
                                                 const wchar_t* newPassword) {
  if (!IsCurrent()) return;
  IPacketPump& pump = GetPacketPump();
  password_.secret = newPassword;
  // The new password was given by the UI, even if the one before it was looked up.
  password_.isFromCache = false;
  isChangeSent_ = true;
  const SSHPacketPointer request = StartRequest(user, /*isChange=*/true, 0);
  request->PutUTF8String(oldPassword, &pump);
  request->PutUTF8String(newPassword, &pump);
  pump.SendPacket(request);
  pump.Trace(kLevelEvents, L"SENT : USERAUTH_REQUEST [password-change-request]");
}

bool AuthenticatorPassword::HandlePacket(SSHPacket& packet) {
  if (packet.GetMessageNumber() != SSH_MSG_USERAUTH_PASSWD_CHANGEREQ) return false;
  changePrompt_ = ReadServerText(packet);  // a language may follow
  GetPacketPump().Trace(kLevelEvents, L"RECV : USERAUTH_REQUEST [password-change-request]");
  // The server's first demand is no failure, so its status is 0. A demand after a change was sent
  // means that the new password wasn't good enough (RFC 4252).
  const VReportMessageParams status(isChangeSent_ ? msg::ServerRefusedNewPassword : 0);
  ui_->PromptForPasswordChange(status, this, changePrompt_);
  return true;
}

void AuthenticatorPassword::OnFailure() {
  // Comes first, since the prompts below may lead straight to another attempt.
  password_.OnRefused();
  if (!GetService().MayContinueWith("password")) {
    ui_->PromptForPassword(VReportMessageParams(msg::ServerTakesNoPassword), this);
  } else if (isChangeSent_) {
    // Shows the server's last change prompt again, or an empty one if the change was the user's
    // wish.
    ui_->PromptForPasswordChange(VReportMessageParams(msg::ServerRefusedPasswordChange), this,
                                 changePrompt_);
  } else {
    ui_->PromptForPassword(VReportMessageParams(msg::PasswordLoginFailed), this);
  }
}

void AuthenticatorPassword::OnFinished() {
  if (ui_->UseCache()) password_.OnAccepted();
}

}  // namespace SSH2
