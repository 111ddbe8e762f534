#pragma once

#include "keyassist/Connection.h"
#include "keyassist/PublicKeyChannel.h"

// Does on the server what the command line asks for: adds keys, removes those of files, then those
// of fingerprints, and prints the list, which is fetched anew after every change. An operation that
// fails is reported, and the others are still carried out.
class PublicKeyProcessor final : public VUnknown<SSH2::IPublicKeyChannelSink>,
                                 private IConnectionSink {
 public:
  explicit PublicKeyProcessor(KeyassistUnix& application);

  uint32_t Run();  // 0, or the identifier of the first failure

 private:
  enum class State { Connecting, Listing, Changing, Done };

  struct KeyFiles {
    const std::vector<VUnicodeString>& names;
    size_t opened = 0;
    std::deque<std::unique_ptr<SSH2::PublicKey>> keys = {};  // of the last one, still to be sent
  };

  // IConnectionSink
  void OnConnected(SSH2::IPacketPump& pump) override;
  void OnConnectionClosed(const VReportMessageParams& reason) override;

  // IPublicKeyChannelSink
  void OnReady() override { FetchList(); }
  void OnStatus(const VReportMessageParams& failure) override;
  void OnPublicKey(std::unique_ptr<SSH2::PublicKey> key) override;
  void OnUnsupportedKeyType(const VString& algorithm) override;
  void OnServerText(const VString& line) override;
  void OnClosed(const VReportMessageParams& reason) override;

  void FetchList();
  void StartNextOperation();
  std::unique_ptr<SSH2::PublicKey> TakeKey(KeyFiles& files);  // null after the last one
  bool IsOnServer(const SSH2::PublicKey& key) const;
  // Each is true when it has sent a request.
  bool Add(const SSH2::PublicKey& key, const VUnicodeString& file);
  bool RemoveFingerprint(const VString& fingerprint);
  void PrintKeyList();
  void Fail(const VReportMessageParams& failure);
  void Finish();

  KeyassistUnix& application_;
  const CommandLine& commandLine_;
  VUnknownPointer<Connection> connection_;  // during Run
  VUnknownPointer<SSH2::PublicKeyChannel> channel_;
  State state_ = State::Connecting;
  KeyFiles toAdd_{commandLine_.filesToAdd}, toRemove_{commandLine_.filesToDelete};
  size_t nextFingerprint_ = 0;  // of those to delete
  std::vector<std::unique_ptr<SSH2::PublicKey>> listedKeys_;
  bool isListWhole_ = false;
  uint32_t firstFailure_ = 0;
};
