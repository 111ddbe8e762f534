/*
 * Checks how a message text is found for the selected language, first in a module of its own and
 * then in the one shared by the program. Selecting a language and finding a text are separate
 * steps: the selection settles which tables are searched, and Find throws if they lack the
 * message.
 */
#include "Library/VUtils/messages/MessageModule.h"

#include <gtest/gtest.h>

#include "Library/VUtils/messages/PlatformMessages.h"

static constexpr uint32_t kGreeting = 0x61FF0001;
static constexpr MessageText kEnglish[] = {{kGreeting, L"Hello.\n"}};
static constexpr MessageText kFrench[] = {{kGreeting, L"Bonjour.\n"}};

TEST(MessageModule, FindsTheTextOfTheSelectedLanguage) {
  MessageModule module;
  EXPECT_THROW(module.Find(kGreeting), MessageNotFound);
  EXPECT_FALSE(VSetMessageLanguage("en_US", &module));

  module.languages = {{kEnglishUnitedStates, {kPlatformMessages, kEnglish}},
                      {kFrenchCanada, {kFrench}}};
  EXPECT_STREQ(module.Find(kGreeting), L"Hello.\n");
  // Neither case nor country has to match: the Canadian French texts serve "FR_fr".
  EXPECT_TRUE(VSetMessageLanguage("FR_fr", &module));
  EXPECT_STREQ(module.Find(kGreeting), L"Bonjour.\n");
  // The fallback to English is made per language, not per message, so a text missing from the
  // French table isn't looked up in the English one.
  EXPECT_THROW(module.Find(msg::NoMoreFiles), MessageNotFound);
  EXPECT_TRUE(VSetMessageLanguage("de_DE", &module));
  EXPECT_STREQ(module.Find(kGreeting), L"Hello.\n");
  EXPECT_STREQ(module.Find(msg::NoMoreFiles), L"There are no more files.\n");
}

TEST(MessageModule, ProgramFallsBackToEnglish) {
  CarryMessages({kEnglish});
  EXPECT_STREQ(ProgramMessages().Find(kGreeting), L"Hello.\n");

  std::string selected = "before";
  EXPECT_FALSE(VGetMessageLocaleName(selected));
  // The result is false and the output untouched, yet English is now selected, as the next calls
  // show.
  EXPECT_FALSE(VSelectMessageLocale("fr", selected));
  EXPECT_EQ(selected, "before");
  EXPECT_TRUE(VGetMessageLocaleName(selected));
  EXPECT_EQ(selected, "en_US");
}

TEST(MessageModule, ScopeGivesTheLanguageBack) {
  ProgramMessages().languages.push_back({kFrenchCanada, {kFrench}});
  // Starts with no language selected, which is the state the scope has to bring back.
  VSetMessageLanguage(nullptr, &ProgramMessages());
  {
    const VMessageLocaleScope scope("fr_CA");
    EXPECT_TRUE(scope.IsSwitched());
    EXPECT_STREQ(ProgramMessages().Find(kGreeting), L"Bonjour.\n");
  }
  uint32_t language;
  EXPECT_FALSE(VGetMessageLanguage(&language));
  ProgramMessages().languages.pop_back();
}
