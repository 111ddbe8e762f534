/*
 * Drives the connection service from both sides at once: messages from the input go to it as the
 * peer's, and low message numbers make this side open channels, block the connection or free it
 * again. Each channel gets a User, which lets the peer's own bytes choose when to answer, pause,
 * resume, close or detach, so these calls happen in the middle of callbacks. After the input the
 * transport is closed and the channels left over are drained.
 */
#include "ssh/connection/PacketChannel.h"
#include "tests/ssh/connection/FakeConnection.h"

using namespace SSH2;

namespace {

// Given to the peer both in Open and in ConfirmOpen. A message of the input holds at most 255
// bytes, so it takes several to use up the window.
constexpr uint32_t kWindow = 1000, kMaxPacket = 500;

// Holds a reference to each channel beyond its User's, so that the end of a run can still resume
// it. It must be emptied after each input, or channels would leak into the next run.
std::vector<VUnknownPointer<PacketChannel>> channels;

// Does with its channel what the first byte of each record or request from the peer says.
class User final : public VUnknown<IPacketChannelSink> {
 public:
  User(IPacketPump& pump, IChannelProcessor& channel)
      : packets_(MakeObject<PacketChannel>(pump, channel, true)) {
    packets_->SetSink(this);
    packets_->EnableStreaming(8);
    channels.push_back(packets_);
  }

  void OnPacket(SSHPacket& record) override {
    // Passes over the same four bytes as IsStreamed, which looks for its command at index 4.
    record.Skip(4);
    uint8_t command;
    record.GetByte(&command);
    Do(command);
  }
  bool IsStreamed(SSHPacket& header) override { return header.GetView()[4] == 'w'; }
  void OnStreamData(SSHPacket::Bytes data, SSHPacket&) override { Do(data[0]); }
  void OnRequest(const char* name, bool wantReply, SSHPacket&) override {
    Do(*name);
    // Asks for the channel only after Do, since commands c and d may just have closed it.
    if (IChannel* channel = packets_->GetChannel()) channel->SendSuccess(wantReply);
  }
  void OnOpenRequest(SSHPacket& open) override {
    uint8_t command = 0;
    open.GetByte(&command);
    IChannel* channel = packets_->GetChannel();
    // With n the request stays unanswered. With c the code goes on to ConfirmOpen, so a
    // confirmation follows a close.
    if (command == 'n') return;
    if (command == 'c') channel->Close(false, false);
    channel->ConfirmOpen(kWindow, kMaxPacket);
  }

  void OnWindowAdjust() override {}
  void OnChannelReceive(SSHPacket::Bytes, SSHPacket&) override {}
  void OnExtendedData(uint32_t, SSHPacket::Bytes, SSHPacket&) override {}
  void OnEof() override {}
  void OnOpenConfirmation() override {}
  void OnOpenFailure(uint32_t, const wchar_t*, const char*) override {}
  void OnClose(const IReportMessageParams&) override {}
  void OnRequestFailure() override {}
  void OnRequestSuccess() override {}
  VString GetChannelType() const override { return "test"; }

 private:
  void Do(uint8_t command) {
    switch (command) {
      case 'a': {  // answer
        const auto record = MakeObject<SSHPacket>();
        record->PutRoom(700);
        return packets_->QueuePacket(record);
      }
      case 'p':
        return packets_->PauseInput();
      case 'r':
        return packets_->ResumeInput();
      case 'c':
        return packets_->Close(true);
      case 'd':
        if (IChannel* channel = packets_->GetChannel()) channel->Close(true, false);
        packets_->SetSink(nullptr);
    }
  }

  const VUnknownPointer<PacketChannel> packets_;
};

void Control(FakeConnection& connection, uint8_t command) {
  switch (command) {
    case 0: {
      const ChannelPointer channel = CreateChannelProcessor(connection);
      // The User is attached to the channel before the open message is sent, so that the peer's
      // answer finds a sink.
      MakeObject<User>(connection, *channel);
      const SSHPacketPointer open = channel->Open("test", kWindow, kMaxPacket);
      return channel->SendPacket(open);
    }
    case 1:
      connection.isStuck = true;
      return;
    case 2:
      return connection.Unstick();
    case 3:
      connection.service->IsIdle();
  }
}

}  // namespace

// The input is a row of messages, each after a byte with its length. If a message's number is below
// 50, it isn't received, but stands for an action of this side.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  FakeConnection connection;
  connection.debugLevel = 0;
  // Channels that the peer opens get the same User as those of command 0, so both kinds end up in
  // the list that is drained.
  connection.service->RegisterChannelType(
      "t", [](auto*, IPacketPump& pump, auto& channel) { return MakeObject<User>(pump, channel); });
  SSHPacket input = SSHPacket::View({data, size});
  const SSHPacketNoThrowScope noThrow(input);
  uint8_t length;
  SSHPacket::Bytes message;
  // A zero length ends the run, which also keeps message[0] valid. For example, the bytes 01 00 01
  // 02 open a channel and then unstick the connection.
  while (connection.disconnected == 0 && input.GetByte(&length) &&
         input.GetBytesInPlace(&message, length) && length > 0) {
    if (message[0] < 50) {
      Control(connection, message[0]);
    } else {
      const auto packet = MakeObject<SSHPacket>();
      packet->PutBytes(message);
      connection.Receive(packet);
    }
  }
  // A paused channel ends only once its input has been resumed and taken.
  connection.service->OnTransportClosed(VReportMessageParams());
  for (const auto& channel : std::exchange(channels, {})) {
    // A record handed out by ResumeInput may say p and pause the channel again, so one call isn't
    // enough. The input's size bounds the tries, so a channel that stays open can't hang the run.
    for (size_t i = 0; i < size && channel->GetChannel(); ++i) channel->ResumeInput();
  }
  return 0;
}
