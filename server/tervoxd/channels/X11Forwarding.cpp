#include "server/tervoxd/channels/X11Forwarding.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/FormatText.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/ChannelMessages.h"
#include "server/users/ProcessPipes.h"

static constexpr uint32_t kFirstPort = 6000;  // of display 0

X11Forwarding::X11Forwarding(IClientSession& session, SSH2::IPacketPump& pump,
                             const Request& request)
    : session_(session), request_(request) {
  const auto offer = [this](SSH2::TcpChannel& channel, ISocket& socket,
                            const IInternetAddress& program) {
    if (request_.isForOneConnection) listener_->Close();
    channel.OpenX11(socket, program);
  };
  listener_ = MakeObject<ChannelListener>(session, pump, offer);
}

// SaveCookie writes these texts into a command for xauth. Other characters could add commands.
static bool IsSafeForXAuth(const X11Forwarding::Request& request) {
  constexpr std::string_view kHexadecimal = "0123456789ABCDEFabcdef";
  constexpr std::string_view kPlain =
      "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_.";
  const std::string_view protocol = request.protocol, cookie = request.cookie;
  return protocol.find_first_not_of(kPlain) == protocol.npos &&
         cookie.find_first_not_of(kHexadecimal) == cookie.npos;
}

static std::string GetXAuth() {
  std::string path;
  VFileNameToNative(GetServerConfig()->XAuthLocation.GetValue(), path);
  return path;
}

static void LogXAuthFailure(const IClientSession& session) {
  LogForSession(session, topic::kConnection, msg::XAuthNotRun, GetXAuth() + " -q -", ErrorText());
}

std::unique_ptr<X11Forwarding> X11Forwarding::Start(IClientSession& session,
                                                    SSH2::IPacketPump& pump,
                                                    const Request& request) {
  if (!session.GetConfig()->X11AllowForwarding) {
    LogForSession(session, topic::kConnection, msg::X11NotAllowed);
    return {};
  }
  if (!IsSafeForXAuth(request)) {
    LogForSession(session, topic::kConnection, msg::RequestMalformed, "x11-req");
    return {};
  }
  const std::string xauth = GetXAuth();
  // Without xauth no X program could use the display.
  if (xauth.starts_with('/') && access(xauth.c_str(), X_OK) != 0) {
    LogXAuthFailure(session);
    return {};
  }
  std::unique_ptr<X11Forwarding> forwarding(new X11Forwarding(session, pump, request));
  if (!forwarding->Listen()) return {};
  return forwarding;
}

// ---- The display. ----

static std::vector<AddressPointer> GetAddresses(const IClientSession& session) {
  std::vector<AddressPointer> addresses;
  for (const VUnicodeString& text : session.GetConfig()->X11ListenAddresses.GetValue()) {
    if (AddressPointer address = CreateInternetAddressFromText(text.c_str(), 0)) {
      addresses.push_back(std::move(address));
    } else {
      LogForSession(session, topic::kError, msg::X11AddressInvalid, text);
    }
  }
  if (addresses.empty()) LogForSession(session, topic::kConnection, msg::X11WithoutAddress);
  return addresses;
}

// Takes the first display number whose port is free at every address.
bool X11Forwarding::Listen() {
  const std::vector<AddressPointer> addresses = GetAddresses(session_);
  if (addresses.empty()) return false;
  number_ = std::max(0, session_.GetConfig()->X11DisplayOffset.GetValue());
  while (!ListenOn(addresses, kFirstPort + number_)) {
    if (errno != EADDRINUSE) {
      LogForSession(session_, topic::kConnection, msg::X11NotListening, ErrorText());
      return false;
    }
    ++number_;
  }
  const VString host = addresses.front()->ToNarrowString(/*withPort=*/false);
  display_.FormatMessage("%1.%2!u!", FormatHostPort(host.c_str(), static_cast<uint16_t>(number_)),
                         request_.screen);
  LogForSession(session_, topic::kDebug, msg::X11Started, display_);
  return true;
}

bool X11Forwarding::ListenOn(const std::vector<AddressPointer>& addresses, uint32_t port) {
  if (port > UINT16_MAX) {
    errno = EADDRNOTAVAIL;
    return false;
  }
  for (const AddressPointer& address : addresses) {
    address->SetPort(static_cast<uint16_t>(port));
    if (listener_->Listen(*address)) continue;
    const int error = errno;
    listener_->Close();
    errno = error;
    return false;
  }
  return true;
}

// ---- The cookie. ----

void X11Forwarding::SaveCookie(const EnvironmentTable& environment) const {
  const std::string path = GetXAuth();
  const std::vector<VString> arguments = {path.c_str(), "-q", "-"};
  ProcessPipes xauth;
  if (!session_.GetUser()->StartProcess(xauth, path.c_str(), arguments, environment)) {
    return LogXAuthFailure(session_);
  }
  // If DISPLAY names this machine, X programs look up the cookie by the display's number, else by
  // host and number.
  const std::string command =
      VFormatText(0, "add :%1!u!.%2!u! %3 %4\nadd %5 %3 %4\n", number_, request_.screen,
                  request_.protocol, request_.cookie, display_);
  const bool isTold =
      write(xauth.input, command.c_str(), command.size()) == ssize_t(command.size());
  close(std::exchange(xauth.input, -1));
  // xauth ends at once, unless another process keeps the user's file locked.
  constexpr int kPatienceMs = 2000;
  pollfd end = {xauth.output, 0, 0};
  if (isTold) poll(&end, 1, kPatienceMs);
  xauth.Close();
}
