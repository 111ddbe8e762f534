/*
 * Prepares the connection after login and then routes messages to its channels. Start proposes a
 * packet size, and each answer moves stage_ on, through compression if it is asked for, until
 * BecomeInteractive tells the sink. Session messages carry no channel number and go to entry 0;
 * other channel messages are looked up by the number they begin with. To stop, IsIdle closes the
 * channels, and RemoveChannel closes the pump when the last of them has gone.
 */
#include "keyassist/ssh1/connection/ConnectionService.h"

#include <algorithm>

#include "Library/VUtils/text/Tokenize.h"
#include "keyassist/ssh1/connection/ChannelProcessor.h"
#include "keyassist/ssh1/transport/Ssh1Reports.h"
#include "ssh/packet/SshMessages.h"

namespace SSH1 {

using namespace SSH2;

ConnectionService::ConnectionService(IPacketPump& pump)
    : transport_(TransportPointer::Retain(&pump.GetTransport())), pump_(pump) {}

ConnectionService::~ConnectionService() = default;

bool ConnectionService::OnPacket(SSHPacket& packet) {
  switch (const uint8_t number = packet.GetMessageNumber()) {
    case SSH_SMSG_SUCCESS:
    case SSH_SMSG_FAILURE:
      // These two messages don't say what they answer. Until the stage is Interactive they belong
      // to the preparation, afterwards to the session's requests.
      if (stage_ == Stage::Interactive) return OnSessionMessage(packet);
      OnPreparationAnswer(number == SSH_SMSG_SUCCESS);
      return true;
    case SSH_SMSG_STDOUT_DATA:
    case SSH_SMSG_STDERR_DATA:
    case SSH_CMSG_EOF:
    case SSH_SMSG_EXITSTATUS:
      return OnSessionMessage(packet);
    case SSH_SMSG_X11_OPEN:
      OnChannelOpen("x11", packet);
      return true;
    case SSH_MSG_PORT_OPEN:
      OnChannelOpen("forwarded-tcpip", packet);
      return true;
    case SSH_SMSG_AGENT_OPEN:
      OnChannelOpen("auth-agent@openssh.com", packet);
      return true;
    default:
      return OnChannelMessage(packet);
  }
}

// ---- Preparation. ----

void ConnectionService::Start() {
  maxPacketSize_ = pump_.GetConfig()->GetMaxPacketSize();
  const SSHPacketPointer request = SSHPacket::Message(SSH_CMSG_MAX_PACKET_SIZE);
  request->PutUInt32(maxPacketSize_);
  pump_.SendPacket(request);
  pump_.Trace(kLevelEvents, L"SEND: SSH_MSG_MAX_PACKET_SIZE[%1!d!]", maxPacketSize_);
}

uint32_t ConnectionService::GetMaxData() const {
  constexpr uint32_t kOverhead = 17;
  // The maximum keeps the subtraction from wrapping: a limit of 32768 leaves 32751 bytes for data,
  // and one of 10 leaves 0.
  return std::max(pump_.ClampMaxPacketSize(maxPacketSize_), kOverhead) - kOverhead;
}

void ConnectionService::OnPreparationAnswer(bool isSuccess) {
  if (stage_ == Stage::PacketSize) {
    pump_.Trace(kLevelEvents, L"RECV: SSH_MSG_MAX_PACKET_SIZE%1",
                isSuccess ? L"[success]" : L"[failure]-- continuing anyway.");
    return RequestCompression();
  }
  if (!isSuccess && stage_ == Stage::RequiredCompression) {
    pump_.Trace(kLevelEvents,
                L"RECV: SSH_MSG_REQUEST_COMPRESSION[failure]; disconnecting because config "
                L"required compression.");
    return RefuseWithoutCompression();
  }
  pump_.Trace(kLevelEvents, L"RECV: SSH_MSG_REQUEST_COMPRESSION%1",
              isSuccess ? L"[success]" : L"[failure]-- continuing anyway");
  // Done before BecomeInteractive, since the sink may start sending as soon as it is told.
  if (isSuccess) pump_.EnableCompression();
  BecomeInteractive();
}

// "zlib" is asked for wherever it stands in the list. Only a "none" before it makes it optional.
void ConnectionService::RequestCompression() {
  const AlgorithmLists lists = pump_.GetConfig()->GetAlgorithmLists();
  VArray<VString> names;
  VSplitString(lists.compressions.c_str(), names, ',');
  const auto zlib = std::find(names.begin(), names.end(), "zlib");
  // "none,zlib" makes compression optional, "zlib,none" makes it required. Without "zlib" the
  // search covers the whole list: "none" anywhere lets the connection go on uncompressed,
  // otherwise it is refused.
  const bool isOptional = std::find(names.begin(), zlib, "none") != zlib;
  if (zlib == names.end()) return isOptional ? BecomeInteractive() : RefuseWithoutCompression();

  stage_ = isOptional ? Stage::OptionalCompression : Stage::RequiredCompression;
  const SSHPacketPointer request = SSHPacket::Message(SSH_CMSG_REQUEST_COMPRESSION);
  request->PutUInt32(lists.compressionLevel);
  pump_.SendPacket(request);
  pump_.Trace(kLevelEvents, L"SEND: SSH_MSG_REQUEST_COMPRESSION[%1!d!]", lists.compressionLevel);
}

void ConnectionService::RefuseWithoutCompression() {
  pump_.Disconnect(DisconnectReason::KeyExchangeFailed,
                   VReportMessageParams(msg::Ssh1CompressionRefused));
}

void ConnectionService::BecomeInteractive() {
  stage_ = Stage::Interactive;
  // Retained, so that the sink outlives its first call even if that call makes the transport let
  // go of it.
  const auto sink = VUnknownPointer<ITransportSink>::Retain(pump_.GetSink());
  if (!sink) return;
  sink->OnStateChange(TransportPhase::Connection);
  sink->OnConnected();
}

// ---- Channels. ----

ChannelPointer ConnectionService::CreateChannel() {
  return MakeObject<ChannelProcessor>(*this);
}

bool ConnectionService::AddSession(ChannelProcessor& channel) {
  // The flag is never reset, so a second session is refused even after the first has ended.
  if (std::exchange(hadSession_, true)) return false;
  channels_[kSessionNumber] = &channel;
  return true;
}

uint32_t ConnectionService::AddChannel(ChannelProcessor& channel) {
  // Takes the lowest free number above the session's: with 1 and 3 in use, the next channel gets
  // 2.
  uint32_t number = kSessionNumber + 1;
  while (channels_.contains(number)) ++number;
  channels_[number] = &channel;
  return number;
}

void ConnectionService::RemoveChannel(uint32_t number) {
  const auto removed = channels_.extract(number);
  // While stopping, the last channel to go closes the connection, unless the transport is closed
  // already.
  if (isStopping_ && !isClosed_ && channels_.empty()) pump_.CloseQuietly();
}

// The server doesn't learn that the session was closed here, and may go on with it.
bool ConnectionService::OnSessionMessage(SSHPacket& packet) {
  const auto found = channels_.find(kSessionNumber);
  // After a session has ended its late messages are swallowed; before there has been one they are
  // reported as not handled.
  if (found == channels_.end()) return hadSession_;
  // A copy of the pointer, because the message may end the session and erase its entry.
  const auto session = found->second;
  return session->OnPacket(packet);
}

void ConnectionService::OnChannelOpen(const char* type, SSHPacket& open) {
  pump_.Trace(kLevelEvents, L"RECV: CHANNEL_OPEN[%1!hs!]", type);
  const auto channel = MakeObject<ChannelProcessor>(*this);
  // Must come before the rejection, which needs the server's channel number and the state that
  // ReadOpen sets.
  channel->ReadOpen(open);
  if (!isStopping_ && BindSink(type, pump_, *channel)) return channel->OfferOpen(open);
  channel->RejectOpen(OpenFailure::UnknownChannelType, VReportMessageParams());
}

bool ConnectionService::OnChannelMessage(SSHPacket& packet) {
  uint32_t number;
  packet.GetUInt32(&number);
  // Number 0 is refused like an unknown one: the session's messages don't come this way.
  if (const auto found = channels_.find(number);
      found != channels_.end() && number != kSessionNumber) {
    const auto channel = found->second;
    return channel->OnPacket(packet);
  }
  VReportMessageParams error(msg::ChannelInvalid);
  error.AddFormattedInsert(L"%1!d!", number);
  pump_.Disconnect(DisconnectReason::ProtocolError, error);
  return true;
}

// ---- The end. ----

// Asked when the transport's owner wants to close, so all channels are closed here.
bool ConnectionService::IsIdle() {
  // Walks a copy of the map, as Close may remove entries. isStopping_ is set only afterwards, so
  // that RemoveChannel doesn't close the pump during the loop; the caller learns from the result
  // that no channel is left.
  for (const auto& [number, channel] : std::map(channels_)) {
    channel->Close(/*detach=*/false, /*sendExitStatus=*/false);
  }
  isStopping_ = true;
  return channels_.empty();
}

void ConnectionService::OnTransportClosed(const IReportMessageParams& error) {
  // Set before the channels are told, so that a sink can't open a new one in reply and
  // RemoveChannel leaves the pump alone.
  isClosed_ = true;
  const VReportMessageParams reason = DescribeLoss(error);
  for (const auto& [number, channel] : std::map(channels_)) channel->Abort(reason);
}

}  // namespace SSH1
