#pragma once

#include <functional>

#include "ssh/connection/PacketChannel.h"
#include "ssh/sftp/SftpAttrib.h"
#include "ssh/sftp/client/SftpReport.h"
#include "ssh/sftp/client/SftpServerInfo.h"

class IDeferredProcedureDispatcher;

namespace SSH2 {

class SftpChannel;

// A file or directory that is open on the server. One that nobody closes is closed when its last
// reference goes.
class SftpHandleRep final : public VUnknown<IUnknown> {
 public:
  SftpHandleRep(SftpChannel& channel, SSHPacket::Bytes bytes);
  ~SftpHandleRep() override;

  SftpChannel& GetChannel() const { return *channel_; }
  SSHPacket::Bytes GetBytes() const { return bytes_; }
  bool IsClosed() const { return isClosed_; }

 private:
  friend class SftpChannel;

  const VUnknownPointer<SftpChannel> channel_;
  const std::vector<uint8_t> bytes_;
  const uint32_t number_;  // in traces
  bool isClosed_ = false;
};
using SftpHandlePointer = VUnknownPointer<SftpHandleRep>;

struct SftpName {
  VString name;
  SftpAttrib attributes;
};

class ISftpChannelSink : public IUnknown {
 public:
  virtual void OnReady() = 0;    // requests may be made
  virtual void OnIdleEnded() {}  // a request is sent while no other is outstanding
  // Called once, after all outstanding requests have failed; also for a channel that never opened.
  // Message 0 after SftpChannel::Close.
  virtual void OnChannelClosed(const VReportMessageParams& error) = 0;
  virtual void OnServerText(const VString& /*text*/) {}  // from its standard error
};

struct SftpChannelOptions {
  VString requestedVersion;  // empty: the newest that the peer's software can do
  // No program sets these four yet.
  bool asksForRoots = false;               // the syntax «root:path»
  bool asksForOpenEx = false;              // the extension "openex", which no request uses
  bool usesPosixRename = false;            // also in the versions whose RENAME can overwrite
  std::optional<bool> usesUtf8Names = {};  // if not set, the version decides

  bool sendsOwnRequests = true;  // about roots, "openex", "limits" and "vendor-id"
  // If false, STAT, LSTAT and REALPATH are traced only if they fail, and answers with attributes or
  // names are never traced.
  bool tracesLookUps = true;
  uint64_t window = 0;  // of the channel; 0 is the default
  uint32_t maxPacket = 0;
};

// The client's end of an SFTP session, up to version 6. Requests are sent at once, however many are
// outstanding. Each one calls its sink exactly once, and never from the function that makes the
// request: either when the reply arrives, or through the dispatcher if it couldn't be sent. A value
// comes with success only. (ListSink and ReplySink have exceptions.) Paths are bytes as the server
// has them; attributes may be of any version.
//
// A malformed reply, or one to no request, closes the channel.
class SftpChannel final : public VUnknown<IPacketChannelSink> {
 public:
  using StatusSink = std::function<void(const SftpReport&)>;
  using HandleSink = std::function<void(const SftpReport&, SftpHandlePointer)>;
  using DataSink = std::function<void(const SftpReport&, SSHPacket::Bytes)>;  // valid in the call
  using StatSink = std::function<void(const SftpReport&, std::optional<SftpAttrib>)>;
  using NameSink = std::function<void(const SftpReport&, std::optional<SftpName>)>;
  // The last entries come with msg::EndOfFile.
  using ListSink = std::function<void(const SftpReport&, std::vector<SftpName>)>;
  // `reply` is what follows the request's number, or null when the answer was a status. A sink that
  // reads beyond its end is called again with the failure, and the channel closes.
  using ReplySink = std::function<void(const SftpReport&, SSHPacket* reply)>;

  // `sink` is retained until it has heard OnChannelClosed.
  SftpChannel(IPacketPump& pump, IDeferredProcedureDispatcher& dispatcher, ISftpChannelSink& sink,
              SftpChannelOptions options);
  ~SftpChannel() override;

  void Start();
  void Close() { End(VReportMessageParams()); }
  bool IsClosed() const { return !sink_; }

  uint32_t GetVersion() const { return version_; }  // 0 until the server has answered
  const SftpServerInfo& GetServerInfo() const { return info_; }
  bool UsesUtf8Names() const;
  uint32_t GetMaxReadLength() const;   // at least 1
  uint32_t GetMaxWriteLength() const;  // at least 1; the request fits in one message
  // May be longer, in several messages: callers that wait for each answer then wait less often.
  uint32_t GetServerWriteLimit() const;
  // These let the owner set a time limit. The channel itself has none.
  bool HasOutstandingRequests() const { return freeIds_.size() < requests_.size(); }
  uint64_t GetReplyCount() const { return replies_; }

  // ---- Handles. `access` and `flags` are those of versions 5 and 6. ----
  void Open(const VString& path, uint32_t access, uint32_t flags, SftpAttrib attributes,
            HandleSink sink);
  void OpenDir(const VString& path, HandleSink sink);
  void CloseHandle(SftpHandleRep& handle, StatusSink sink);  // succeeds on a closed channel
  // Yields at least one byte and at most `length`, or fails.
  void Read(const SftpHandleRep& handle, uint64_t offset, uint32_t length, DataSink sink);
  void Write(const SftpHandleRep& handle, uint64_t offset, SSHPacket::Bytes data, StatusSink sink,
             IQueueProgress* progress = nullptr);
  void FStat(const SftpHandleRep& handle, uint32_t wanted, StatSink sink);  // 0: the usual ones
  void FSetStat(const SftpHandleRep& handle, SftpAttrib attributes, StatusSink sink);
  void Sync(const SftpHandleRep& handle, StatusSink sink);   // succeeds where the server can't
  void ReadDir(const SftpHandleRep& handle, ListSink sink);  // one batch
  // No program calls these yet.
  void Block(const SftpHandleRep& handle, uint64_t offset, uint64_t length, uint32_t mask,
             StatusSink sink);
  void Unblock(const SftpHandleRep& handle, uint64_t offset, uint64_t length, StatusSink sink);
  void OpenDirectoryChanges(const VString& path, bool includesSubtree, uint32_t filter,
                            uint32_t bufferSize, HandleSink sink);

  // ---- Paths. ----
  void Stat(const VString& path, uint32_t wanted, StatSink sink);
  void LStat(const VString& path, uint32_t wanted, StatSink sink);
  void SetStat(const VString& path, SftpAttrib attributes, StatusSink sink);
  void Remove(const VString& path, StatusSink sink);
  void MakeDir(const VString& path, SftpAttrib attributes, StatusSink sink);
  void RemoveDir(const VString& path, StatusSink sink);
  void ReadLink(const VString& path, NameSink sink);
  // Before version 6, hard links need an extension, and symbolic links a server whose order of the
  // two paths is known.
  void CreateLink(const VString& link, const VString& target, bool symbolic, StatusSink sink);
  // kOverwrite works in any version. A rename that fails leaves the target as it was.
  static constexpr uint32_t kOverwrite = 0x1;
  void Rename(const VString& from, const VString& to, uint32_t flags, StatusSink sink);
  // Only StatAlways fails if nothing is there.
  enum class Check : uint8_t { None = 1, StatIfExists = 2, StatAlways = 3 };
  // Finds the real path of where the components lead from `base`, in any version.
  void RealPath(const VString& base, const std::vector<VString>& components, Check check,
                NameSink sink);
  // One REALPATH of the whole path, also of a file. What an old server answers for a path that it
  // can't resolve is up to it.
  void ResolveLinks(const VString& path, NameSink sink);

  using SpaceSink = std::function<void(const SftpReport&, std::optional<vfstat>)>;
  void StatVfs(const VString& path, SpaceSink sink);  // where the server has the extension

  // ---- Extensions. `data` follows the name as it is. ----
  void Extended(const char* name, const SSHPacket& data, ReplySink sink);
  void ExtendedForStatus(const char* name, const SSHPacket& data, StatusSink sink);
  void ExtendedForName(const char* name, const SSHPacket& data, NameSink sink);

 private:
  // IPacketChannelSink
  void OnPacket(SSHPacket& record) override;
  void OnWindowAdjust() override {}
  void OnChannelReceive(SSHPacket::Bytes, SSHPacket&) override {}
  void OnExtendedData(uint32_t type, SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnEof() override {}
  void OnOpenRequest(SSHPacket&) override {}
  void OnOpenConfirmation() override;
  void OnOpenFailure(uint32_t message, const wchar_t* description, const char* language) override;
  void OnClose(const IReportMessageParams& reason) override;
  void OnRequest(const char* name, bool wantReply, SSHPacket& packet) override;
  void OnRequestFailure() override;
  void OnRequestSuccess() override;
  VString GetDescription() const override { return "SFTP"; }
  VString GetChannelType() const override { return "sftp"; }

  // What some servers of other makes do; the transport knows them by their identification.
  static constexpr auto kCrLfServer = Capability{1 << 7}, kVersion4Server = Capability{1 << 19};

  static constexpr uint32_t kLongestData = 256 << 10;  // of one READ or WRITE

  // ---- Versions. ----
  uint32_t GetOfferedVersion() const;
  void OnVersion(SSHPacket& packet);
  void SelectVersion();
  void SendOwnRequests();
  void OnLimits(SSHPacket* reply);
  void ReleaseStartupHold();

  // ---- Requests and replies. ----
  struct Request {
    uint8_t type = 0;
    uint8_t replyType = 0;  // which it takes beside STATUS
    ReplySink sink;         // none: the entry is free
    VString untraced;       // the path, if the request is traced only when it fails
  };
  bool CanCreateLink(bool symbolic) const;
  // Begin a request, whose fields the caller adds.
  static SSHPacketPointer Begin(uint8_t type, size_t dataSize = 0);
  static SSHPacketPointer Begin(uint8_t type, const SftpHandleRep& handle, size_t dataSize = 0);
  SSHPacketPointer Begin(uint8_t type, const VString& path, int level, const wchar_t* trace);
  SSHPacketPointer BeginExtended(const char* name, const SSHPacket& data);
  bool IsUntraced(uint8_t type) const;
  // `request` is null if the server doesn't know such requests: then the sink gets the failure.
  void Send(const SSHPacketPointer& request, uint8_t replyType, ReplySink sink,
            IQueueProgress* progress = nullptr);
  void SendForStatus(const SSHPacketPointer& request, StatusSink sink,
                     IQueueProgress* progress = nullptr);
  void SendForHandle(const SSHPacketPointer& request, HandleSink sink);
  void SendForAttributes(const SSHPacketPointer& request, uint32_t wanted, StatSink sink);
  void SendForName(const SSHPacketPointer& request, NameSink sink);
  void SendWithAttributes(const SSHPacketPointer& request, SftpAttrib& attributes,
                          bool onlySupported, StatusSink sink);
  void Dispatch(uint8_t type, uint32_t id, SSHPacket& reply);
  SftpReport ReadStatus(const Request& request, SSHPacket& reply);
  SftpAttrib ReadAttributes(SSHPacket& reply) const;
  std::vector<SftpName> ReadNames(SSHPacket& reply);
  IChannel* GetChannel() const { return packets_ ? packets_->GetChannel() : nullptr; }
  void End(const VReportMessageParams& error);

  // ---- What old versions lack. ----
  void SendRename(const VString& from, const VString& to, uint32_t flags, StatusSink sink);
  void ReplaceFile(const VString& from, const VString& to, const StatusSink& sink);
  SftpServerInfo::SymlinkOrder GetSymlinkOrder() const;
  void EmulateRealPath(const VString& path, Check check, NameSink sink);

  IPacketPump& pump_;
  const TransportPointer transport_;  // which owns the pump
  const VUnknownPointer<IDeferredProcedureDispatcher> dispatcher_;
  VUnknownPointer<ISftpChannelSink> sink_;  // until the end
  SftpChannelOptions options_;
  VUnknownPointer<PacketChannel> packets_;
  uint32_t version_ = 0;
  SftpServerInfo info_;
  int startupHold_ = 1;            // answers that OnReady waits for; VERSION is the first
  std::vector<Request> requests_;  // by their numbers
  std::vector<uint32_t> freeIds_;
  uint64_t replies_ = 0;
};

using SftpChannelPointer = VUnknownPointer<SftpChannel>;

}  // namespace SSH2
