#pragma once

#include <cstdint>
#include <exception>
#include <initializer_list>
#include <string>
#include <vector>

#include "Library/VUtils/messages/MessageList.h"

// Thrown when an identifier has no text.
class MessageNotFound : public std::exception {};

// The lists of one language: a program names those that it carries.
struct MessageTableLanguage {
  uint32_t languageId;
  std::vector<MessageList> lists;
};

inline constexpr uint32_t kEnglishUnitedStates = 0x409;
inline constexpr uint32_t kFrenchCanada = 0xC0C;

// Where texts are looked up. A language may only be selected at start-up, before other threads
// format. No program does so yet: all their texts are English.
struct MessageModule {
  std::vector<MessageTableLanguage> languages;
  uint32_t currentLanguage = 0;  // 0: none selected, the first one serves

  // The template of an identifier; throws MessageNotFound.
  const wchar_t* Find(uint32_t id) const;
};

// The program's own texts: the default module of every message.
MessageModule& ProgramMessages();

// Adds lists to the program's English texts, which hold the platform's from the start. Each program
// calls it first, with those it needs.
void CarryMessages(std::initializer_list<MessageList> lists);

// Selects the language that a locale name such as "fr_CA" asks for; a null name selects none.
// False, with the selection unchanged, when the module has no such language.
bool VSetMessageLanguage(const char* localeName, MessageModule* module);
// False when no language is selected.
bool VGetMessageLanguage(uint32_t* languageId);
bool VGetMessageLocaleName(std::string& out);  // no program calls this yet
// Selects French or English for the program's messages. False when there is no French: then English
// is selected, and `selected` is unchanged.
bool VSelectMessageLocale(const char* localeName, std::string& selected);

// Switches the language for one scope. No program uses this yet.
class VMessageLocaleScope {
 public:
  explicit VMessageLocaleScope(const char* localeName);
  ~VMessageLocaleScope();
  VMessageLocaleScope(const VMessageLocaleScope&) = delete;
  VMessageLocaleScope& operator=(const VMessageLocaleScope&) = delete;

  bool IsSwitched() const { return switched_; }

 private:
  const uint32_t previous_;
  const bool switched_;
};
