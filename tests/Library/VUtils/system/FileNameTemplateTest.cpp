/*
 * Expands file name templates with one fixed set of values and lists an environment table as exec
 * takes it. Each template runs twice: strict, where an error empties the result and fills in a
 * message, then lenient, where the faulty part stays as text. Names are matched against templates
 * with the same values.
 */
#include "Library/VUtils/system/FileNameTemplate.h"

#include <gtest/gtest.h>

#include "Library/VUtils/system/EnvironmentBlock.h"
#include "Library/VUtils/system/ProcessEnvironment.h"
#include "Library/VUtils/system/SystemMessages.h"

TEST(FileNameTemplate, ExpandsVariablesHomesAndCodes) {
  // The value is scanned again: %TERVOX_TEST%/x turns into /value%M/x and then into /value03/x.
  setenv("TERVOX_TEST", "/value%M", 1);
  unsetenv("TERVOX_UNSET");
  VUnicodeString home;
  ASSERT_TRUE(VGetCurrentUserHomeDirectory(home));
  const VSystemTime when = {2024, 3, 2, 5, 14, 7, 9, 42};
  FileNameTemplateValues values;
  values.when = &when;
  values.namePath = L"/keys/id";
  values.folderPath = L"/keys/id";
  // Its colons are replaced, so in the %F%P_%H%C%% case ::1 gives __1 after the template's own
  // underscore.
  values.hText = L"::1";
  const struct {
    const wchar_t* text;
    std::wstring strict, lenient;
    uint32_t error = 0;
    const wchar_t* insert = nullptr;
  } cases[] = {
      {L"~/logs/%Y%M%D.log", home.c_str() + std::wstring(L"/logs/20240305.log"), {}},
      {L"~", home.c_str(), {}},
      {L"~root", L"/root", {}},
      {L"~nosuchuser/x", L"~nosuchuser/x", {}},
      {L"%y-%h:%m:%s.%t", L"24-14:07:09.042", {}},
      {L"%TERVOX_TEST%/x", L"/value03/x", {}},
      {L"%%TERVOX_TEST%", L"", L"%/value03", msg::TemplateVariableNotValid, L"%/value%"},
      {L"%F%P_%H%C%%", L"/keys/id___1%", {}},
      {L"a%Qb", L"", L"a%Qb", msg::TemplateVariableNotValid, L"%Q"},
      {L"a%TERVOX_UNSET%", L"", L"a%TERVOX_UNSET%", msg::TemplateVariableNotValid,
       L"%TERVOX_UNSET%"},
      {L"abc%", L"", L"abc%", msg::UnmatchedPercent},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    VReportMessageParams error;
    values.lenient = false;
    EXPECT_EQ(ExpandFileNameTemplate(c.text, values, &error), c.strict.c_str());
    EXPECT_EQ(error.GetMessageId(), c.error);
    if (c.insert) {
      ASSERT_EQ(error.GetInserts().GetCount(), 1u);
      EXPECT_EQ(error.GetInserts()[0], c.insert);
    }
    values.lenient = true;
    // Without an error both modes agree, so those cases leave lenient empty.
    EXPECT_EQ(ExpandFileNameTemplate(c.text, values), (c.error ? c.lenient : c.strict).c_str());
  }
  EXPECT_TRUE(MatchesFileNameTemplate(L"Log%Y.txt", L"log2024.TXT", values));
  EXPECT_FALSE(MatchesFileNameTemplate(L"Log%Y.txt", L"log2023.txt", values));
  // Still lenient from the loop, yet a template with an unknown code does not even match itself.
  EXPECT_FALSE(MatchesFileNameTemplate(L"a%Qb", L"a%Qb", values));
}

TEST(EnvironmentBlock, ListsVariablesForExec) {
  EnvironmentTable table;
  table["A"] = "1=2";
  // operator[] alone makes the entry, with an empty value.
  table["EMPTY"];
  const EnvironmentBlock block(table);
  EXPECT_STREQ(block.Get()[0], "A=1=2");
  EXPECT_STREQ(block.Get()[1], "EMPTY=");
  EXPECT_EQ(block.Get()[2], nullptr);
}
