#include "config/triggers/TriggerActionInfo.h"

static VUnicodeString Describe(const ActionInfoCommand& action) {
  return action.command;
}
static VUnicodeString Describe(const ActionInfoEmail&) {
  return L"Send email";
}
static VUnicodeString Describe(const ActionInfoFileOps& action) {
  return action.operation + L" File";
}
static VUnicodeString Describe(const ActionInfoTransfer&) {
  return L"SFTP Transfer";
}

VUnicodeString TriggerActionInfo::GetDisplayText() const {
  return std::visit([](const auto& described) { return Describe(described); }, action);
}
