/*
 * Drives a real SFTP subsystem from the client's side and puts its replies into words that a test
 * can compare. The constructor registers the channel type and the subsystem, opens the channel and
 * starts sftp on it; Begin then agrees on a version, and Ask sends a request and collects the
 * answers. Pack and MakeRecord build the bytes through the Put overloads. What the server sends
 * gathers in connection.data, from which TakeReply moves one record at a time into reply.
 */
#pragma once

#include "Library/VUtils/log/VersionText.h"
#include "server/tervoxd/channels/SessionChannelUnix.h"
#include "server/tervoxd/channels/SubsystemRegistry.h"
#include "server/tervoxd/sftp/SftpSubsystem.h"
#include "tests/ssh/connection/FakeConnection.h"
#include "tests/support/FakeSession.h"

// A client that sends any request, however wrong. Its session channel is a real one, on a
// connection that isn't.
class SftpClient {
 public:
  using SSHPacket = SSH2::SSHPacket;

  // The registered functions refer to this client and to the session, so both must still exist
  // when a channel is opened.
  explicit SftpClient(FakeSession& session) {
    using namespace SSH2;
    connection.debugLevel = 0;
    connection.service->RegisterChannelType(
        "session", [&](ITransportSink*, IPacketPump& pump, IChannelProcessor& channel) {
          const auto sink = MakeObject<SessionChannelUnix>(session, pump, channel);
          channel.SetSink(sink.Get());
          return VUnknownPointer<IChannelSink>(sink);
        });
    RegisterSubsystem("sftp", [&](IPacketPump& pump, IChannelProcessor& channel, bool wantReply) {
      subsystem = MakeObject<SftpSubsystem>(session, pump, channel);
      channel.SendSuccess(wantReply);
      return subsystem;
    });
    connection.Receive(SSH_MSG_CHANNEL_OPEN, "session", 7, 1 << 30, 32768);
    connection.Receive(SSH_MSG_CHANNEL_REQUEST, 0, "subsystem", true, "sftp");
    // Drops the messages of the opening, so that tests see what comes later.
    connection.TakeSent();
  }

  // Sends bytes as they are.
  void Send(std::string_view bytes) { connection.Receive(SSH2::SSH_MSG_CHANNEL_DATA, 0, bytes); }
  // Numbers in their own sizes, texts as strings, and packets as what they hold.
  template <class... Fields>
  static SSHPacket Pack(const Fields&... fields) {
    SSHPacket packet;
    (Put(packet, fields), ...);
    return packet;
  }
  // The inner packet is passed on as a view, which Put writes as a string, with its length in
  // front. A type byte and a 32-bit number thus become a length of 5 and five bytes.
  template <class... Fields>
  static std::string MakeRecord(uint8_t type, const Fields&... fields) {
    const SSHPacket record = Pack(Pack(type, fields...).GetView());
    return {record.GetView().begin(), record.GetView().end()};
  }

  // Begins a conversation, and answers the version that was agreed on; 0 for none.
  template <class... Extensions>
  uint32_t Begin(uint32_t offered, const Extensions&... extensions) {
    // An INIT has its version where other requests have an id, so it can't go through Ask.
    Send(MakeRecord(SSH2::SSH_FXP_INIT, offered, extensions...));
    uint32_t version = 0;
    if (TakeReply() == SSH2::SSH_FXP_VERSION) reply.GetUInt32(&version);
    return version;
  }

  // A handle is a string of four bytes: number 2 becomes the length 4 and then 2, each in 32 bits.
  static SSHPacket MakeHandle(uint32_t number) { return Pack(4, number); }

  // The answer to a request, in words: «status 2», «handle 0», «data hello», «name a b»,
  // «attributes» or «reply». The rest of it stays in `reply`. Several answers are joined by «and»;
  // without one, the text is empty.
  template <class... Fields>
  std::string Ask(uint8_t type, const Fields&... fields) {
    Send(MakeRecord(type, ++id_, fields...));
    std::string answers;
    while (const uint8_t number = TakeReply()) {
      if (!answers.empty()) answers += " and ";
      uint32_t id;
      reply.GetUInt32(&id);
      answers += id == id_ ? Describe(number) : "the answer to " + std::to_string(id);
    }
    return answers;
  }
  template <class... Fields>
  std::string AskExtended(const char* name, const Fields&... fields) {
    return Ask(SSH2::SSH_FXP_EXTENDED, name, fields...);
  }

  bool IsClosed() {
    const SSH2::Lines sent = connection.TakeSent();
    return std::ranges::find(sent, "close 7") != sent.end();
  }

  SSH2::FakeConnection connection;
  VUnknownPointer<SftpSubsystem> subsystem;
  SSHPacket reply;  // the last one

 private:
  // The next reply's number, or 0.
  uint8_t TakeReply() {
    if (connection.data.empty()) return 0;
    const std::string& data = connection.data;
    SSHPacket stream =
        SSHPacket::View({reinterpret_cast<const uint8_t*>(data.data()), data.size()});
    SSHPacket::Bytes record;
    stream.GetStringInPlace(&record);
    // The record points into connection.data, so it has to be moved into reply before the erase
    // below.
    reply.Clear();
    reply.PutBytes(record);
    connection.data.erase(0, stream.GetReadPosition());
    uint8_t number;
    // Reading the type leaves reply at the id, or at the version in the answer to an INIT.
    reply.GetByte(&number);
    return number;
  }

  std::string Describe(uint8_t number) {
    uint32_t value;
    VString text;
    switch (number) {
      case SSH2::SSH_FXP_STATUS:
        reply.GetUInt32(&value);
        return "status " + std::to_string(value);
      case SSH2::SSH_FXP_HANDLE:
        // Passes over the length of the handle, which MakeHandle writes as 4.
        reply.Skip(4);
        reply.GetUInt32(&value);
        return "handle " + std::to_string(value);
      case SSH2::SSH_FXP_DATA:
        reply.GetString(text);
        return "data " + std::string(text.c_str(), text.length());
      case SSH2::SSH_FXP_NAME:
        // The number of names is read and dropped. Just the first name is returned, and further
        // ones stay in reply.
        reply.GetUInt32(&value);
        reply.GetString(text);
        return "name " + std::string(text.c_str(), text.length());
      default:
        return number == SSH2::SSH_FXP_ATTRS ? "attributes" : "reply";
    }
  }

  // The C++ type of an argument decides its size on the wire: 1 takes four bytes, uint8_t{1} one
  // and uint64_t{1} eight. Texts and views get a length in front, packets don't.
  static void Put(SSHPacket& packet, bool value) { packet.PutBoolean(value); }
  static void Put(SSHPacket& packet, uint8_t value) { packet.PutByte(value); }
  static void Put(SSHPacket& packet, int value) { packet.PutUInt32(static_cast<uint32_t>(value)); }
  static void Put(SSHPacket& packet, uint32_t value) { packet.PutUInt32(value); }
  static void Put(SSHPacket& packet, uint64_t value) { packet.PutUInt64(value); }
  // Without this overload a literal would be written as a boolean, since a pointer converts to
  // bool more readily than to std::string.
  static void Put(SSHPacket& packet, const char* text) { packet.PutString(text); }
  static void Put(SSHPacket& packet, const std::string& text) { packet.PutString(text); }
  static void Put(SSHPacket& packet, SSHPacket::Bytes bytes) { packet.PutString(bytes); }
  static void Put(SSHPacket& packet, const SSHPacket& fields) { packet.PutBytes(fields.GetView()); }

  uint32_t id_ = 100;
};
