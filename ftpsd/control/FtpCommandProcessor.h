#pragma once

#include <span>

#include "ftpsd/control/ControlConnection.h"
#include "ftpsd/control/IFtpCommandProcessorSink.h"
#include "ftpsd/data/FtpDataProcessor.h"
#include "ftpsd/protocol/ClientEncoding.h"
#include "ftpsd/protocol/Facts.h"

// Speaks FTP on one control connection: looks each command up in the table, checks that the client
// may give it, and runs its handler, which replies. One command runs at a time. Commands that come
// during a transfer wait for its end, except ABOR, which ends it. Every reply is logged.
class FtpCommandProcessor final : private ControlConnection::Owner, private IFtpDataProcessorSink {
 public:
  // `session` and `sink` must outlive the processor, and it must live until it has called
  // OnCommandProcessorClosed.
  FtpCommandProcessor(ISocket& socket, const FtpsListenSocketInfo& settings,
                      const IClientSession& session, IFtpCommandProcessorSink& sink);

  void Start(bool isRefused);  // greets the client, or refuses it
  void OnLoggedIn();
  // `reason` is for the log. `forClient` is what the reply may tell of it; 0: nothing.
  void OnLoginRefused(const VReportMessageParams& reason, uint32_t forClient = 0);
  void EndService(uint32_t reply);        // aborts a transfer, sends `reply` and closes
  void RequestClose(uint32_t error = 0);  // logs out, and closes when all replies are written
  void Close();                           // at once

  const Activity& GetActivity() const { return activity_; }
  bool HasUsedTls() const { return hasUsedTls_; }
  bool HasClientVanished() const override;
  bool HasTransfer() const { return data_.HasTransfer(); }  // may go on after the client has left

 private:
  enum Needs : uint8_t {
    kLogin = 0x1,
    kTlsIfAll = 0x2,    // with EncryptionLevel::All
    kTlsIfLogin = 0x4,  // with EncryptionLevel::Login
    kPath = 0x8,        // the argument is a path, or ends with one
  };
  struct FtpCommandEntry {
    const char* verb;
    uint8_t needs;
    void (FtpCommandProcessor::*handle)();
    const char* features = nullptr;  // lines of FEAT
  };
  static std::span<const FtpCommandEntry> GetCommandTable();
  static const FtpCommandEntry* FindCommand(std::string_view verb);  // or null
  enum class LoginKind { Password, Certificate };

  // ---- The connection. ----
  void SendGreeting();
  void OnNegotiated(SocketStatus status) override;
  void OnProtectionDropped() override;
  void OnClientLeft(SocketStatus status) override;
  void OnClosed(uint32_t error) override;
  void Logout();
  bool IsLoggedIn() const { return sink_.GetVirtualFileSystem() != nullptr; }
  VirtualFileSystem& GetFiles() const { return *sink_.GetVirtualFileSystem(); }

  // ---- Commands. ----
  void OnCommand(const CommandLine& line) override;
  void OnCommandDuringTransfer(const CommandLine& line);
  void TakeCommand(const CommandLine& line);
  uint32_t FindRefusal(const FtpCommandEntry* entry) const;

  // ---- Replies, and the log. ----
  template <class... Inserts>
  void Reply(uint32_t id, const Inserts&... inserts) {
    VReportMessageParams reply(id);
    (AddInsert(reply, inserts), ...);
    SendReply(reply);
  }
  static void AddInsert(VReportMessageParams& message, std::string_view utf8);
  static void AddInsert(VReportMessageParams& message, const VUnicodeString& text);
  static void AddInsert(VReportMessageParams& message, const Status& status);
  void ReplyOutcome(const Status& status, uint32_t success, uint32_t failure);
  void ReplyFailure(const Status& failure, uint32_t id);  // replies 450 if a later try may succeed
  void ReplyLines(uint32_t id, const std::vector<VString>& lines);
  void SendReply(const VReportMessageParams& reply, bool isOfTransfer = false);
  void LogReply(const VReportMessageParams& reply, bool isOfTransfer = false) const;
  VUnicodeString ForLog(const VUnicodeString& text) const;
  void Log(int32_t topic, const VReportMessageParams& message) const;
  void LogCommandEvent(const VReportMessageParams& message) const;
  VLogEvent MakeCommandEvent(int32_t topic, const VReportMessageParams& message) const;

  // ---- LoginCommands.cpp: log-in and protection. ----
  void ProcessUser();
  void ProcessPass();
  void BeginLogin(LoginKind kind);
  void ReplyLoginRefusal(const VReportMessageParams& reason, uint32_t forClient);
  void ProcessQuit();
  void ProcessAuth();
  void ProcessPbsz();
  void ProcessProt();
  void ProcessCcc();

  // ---- SettingCommands.cpp: parameters and information. ----
  void ProcessType();
  void ProcessStru();
  void ProcessMode();
  void ProcessRest();
  void ProcessLang();
  void ProcessOpts();
  void SetUtf8(std::string_view option, std::string_view value);
  void TurnUtf8On(std::string_view option, std::string_view value);
  void SetMlstFacts(std::string_view option, std::string_view names);
  void ProcessSyst();
  void ProcessNoop();
  void ProcessHelp();
  void ProcessFeat();

  // ---- FileCommands.cpp. ----
  VString QuotePath(const VString& path) const;
  void ProcessPwd();
  void ProcessCwd();
  void ProcessCdup();
  void ChangeDirectory(const VString& given);
  void ProcessMkd();
  void MakeDirectory();
  void ProcessRmd();
  void ProcessDele();
  void ProcessRnfr();
  void ProcessRnto();
  void ProcessSize();
  void ProcessMdtm();
  void ProcessMlst();
  void ProcessMff();
  void ProcessMfmt();
  void ModifyFacts(const ParsedFacts& facts);

  // ---- TransferCommands.cpp. ----
  void ProcessPasv();
  AddressPointer FindAnnouncedAddress(const AddressPointer& listening) const;
  void ProcessEpsv();
  AddressPointer OpenPassiveListener(uint32_t failureReply);
  void ProcessPort();
  void ProcessEprt();
  void SetActiveTarget(const AddressPointer& address, uint32_t reply);
  template <TransferKind kind>
  void ProcessTransfer() {
    RunTransferCommand(kind);
  }
  void ProcessMlsd();
  void RunTransferCommand(TransferKind kind);
  void ProcessAbor();
  // IFtpDataProcessorSink
  void StartDataTls(Channel& channel) override;
  void ReportTlsNegotiation(ISslSocket& socket) override { sink_.ReportTlsNegotiation(socket); }
  VUnknownPointer<IWrapperSocket> CreateThrottle() override { return sink_.CreateThrottle(); }
  void LogDataFailure(const VReportMessageParams& failure) override { LogCommandEvent(failure); }
  void OnTransferEnded(const VReportMessageParams& reply) override;

  const FtpsListenSocketInfo settings_;
  const IClientSession& session_;
  IFtpCommandProcessorSink& sink_;
  Activity activity_;
  const VUnknownPointer<ControlConnection> control_;
  DataConnector connector_;
  FtpDataProcessor data_;
  bool hasQuit_ = false;
  bool isRefused_ = false;
  bool isGreeted_ = false;
  bool hasUsedTls_ = false;
  int commandsBeforeLogin_ = 0;

  // The command that is being answered.
  VString verb_, argument_;  // in UTF-8, and without a password
  VString password_;         // during PASS, in the client's encoding
  // The last two commands that weren't refused, in the spelling of the table.
  std::string_view currentCommand_, previousCommand_;

  // What commands have set.
  VUnicodeString userName_;
  LoginKind loginKind_ = LoginKind::Password;
  ClientEncoding encoding_;
  uint32_t facts_ = fact::kAllShown;
  bool isText_ = true;
  bool hasBufferSize_ = false;  // PBSZ has come since AUTH
  bool isEpsvAll_ = false;
  uint64_t restartOffset_ = 0;
  VString renameFrom_;
};
