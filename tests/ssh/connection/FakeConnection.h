/*
 * Lets a test play both the peer and the transport around a ConnectionService. Receive builds a
 * packet and hands it to the service at once; what the service sends comes back through OnMessage,
 * which turns it into a line for TakeSent and collects channel data in one string. The nested
 * Owner and Config answer the service's questions and write what they hear into the same
 * FakeConnection, so a test only has to look at its public fields. Both hold plain references to
 * it, so neither may be used once it is gone.
 */
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "ssh/connection/ConnectionService.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/SshMessages.h"
#include "tests/support/FakePacketPump.h"

namespace SSH2 {

using Lines = std::vector<std::string>;

// A message from the peer: numbers as uint32, truth values as bytes, texts as strings.
template <class... Fields>
SSHPacketPointer MakeMessage(uint8_t number, const Fields&... fields) {
  const SSHPacketPointer packet = SSHPacket::Message(number);
  // With no fields the fold below expands to nothing and the lambda stays unused.
  [[maybe_unused]] const auto put = [&](const auto& field) {
    using Field = std::decay_t<decltype(field)>;
    // bool is an integral type too, so it must be tested first; otherwise true would go out as
    // four bytes instead of one.
    if constexpr (std::is_same_v<Field, bool>) {
      packet->PutBoolean(field);
    } else if constexpr (std::is_integral_v<Field>) {
      packet->PutUInt32(static_cast<uint32_t>(field));
    } else {
      packet->PutString(std::string_view(field));
    }
  };
  (put(fields), ...);
  return packet;
}

// A message to the peer in words: "data 7 hello". Long texts appear as their length.
inline std::string Describe(SSHPacket::Bytes payload) {
  // The letters may cover only the front of a message. A channel request shows its number, type
  // and wish for a reply but not what follows, so an exit status reads "request 7 exit-status no",
  // without its value.
  static constexpr struct {
    uint8_t number;
    const char* name;
    const char* fields;  // u: uint32, s: string, b: truth value
  } kMessages[] = {
      {SSH_MSG_GLOBAL_REQUEST, "global", "sb"},
      {SSH_MSG_REQUEST_SUCCESS, "global success", ""},
      {SSH_MSG_REQUEST_FAILURE, "global failure", ""},
      {SSH_MSG_CHANNEL_OPEN, "open", "suuu"},
      {SSH_MSG_CHANNEL_OPEN_CONFIRMATION, "confirm", "uuuu"},
      {SSH_MSG_CHANNEL_OPEN_FAILURE, "refuse", "uu"},
      {SSH_MSG_CHANNEL_WINDOW_ADJUST, "adjust", "uu"},
      {SSH_MSG_CHANNEL_DATA, "data", "us"},
      {SSH_MSG_CHANNEL_EXTENDED_DATA, "extended", "uus"},
      {SSH_MSG_CHANNEL_EOF, "eof", "u"},
      {SSH_MSG_CHANNEL_CLOSE, "close", "u"},
      {SSH_MSG_CHANNEL_REQUEST, "request", "usb"},
      {SSH_MSG_CHANNEL_SUCCESS, "success", "u"},
      {SSH_MSG_CHANNEL_FAILURE, "failure", "u"},
  };
  SSHPacket packet = SSHPacket::View(payload);
  const auto* message = std::ranges::find(kMessages, packet.GetMessageNumber(),
                                          [](const auto& known) { return known.number; });
  if (message == std::end(kMessages)) return "unknown";
  packet.Skip(1);
  std::string line = message->name;
  for (const char* field = message->fields; *field; ++field) {
    uint32_t number;
    bool flag;
    VString text;
    switch (*field) {
      case 'u':
        packet.GetUInt32(&number);
        line += ' ' + std::to_string(number);
        break;
      case 'b':
        packet.GetBoolean(&flag);
        line += flag ? " yes" : " no";
        break;
      default:
        packet.GetString(text);
        // Exactly 30 bytes are still written out; 32,718 bytes become "[32718]".
        line += ' ' + (text.length() > 30 ? '[' + std::to_string(text.length()) + ']'
                                          : std::string(text.c_str(), text.length()));
    }
  }
  return line;
}

// The transport below a connection, and the transport's owner.
class FakeConnection final : public FakePacketPump {
 public:
  explicit FakeConnection(bool isServer = true)
      : transport_(isServer ? CreateServerTransport(false) : CreateClientTransport()) {}
  // The service is told while all members still exist, so that it can call back into this object
  // as it winds up.
  ~FakeConnection() { service->OnTransportClosed(VReportMessageParams()); }

  // As the transport hands packets over.
  bool Receive(const SSHPacketPointer& packet) {
    // Reading starts behind the message number.
    packet->SetReadPosition(1);
    try {
      return service->OnPacket(*packet);
    } catch (const SSHPacketError&) {
      // A message that the service can't read counts as handled; the test finds PacketInvalid in
      // disconnected.
      OnInvalidPacket(*packet);
      return true;
    }
  }
  template <class... Fields>
  bool Receive(uint8_t number, const Fields&... fields) {
    return Receive(MakeMessage(number, fields...));
  }
  // What was sent since the last call.
  Lines TakeSent() { return std::exchange(sent_, {}); }

  std::string data;           // of all channels, joined
  uint32_t disconnected = 0;  // with this message
  bool isClosedQuietly = false;
  // Id of the last message that reached the owner, 0 if there was none.
  uint32_t report = 0;
  // Config looks this up at each call, so a test can change it while the connection lives.
  int channelLimit = 0;
  int debugLevel = 9;  // so that all texts are formatted
  VString unsupportedType;

  // IPacketPump
  void Disconnect(DisconnectReason, const VReportMessageParams& description,
                  const VReportMessageParams&, bool) override {
    disconnected = description.GetMessageId();
  }
  void OnInvalidPacket(const SSHPacket&) override { disconnected = msg::PacketInvalid; }
  void CloseQuietly() override { isClosedQuietly = true; }
  ITransport& GetTransport() override { return *transport_; }
  VUnknownPointer<Service> GetService() const override { return service; }
  ITransportSink* GetSink() const override { return owner_.Get(); }
  ITransportConfig* GetConfig() const override { return config_.Get(); }
  int GetDebugLevel() const override { return debugLevel; }

 private:
  class Owner final : public VUnknown<ITransportSink>, public IUnsupportedChannelSink {
   public:
    explicit Owner(FakeConnection& connection) : connection_(connection) {}
    void OnConnected() override {}
    void OnClosed(const IReportMessageParams&, CloseInitiator, uint32_t,
                  const VConfigFixupOffer*) override {}
    void OnStateChange(TransportPhase) override {}
    void OnReportMessage(const IReportMessageParams& message, int, uint32_t) override {
      connection_.report = message.GetMessageId();
    }
    bool OnDebugText(const VUnicodeString&, int, uint32_t) override { return true; }
    int GetDebugLevel() override { return 0; }
    void OnUnsupportedChannel(const char* type) override { connection_.unsupportedType = type; }

   private:
    FakeConnection& connection_;
  };
  class Config final : public VUnknown<ITransportConfig> {
   public:
    explicit Config(FakeConnection& connection) : connection_(connection) {}
    VString GetKexAlgorithms() override { return {}; }
    VString GetHostKeyAlgorithms() override { return {}; }
    AlgorithmLists GetAlgorithmLists() override { return {}; }
    bool IsSshRsaAllowed() override { return false; }
    VString GetServerSigAlgs() override { return {}; }
    int GetChannelLimit() override { return connection_.channelLimit; }

   private:
    FakeConnection& connection_;
  };

  void OnMessage(SSHPacket::Bytes payload) override {
    sent_.push_back(Describe(payload));
    // The text starts behind the message number (1 byte), the channel number (4) and the length
    // (4).
    if (payload[0] == SSH_MSG_CHANNEL_DATA) data.append(payload.begin() + 9, payload.end());
  }

  const TransportPointer transport_;
  const VUnknownPointer<Owner> owner_ = MakeObject<Owner>(*this);
  const VUnknownPointer<Config> config_ = MakeObject<Config>(*this);
  Lines sent_;

 public:
  // Declared last because members are initialised in this order: transport_, owner_ and config_
  // must be ready when the service's constructor gets *this.
  const VUnknownPointer<ConnectionService> service = MakeObject<ConnectionService>(*this);
};

}  // namespace SSH2
