#pragma once

#include <concepts>

#include "server/interfaces/LogTopics.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/SubsystemSink.h"
#include "server/tervoxd/sftp/ReplyBuffers.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/connection/PacketChannel.h"
#include "ssh/sftp/SftpProtocol.h"

// Serves files in session channels, as the subsystem «sftp». Called while the daemon starts.
void RegisterSftpSubsystem();

// Answers SFTP requests on one channel, in versions 3 to 6 of the protocol, with the files that the
// session's user may see.
//
// One request is in progress at a time: the channel's input is paused until its answer is sent. So
// answers keep the order of their requests, and requests that a client sends ahead wait in the
// channel's window. Two kinds may be answered after later ones: a write to another server, which
// has to confirm it, and MKDIR, which waits briefly for a parent that the client may be creating on
// another connection.
class SftpSubsystem final : public SubsystemSink<SSH2::IPacketChannelSink> {
 public:
  SftpSubsystem(IClientSession& session, SSH2::IPacketPump& pump, SSH2::IChannelProcessor& channel);
  ~SftpSubsystem() override;

 private:
  using SftpAttrib = SSH2::SftpAttrib;
  class Pause;  // pauses the input while a request is in progress

  // A handler gets the request with its id already read, and reads the rest before it acts. If that
  // throws SSHPacketError, OnPacket replies BAD_MESSAGE.
  using Answer = void (SftpSubsystem::*)(uint32_t id, SSHPacket& request);
  struct RequestType {
    uint8_t number;
    uint32_t trace;  // the debug message; 0 where the handler logs its own
    Answer answer;
  };
  struct ExtensionType {
    std::string_view name;
    Answer answer;
  };
  static const RequestType kRequests[];
  static const std::vector<ExtensionType> kExtensions;

  // What the server announces to clients.
  static constexpr uint32_t kSupportedAttributes =
      SSH2::sftp_attr::kSize | SSH2::sftp_attr::kPermissions | SSH2::sftp_attr::kAccessTime |
      SSH2::sftp_attr::kModifyTime | SSH2::sftp_attr::kOwnerGroup | SSH2::sftp_attr::kExtended;
  // Clients may also send nanoseconds, which are dropped.
  static constexpr uint32_t kAcceptedAttributes =
      kSupportedAttributes | SSH2::sftp_attr::kSubsecondTimes;
  static constexpr uint32_t kSupportedOpenFlags = open_flag::kDispositionMask | open_flag::kAppend |
                                                  open_flag::kAppendAtomic | open_flag::kTextMode;
  // How much data the server announces for one request, and how much it sends at most. Some clients
  // ask for more than is announced, and take a short answer for the file's end.
  static constexpr uint32_t kOfferedLength = 128 * 1024, kLongestRead = 255 * 1024;
  static constexpr size_t kDataHeadSize = 13;  // of a DATA reply: length, type, id and data length
  // The lowest "Log Topic Debug Level" that shows requests.
  static constexpr int32_t kLevelOfTraces = 5;

  // ---- IPacketChannelSink. ----
  void OnPacket(SSHPacket& record) override;
  bool IsStreamed(SSHPacket& header) override;
  void OnStreamHeader(SSHPacket& header) override;
  void OnStreamData(SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnStreamEnd() override;
  void OnExtendedData(uint32_t type, SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnClose(const IReportMessageParams& reason) override;
  VString GetDescription() const override { return "sftp-subsystem"; }
  VString GetPeerDescription() const override { return "sftp-subsystem"; }
  VString GetChannelType() const override { return "sftp"; }

  bool IsServed(const RequestType& type) const;
  void CloseHandles(bool suppressesTriggers);
  void Close() { packets_->Close(/*sendExitStatus=*/false); }

  // ---- Versions. ----
  void AnswerInit(SSHPacket& init);
  bool ChooseVersion(uint32_t offered);
  void SetVersion(uint32_t version);
  void SetUpRoots();
  void SendVersion();
  void PutExtensions(SSHPacket& version) const;
  SSHPacket ListCapabilities(bool isSupported2) const;  // for «supported2», else «supported»
  void AnswerVersionSelect(uint32_t id, SSHPacket& request);
  void AnswerVendorId(uint32_t id, SSHPacket& request);
  void LogVendor(SSHPacket& fields) const;

  // ---- Handles, and what is done with them. ----
  void AnswerOpen(uint32_t id, SSHPacket& request);
  void AnswerOpenDirectory(uint32_t id, SSHPacket& request);
  void AnswerClose(uint32_t id, SSHPacket& request);
  void AnswerRead(uint32_t id, SSHPacket& request);
  void AnswerWrite(uint32_t id, SSHPacket& request);
  void AnswerSync(uint32_t id, SSHPacket& request);
  void AnswerFStat(uint32_t id, SSHPacket& request);
  void AnswerFSetStat(uint32_t id, SSHPacket& request);
  void AnswerReadDirectory(uint32_t id, SSHPacket& request);
  void AnswerTextSeek(uint32_t id, SSHPacket& request);
  // These read what follows the path in OPEN, the second in versions 3 and 4. After a failure they
  // have sent the reply.
  Status ReadOpenRequest(uint32_t id, SSHPacket& request, OpenRequest& open);
  Status ReadOldOpenRequest(uint32_t id, SSHPacket& request, OpenRequest& open);
  void AddHandle(uint32_t id, HandlePointer handle);
  // Reads a handle from the request. If it is unknown or of another kind, refuses the request and
  // returns null.
  template <class Kind>
  VUnknownPointer<Kind> ReadHandle(uint32_t id, SSHPacket& request);
  void SendEntries(uint32_t id, const Status& status, const std::vector<DirectoryEntry>& entries);

  // ---- Paths. ----
  void AnswerStat(uint32_t id, SSHPacket& request);
  void AnswerLStat(uint32_t id, SSHPacket& request);
  void AnswerSetStat(uint32_t id, SSHPacket& request);
  void AnswerRemove(uint32_t id, SSHPacket& request);
  void AnswerMakeDirectory(uint32_t id, SSHPacket& request);
  void AnswerRemoveDirectory(uint32_t id, SSHPacket& request);
  void AnswerRename(uint32_t id, SSHPacket& request);
  void AnswerPosixRename(uint32_t id, SSHPacket& request);
  void AnswerReadLink(uint32_t id, SSHPacket& request);
  void AnswerSymlink(uint32_t id, SSHPacket& request);
  void AnswerLink(uint32_t id, SSHPacket& request);
  void AnswerHardLink(uint32_t id, SSHPacket& request);
  void AnswerRealpath(uint32_t id, SSHPacket& request);
  uint32_t ReadWantedAttributes(SSHPacket& request) const;
  AttribCompletion MakeStatAnswer(uint32_t id, const VString& path);
  StatusCompletion MakeChangeAnswer(uint32_t id, const VString& path, const SftpAttrib& attributes);
  void Rename(uint32_t id, SSHPacket& request, uint32_t flags, const char* logSuffix);
  void CreateLink(uint32_t id, const VString& link, const VString& target, bool symbolic);

  // ---- Extensions. ----
  void AnswerExtended(uint32_t id, SSHPacket& request);
  void AnswerSpaceAvailable(uint32_t id, SSHPacket& request);
  void AnswerStatvfs(uint32_t id, SSHPacket& request);
  void AnswerLimits(uint32_t id, SSHPacket& request);
  void AnswerAccountNames(uint32_t id, SSHPacket& request);
  void AnswerVolumeInformation(uint32_t id, SSHPacket& request);
  void AnswerHomeDirectory(uint32_t id, SSHPacket& request);
  void AnswerCopyFile(uint32_t id, SSHPacket& request);
  void AnswerGetTempFolder(uint32_t id, SSHPacket& request);
  void AnswerMakeTempFolder(uint32_t id, SSHPacket& request);
  void AnswerCheckFileHandle(uint32_t id, SSHPacket& request);
  void AnswerCheckFileName(uint32_t id, SSHPacket& request);
  Status FindHome(const VUnicodeString& user, VString& path);
  Status FindTempFolder(VString& path, SftpAttrib& attributes);
  void SendNameOfDirectory(uint32_t id, const VString& path, const SftpAttrib& fallback);
  struct HashRequest {
    VString algorithms;       // the client's list, preferred first
    uint64_t offset, length;  // a length of 0 means up to the file's end
    uint32_t blockSize;       // 0: one digest of the whole range
  };
  static HashRequest ReadHashRequest(SSHPacket& request);
  void SendHashes(uint32_t id, IFileHandle& file, const HashRequest& request);

  // ---- What many requests need. ----
  // Reads the attributes at the end of a request; on failure it has sent the reply.
  Status ReadAttributes(uint32_t id, SSHPacket& request, SftpAttrib& attributes);
  void ReadExtensionPair(const VString& name, SSHPacket::Bytes data);
  static bool ReadPath(SSH2::SSHPacket& request, VString& path);
  // Sends a refusal and returns true if "SFTP Command Control" forbids the command.
  bool RefuseIfDenied(uint32_t id, uint32_t command, const VString& path);

  static SSH2::SSHPacketPointer BeginReply(SSH2::SSHPacketPointer reply, uint8_t number,
                                           uint32_t id);
  SSH2::SSHPacketPointer MakeReply(uint8_t number, uint32_t id, size_t capacity = 0) const;
  void Send(SSH2::SSHPacketPointer reply) { packets_->QueuePacket(std::move(reply)); }
  void SendStatus(uint32_t id, const Status& status);
  void SendStatus(uint32_t id, uint32_t code, const VReportMessageParams& text);
  void SendBadMessage(uint32_t id);
  void SendUnknownPrincipals(uint32_t id, const Status& status, const VStringArray& names);
  static void PutAttributes(SSHPacket& reply, const SftpAttrib& attributes);
  void SendAttributes(uint32_t id, const SftpAttrib& attributes);
  void SendName(uint32_t id, const VString& name, const SftpAttrib& attributes);

  // ---- The log. Narrow texts are in UTF-8. ----
  template <class... Inserts>
  VReportMessageParams MakeMessage(uint32_t message, const Inserts&... inserts) const {
    VReportMessageParams report = MakeSessionMessage(*session_, message);
    (AddInsert(report, inserts), ...);
    return report;
  }
  template <class... Inserts>
  void Log(uint32_t message, const Inserts&... inserts) const {
    LogReport(topic::kFiles, MakeMessage(message, inserts...));
  }
  template <class... Inserts>
  void Trace(uint32_t message, const Inserts&... inserts) const {
    if (session_->GetConfig()->LogTopicDebugLevel < kLevelOfTraces) return;
    LogReport(topic::kDebug, MakeMessage(message, inserts...));
  }
  void LogReport(int32_t topic, const VReportMessageParams& message) const;
  void LogChanges(const SftpAttrib& attributes, const VString& path) const;
  VUnicodeString GetUserName() const { return user_->GetDisplayName(); }

  template <class Text>
  static void AddInsert(VReportMessageParams& report, const Text& text) {
    report.AddInsert(text);
  }
  static void AddInsert(VReportMessageParams& report, const VString& text);
  static void AddInsert(VReportMessageParams& report, const Status& failure);
  template <std::integral Number>
  static void AddInsert(VReportMessageParams& report, const Number& number) {
    report.AddInsert(std::to_wstring(number));
  }

  const SessionPointer session_;
  const UserPointer user_;
  const VUnknownPointer<SSH2::PacketChannel> packets_;
  const VUnknownPointer<VirtualFileSystem> files_;
  // Peculiarities of the client's software.
  const bool knowsVersion4_;
  const bool wantsVersionsAsPlainString_;
  const bool sendsLinkFirst_;  // in SYMLINK

  int pauses_ = 0;  // how many copies of Pause there are
  bool isInitialized_ = false;
  // The protocol's version. The two differ only if the client has selected "partial-v6": then OPEN,
  // LINK and the status codes go by requestVersion_, which is 6, and all else by version_.
  uint32_t version_ = 0, requestVersion_ = 0;
  bool maySelectVersion_ = true;

  std::vector<HandlePointer> handles_;  // a client's handle is the index; free slots are null
  ReplyBuffers dataReplies_{kDataHeadSize + kOfferedLength};
  struct Write {
    uint32_t id;
    VUnknownPointer<IFileHandle> file;
    uint64_t offset;
    uint32_t length;
    uint32_t left;
    Status status;
  };
  std::optional<Write> write_;  // the WRITE whose data is being streamed
};
