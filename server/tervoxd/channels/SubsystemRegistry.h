#pragma once

#include <functional>

#include "ssh/connection/IChannel.h"
#include "ssh/transport/IPacketPump.h"

// The built-in subsystems and commands of session channels. A factory takes the channel over and
// tells the client so. If it returns null, it has done neither, and the request is refused.
using SubsystemFactory = std::function<VUnknownPointer<IUnknown>(
    SSH2::IPacketPump& pump, SSH2::IChannelProcessor& channel, bool wantReply)>;
using ExecCommandFactory = std::function<VUnknownPointer<IUnknown>(
    SSH2::IPacketPump& pump, SSH2::IChannelProcessor& channel, bool wantReply,
    const VUnicodeString& commandLine)>;

// Called while the daemon starts.
void RegisterSubsystem(const char* name, SubsystemFactory factory);
void RegisterExecCommand(const char* name, ExecCommandFactory factory);
const SubsystemFactory* FindSubsystem(const VString& name);  // null if there is none
const ExecCommandFactory* FindExecCommand(const VString& name);
