#pragma once

#include <functional>

#include "ssh/connection/IChannel.h"
#include "ssh/transport/IPacketPump.h"

// What the daemon itself serves in a session channel. A factory takes the channel over and answers
// the client's request; null refuses.
using SubsystemFactory = std::function<VUnknownPointer<IUnknown>(
    SSH2::IPacketPump& pump, SSH2::IChannelProcessor& channel, bool wantReply)>;
using ExecCommandFactory = std::function<VUnknownPointer<IUnknown>(
    SSH2::IPacketPump& pump, SSH2::IChannelProcessor& channel, bool wantReply,
    const VUnicodeString& commandLine)>;

// Exact names. Filled while the daemon starts.
void RegisterSubsystem(const char* name, SubsystemFactory factory);
void RegisterExecCommand(const char* name, ExecCommandFactory factory);
const SubsystemFactory* FindSubsystem(const VString& name);  // null for an unknown one
const ExecCommandFactory* FindExecCommand(const VString& name);
