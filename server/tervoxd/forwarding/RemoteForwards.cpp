#include "server/tervoxd/forwarding/RemoteForwards.h"

#include <algorithm>

#include "Library/VUtils/net/InternetAddress.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/forwarding/ForwardingMessages.h"
#include "server/tervoxd/forwarding/RemoteForward.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/RemoteIdentification.h"

using SSH2::SSHPacket;

RemoteForwards::RemoteForwards(IClientSession& session, SSH2::IPacketPump& pump)
    : session_(session), pump_(pump) {}

RemoteForwards::~RemoteForwards() {
  for (const auto& forward : forwards_) forward->Close();
}

// The address and port that a request names.
struct RemoteForwards::Place {
  VString host;
  uint32_t port = 0;

  bool Read(SSHPacket& request) {
    const SSH2::SSHPacketNoThrowScope noThrow(request);
    return request.GetString(host) && request.GetUInt32(&port) && port <= UINT16_MAX;
  }
  VString GetText() const {
    return FormatHostPort(SSH2::MakePrintable(host).c_str(), static_cast<uint16_t>(port));
  }
};

void RemoteForwards::Reply(bool isWanted, uint8_t number, uint32_t port) {
  if (!isWanted) return;
  const SSH2::SSHPacketPointer reply = SSHPacket::Message(number);
  if (port != 0) reply->PutUInt32(port);
  pump_.SendPacket(reply);
}

void RemoteForwards::Add(SSHPacket& request, bool wantReply) {
  Place place;
  const auto forward = Listen(request, place);
  if (!forward) return Reply(wantReply, SSH2::SSH_MSG_REQUEST_FAILURE);
  forwards_.push_back(forward);
  // The reply has a port only when the client left its choice to the server (RFC 4254, 7.1).
  Reply(wantReply, SSH2::SSH_MSG_REQUEST_SUCCESS, place.port == 0 ? forward->GetPort() : 0);
}

// The addresses to listen at for the host that a client names. Empty if the host isn't an address.
static std::vector<AddressPointer> GetListenAddresses(const VString& host) {
  std::vector<const char*> texts = {host.c_str()};
  if (host.IsEmpty()) texts = {"::", "0.0.0.0"};
  if (host.CompareNoCase("localhost") == 0) texts = {"::1", "127.0.0.1"};
  std::vector<AddressPointer> addresses;
  for (const char* const text : texts) {
    if (AddressPointer address = CreateInternetAddressFromText(text, 0)) {
      addresses.push_back(std::move(address));
    }
  }
  return addresses;
}

VUnknownPointer<RemoteForward> RemoteForwards::Listen(SSHPacket& request, Place& place) {
  if (!session_.HasRight(access_type::kRemotePortForwarding)) {
    LogForSession(session_, topic::kForward, msg::RemoteForwardDenied);
    return {};
  }
  if (!place.Read(request)) {
    LogForSession(session_, topic::kForward, msg::RemoteForwardMalformed);
    return {};
  }
  const std::vector<AddressPointer> addresses = GetListenAddresses(place.host);
  if (addresses.empty()) {
    LogForSession(session_, topic::kForward, msg::RemoteForwardAddressInvalid, place.GetText());
    return {};
  }

  auto forward = MakeObject<RemoteForward>(session_, pump_, place.host);
  RunAsUser(*session_.GetUser(), [&] {
    if (forward->Listen(addresses, static_cast<uint16_t>(place.port))) return;
    const ErrorText cause;
    LogForSession(session_, topic::kForward, msg::RemoteForwardNotBound, place.GetText(), cause);
    forward.Release();
  });
  return forward;
}

void RemoteForwards::Cancel(SSHPacket& request, bool wantReply) {
  Place place;
  const auto isMeant = [&](const VUnknownPointer<RemoteForward>& forward) {
    return forward->GetHost() == place.host && forward->GetPort() == place.port;
  };
  const auto found =
      place.Read(request) ? std::ranges::find_if(forwards_, isMeant) : forwards_.end();
  if (found == forwards_.end()) return Reply(wantReply, SSH2::SSH_MSG_REQUEST_FAILURE);

  LogForSession(session_, topic::kForward, msg::RemoteForwardCancelled, place.GetText());
  const auto forward = std::move(*found);
  forwards_.erase(found);
  forward->Close();
  Reply(wantReply, SSH2::SSH_MSG_REQUEST_SUCCESS);
}
