#pragma once

#include <gtest/gtest.h>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "Library/VUtils/loop/VSelector.h"
#include "ssh/sftp/client/SftpChannel.h"
#include "tests/ssh/connection/FakeConnection.h"

namespace SSH2 {

// The values as they travel: an int as a uint32, other numbers in their own size, texts as strings.
template <class... Values>
std::string Fields(const Values&... values) {
  SSHPacket packet;
  [[maybe_unused]] const auto put = [&]<class T>(const T& value) {
    if constexpr (!std::is_integral_v<T> && !std::is_enum_v<T>) {
      packet.PutString(std::string_view(value));
    } else if constexpr (sizeof value == 1) {
      packet.PutByte(value);
    } else if constexpr (sizeof value == 8) {
      packet.PutUInt64(value);
    } else {
      packet.PutUInt32(value);
    }
  };
  (put(values), ...);
  return {packet.GetView().begin(), packet.GetView().end()};
}

// A channel whose server is the test.
class ScriptedSftp {
 public:
  // Up to the server's VERSION.
  explicit ScriptedSftp(uint32_t version, const std::string& extensions = "",
                        SftpChannelOptions options = {.requestedVersion = "",
                                                      .sendsOwnRequests = false},
                        VSelector* dispatcher = nullptr) {
    channel =
        MakeObject<SftpChannel>(connection, dispatcher ? *dispatcher : *loop, *owner, options);
    channel->Start();
    connection.Receive(SSH_MSG_CHANNEL_OPEN_CONFIRMATION, 0, 7, 1 << 30, 32'768);
    connection.Receive(SSH_MSG_CHANNEL_SUCCESS, 0);
    connection.data.clear();
    Receive(Fields(SSH_FXP_VERSION, version) + extensions);
  }
  ~ScriptedSftp() { channel->Close(); }

  // The oldest request that wasn't looked at, without its number; empty when there is none.
  std::string Next() {
    std::string& sent = connection.data;
    if (sent.empty()) return {};
    const auto* bytes = reinterpret_cast<const uint8_t*>(sent.data());
    const size_t length = LoadBig<uint32_t>(bytes);
    id = LoadBig<uint32_t>(bytes + 5);
    const std::string request = sent[4] + sent.substr(9, length - 5);
    sent.erase(0, 4 + length);
    return request;
  }
  // To the request that was looked at last.
  void Reply(uint8_t type, const std::string& fields) { Receive(Fields(type, id) + fields); }
  void Status(uint32_t code) { Reply(SSH_FXP_STATUS, Fields(code, "", "")); }
  void Receive(const std::string& record) {
    connection.Receive(SSH_MSG_CHANNEL_DATA, 0, Fields(record));
  }

  // For any request: keeps the message of each call in `heard`.
  auto Listen() {
    return [this](const SftpReport& report, const auto&...) {
      heard.push_back(report.GetMessageId());
    };
  }
  SftpHandlePointer MakeHandle() {
    const uint8_t bytes[] = {'h'};
    return MakeObject<SftpHandleRep>(*channel, bytes);
  }

  struct Owner final : VUnknown<ISftpChannelSink> {
    void OnReady() override { isReady = true; }
    void OnChannelClosed(const VReportMessageParams& reason) override {
      error = reason.GetMessageId();
    }
    void OnServerText(const VString& more) override { text += more.c_str(); }

    bool isReady = false;
    uint32_t error = 0;
    std::string text;
  };

  using Heard = std::vector<uint32_t>;
  Heard heard;
  uint32_t id = 0;
  const VUnknownPointer<VSelector> loop = MakeObject<VSelector>();
  const VUnknownPointer<Owner> owner = MakeObject<Owner>();
  FakeConnection connection{/*isServer=*/false};
  SftpChannelPointer channel;
};

}  // namespace SSH2
