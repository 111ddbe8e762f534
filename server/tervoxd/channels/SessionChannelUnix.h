#pragma once

#include <optional>

#include "server/interfaces/ITervox.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/AgentForwarding.h"
#include "server/tervoxd/channels/LoginRecord.h"
#include "server/tervoxd/channels/ProgramRelay.h"
#include "server/tervoxd/channels/RequestReply.h"
#include "server/tervoxd/channels/Terminal.h"
#include "server/tervoxd/channels/X11Forwarding.h"
#include "ssh/connection/IChannelSink.h"

// The factory of the channel type «session».
VUnknownPointer<IUnknown> CreateSessionChannel(SSH2::ITransportSink* session,
                                               SSH2::IPacketPump& pump,
                                               SSH2::IChannelProcessor& channel);

namespace Interface {
class SessionChannelUnix : public SSH2::IChannelSink, public IChildNotify {};
}  // namespace Interface

// A session channel runs one of: the user's shell, a command in that shell, or a built-in subsystem
// (SubsystemRegistry.h), which then takes the channel over. Earlier requests, such as for a
// terminal, prepare the program. The channel closes once the program has exited and its output has
// been sent.
class SessionChannelUnix final : public VUnknown<Interface::SessionChannelUnix> {
 public:
  SessionChannelUnix(IClientSession& session, SSH2::IPacketPump& pump,
                     SSH2::IChannelProcessor& channel);
  ~SessionChannelUnix() override;

 private:
  using SSHPacket = SSH2::SSHPacket;
  struct Request {
    const char* name;
    void (SessionChannelUnix::*answer)(SSHPacket& request, RequestReply& reply);
  };
  static const Request kRequests[];

  // IChannelSink
  void OnWindowAdjust() override;
  void OnChannelReceive(SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnExtendedData(uint32_t type, SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnEof() override;
  void OnOpenRequest(SSHPacket& open) override;
  void OnOpenConfirmation() override {}  // only the client opens such channels
  void OnOpenFailure(uint32_t message, const wchar_t* description, const char* language) override;
  void OnClose(const IReportMessageParams& reason) override;
  bool DelaysClose() const override { return isRunning_; }  // the client waits for the exit status
  void OnChannelGone() override;
  void OnRequest(const char* name, bool wantReply, SSHPacket& packet) override;
  void OnRequestFailure() override {}
  void OnRequestSuccess() override {}
  VString GetDescription() const override { return "<shell>"; }
  VString GetPeerDescription() const override { return "<shell>"; }
  VString GetChannelType() const override { return "session"; }

  // What prepares the program.
  bool MayRunPrograms() const;
  void AnswerTerminal(SSHPacket& request, RequestReply& reply);
  void AnswerWindowChange(SSHPacket& request, RequestReply& reply);
  void AnswerEnvironment(SSHPacket& request, RequestReply& reply);
  void AnswerX11(SSHPacket& request, RequestReply& reply);
  void AnswerAgent(SSHPacket& request, RequestReply& reply);
  // What runs.
  void AnswerShell(SSHPacket& request, RequestReply& reply);
  void AnswerCommand(SSHPacket& request, RequestReply& reply);
  void AnswerSubsystem(SSHPacket& request, RequestReply& reply);
  void AnswerSignal(SSHPacket& request, RequestReply& reply);

  bool IsBusy() const { return program_ != 0 || subsystem_; }
  std::optional<VString> GetKeyAttribute(const wchar_t* name) const;
  void DenyByKey(const VString& what, bool tellsUser, RequestReply& reply);

  // Runs `command` in the user's shell, or the shell itself if it is null.
  bool RunShell(const VString* command, uint32_t right, RequestReply& reply);
  bool StartProgram(const VString& path, const std::vector<VString>& arguments,
                    RequestReply& reply);
  bool LogStartFailure(uint32_t step, int error, const VString& path, VUnicodeString& notice) const;
  void GreetUser();
  void SendToStderr(const wchar_t* text);
  void OnChildExit(pid_t pid, int status) override;
  void SendExit(pid_t pid, int status);

  void CloseStreams();
  void CloseChannel();

  template <class... Inserts>
  void Log(int32_t topic, uint32_t id, const Inserts&... inserts) const {
    LogForSession(*session_, topic, id, inserts...);
  }

  const SessionPointer session_;
  SSH2::IPacketPump& pump_;
  VUnknownPointer<SSH2::IChannelProcessor> channel_;  // null once it is closed
  EnvironmentTable environment_;
  size_t clientVariables_ = 0;  // how many variables the client has set
  std::unique_ptr<Terminal> terminal_;
  std::unique_ptr<X11Forwarding> x11_;
  std::unique_ptr<AgentForwarding> agent_;

  pid_t program_ = 0;  // stays set after it has exited
  bool isRunning_ = false;
  VUnknownPointer<ProgramRelay> relay_;
  std::optional<LoginRecord> login_;
  VUnknownPointer<IUnknown> subsystem_;
};
