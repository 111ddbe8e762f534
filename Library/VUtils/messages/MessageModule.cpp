#include "Library/VUtils/messages/MessageModule.h"

#include <strings.h>

#include <algorithm>

#include "Library/VUtils/messages/PlatformMessages.h"

static const char kEnglishLocale[] = "en_US";
static const char kFrenchLocale[] = "fr_CA";

static bool IsFrench(const char* localeName) {
  return localeName && strncasecmp(localeName, "fr", 2) == 0;
}

const wchar_t* MessageModule::Find(uint32_t id) const {
  for (const MessageTableLanguage& language : languages) {
    if (currentLanguage != 0 && language.languageId != currentLanguage) continue;
    for (const MessageList& list : language.lists) {
      const auto found = std::ranges::find(list, id, &MessageText::id);
      if (found != list.end()) return found->text;
    }
    break;
  }
  throw MessageNotFound();
}

MessageModule& ProgramMessages() {
  static MessageModule module = {
      .languages = {MessageTableLanguage{kEnglishUnitedStates, {kPlatformMessages}}}};
  return module;
}

void CarryMessages(std::initializer_list<MessageList> lists) {
  std::vector<MessageList>& carried = ProgramMessages().languages.front().lists;
  carried.insert(carried.end(), lists);
}

bool VSetMessageLanguage(const char* localeName, MessageModule* module) {
  if (!module) return false;
  if (!localeName) {
    module->currentLanguage = 0;
    return true;
  }
  const uint32_t wanted = IsFrench(localeName) ? kFrenchCanada : kEnglishUnitedStates;
  for (const MessageTableLanguage& language : module->languages) {
    if (language.languageId != wanted) continue;
    module->currentLanguage = wanted;
    return true;
  }
  return false;
}

bool VGetMessageLanguage(uint32_t* languageId) {
  *languageId = ProgramMessages().currentLanguage;
  return *languageId != 0;
}

bool VGetMessageLocaleName(std::string& out) {
  uint32_t language;
  if (!VGetMessageLanguage(&language)) return false;
  out = language == kFrenchCanada ? kFrenchLocale : kEnglishLocale;
  return true;
}

bool VSelectMessageLocale(const char* localeName, std::string& selected) {
  const char* wanted = IsFrench(localeName) ? kFrenchLocale : kEnglishLocale;
  if (!VSetMessageLanguage(wanted, &ProgramMessages())) {
    VSetMessageLanguage(kEnglishLocale, &ProgramMessages());
    return false;
  }
  selected = wanted;
  return true;
}

static bool Switch(const char* localeName) {
  std::string selected;
  return VSelectMessageLocale(localeName, selected);
}

VMessageLocaleScope::VMessageLocaleScope(const char* localeName)
    : previous_(ProgramMessages().currentLanguage), switched_(Switch(localeName)) {}

VMessageLocaleScope::~VMessageLocaleScope() {
  ProgramMessages().currentLanguage = previous_;
}
