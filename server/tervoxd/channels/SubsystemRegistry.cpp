#include "server/tervoxd/channels/SubsystemRegistry.h"

#include <map>

template <class Factory>
using FactoryMap = std::map<VString, Factory>;

static FactoryMap<SubsystemFactory>& GetSubsystems() {
  static FactoryMap<SubsystemFactory> subsystems;
  return subsystems;
}

static FactoryMap<ExecCommandFactory>& GetExecCommands() {
  static FactoryMap<ExecCommandFactory> commands;
  return commands;
}

template <class Factory>
static const Factory* Find(const FactoryMap<Factory>& factories, const VString& name) {
  const auto found = factories.find(name);
  return found == factories.end() ? nullptr : &found->second;
}

void RegisterSubsystem(const char* name, SubsystemFactory factory) {
  GetSubsystems()[name] = std::move(factory);
}

void RegisterExecCommand(const char* name, ExecCommandFactory factory) {
  GetExecCommands()[name] = std::move(factory);
}

const SubsystemFactory* FindSubsystem(const VString& name) {
  return Find(GetSubsystems(), name);
}

const ExecCommandFactory* FindExecCommand(const VString& name) {
  return Find(GetExecCommands(), name);
}
