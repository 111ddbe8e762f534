/*
 * Formats messages from a table of test texts, from system errors and from a second module, and
 * compares the results with the exact text. A message combines an id with numbered inserts, and
 * its text is requested in several forms, such as on one line or trimmed. Later changes to the id,
 * inserts or module must show in the next request.
 */
#include <gtest/gtest.h>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/reports/FormatMessage.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

// kUnknown has no text below, so looking it up takes the path for missing messages. Counting from
// 0x61FF0001 it is 0x61FF0005, the code in the expected text.
enum : uint32_t { kLost = 0x61FF0001, kTwoLines, kPercent, kSource, kUnknown };
static constexpr MessageText kTexts[] = {
    {kLost, L"%1 messages were lost in %2.\n"},
    {kTwoLines, L"First: %1\nSecond.\n"},
    {kPercent, L"100%% of %%1.\n"},
    {kSource, L"%1\nIn file %2 on line %3.\n"},
};

class ReportMessage : public testing::Test {
 protected:
  // Runs once before the first test of the suite, so the tests share one registered table.
  static void SetUpTestSuite() { CarryMessages({kTexts}); }
};

TEST_F(ReportMessage, Texts) {
  // On a single line, line breaks of the message text become spaces, while those brought in by an
  // insert stay, as in L"a\nb". An insert of L"%2" isn't expanded again.
  const struct {
    uint32_t id;
    std::vector<const wchar_t*> inserts;
    const wchar_t* text;
    const wchar_t* singleLine;
  } cases[] = {
      {kLost,
       {L"3", L"a\nb"},
       L"3 messages were lost in a\nb.\n",
       L"3 messages were lost in a\nb. "},
      // Too few inserts: the placeholders stay.
      {kLost, {L"3"}, L"%1 messages were lost in %2.\n", L"%1 messages were lost in %2. "},
      {kTwoLines, {L"%2"}, L"First: %2\nSecond.\n", L"First: %2 Second. "},
      {kPercent, {}, L"100% of %1.\n", L"100% of %1. "},
      // System errors.
      {ENOENT, {}, L"No such file or directory\n", L"No such file or directory"},
      {99999,
       {},
       L"Could not retrieve the error text for error code 0x0001869f.\n",
       L"Could not retrieve the error text for error code 0x0001869f. "},
      {kUnknown,
       {L"x"},
       L"Could not retrieve the error text for error code 0x61ff0005.\n",
       L"Could not retrieve the error text for error code 0x61ff0005. "},
  };
  for (const auto& [id, inserts, text, singleLine] : cases) {
    VReportMessageParams message(id);
    for (const wchar_t* insert : inserts) message.AddInsert(insert);
    EXPECT_STREQ(message.GetText(), text);
    EXPECT_STREQ(message.GetSingleLineText(), singleLine);
  }
}

TEST_F(ReportMessage, ShowsWhatWasChangedAfterTheFirstRequest) {
  VReportMessageParams message(kTwoLines);
  EXPECT_STREQ(message.GetTextTrimmed(), L"First: %1\nSecond.");
  // By now the text has been formatted once with %1 unfilled, so adding an insert has to lead to a
  // new text.
  message.AddInsert("one");
  EXPECT_STREQ(message.GetText(), L"First: one\nSecond.\n");
  EXPECT_EQ(message.GetTextLength(), 19u);
  message.SetMessageId(ENOENT);
  EXPECT_STREQ(message.GetText(), L"No such file or directory\n");

  static constexpr MessageText kOther[] = {{kTwoLines, L"Other %1.\n"}};
  const MessageModule other = {.languages = {{kEnglishUnitedStates, {kOther}}}};
  message.SetMessageId(kTwoLines);
  EXPECT_STREQ(message.GetText(), L"First: one\nSecond.\n");
  // The insert stays, and the same id now finds its text in the other module.
  message.SetModule(other);
  EXPECT_STREQ(message.GetText(), L"Other one.\n");
}

TEST_F(ReportMessage, TrimmingLeavesTheTextItself) {
  const VReportMessageParams message(kPercent);
  EXPECT_STREQ(message.GetSingleLineTextTrimmed(), L"100% of %1.");
  // Asking twice shows that trimming doesn't shorten the stored text; the untrimmed form below
  // still ends in a space.
  EXPECT_STREQ(message.GetSingleLineTextTrimmed(), L"100% of %1.");
  EXPECT_STREQ(message.GetSingleLineText(), L"100% of %1. ");
  EXPECT_EQ(message.CopyTextTrimmed(0), L"100% of %1.");
  EXPECT_EQ(VReportMessageParams::GetMessageTextForId(kLost), L"%1 messages were lost in %2.");
}

TEST_F(ReportMessage, Inserts) {
  VReportMessageParams message(kLost);
  message.AddFormattedInsert(L"%1!08x!", 0x1F);
  message.AddMessageInsert(msg::NoMoreFiles);
  message.AddSourceLocationInserts();
  message.AddInsert("caf\xE9");
  message.AddPointerInsert(reinterpret_cast<const void*>(0xFF));
  ASSERT_EQ(message.GetInserts().GetCount(), 6u);
  EXPECT_EQ(message.GetInserts()[0], L"0000001f");
  EXPECT_EQ(message.GetInserts()[1], L"There are no more files. ");
  EXPECT_EQ(message.GetInserts()[2], L"<invalid>");
  EXPECT_EQ(message.GetInserts()[3], L"0");
  // A byte that can't be decoded is kept as 0xDC00 plus its value, here 0xE9.
  EXPECT_EQ(message.GetInserts()[4], L"caf\xDCE9") << "an undecodable name is no empty one";
  EXPECT_EQ(message.GetInserts()[5], L"ff");

  const VReportMessageParams located(ENOENT, "a/b/Code.cpp", 7);
  // Insert 1 is the whole message with its own line break, hence the empty line. The file is shown
  // without its directories.
  EXPECT_STREQ(located.GetTextWithSource(kSource),
               L"No such file or directory\n\nIn file Code.cpp on line 7.\n");
}

TEST_F(ReportMessage, CopiesAndMoves) {
  VReportMessageParams message(kLost);
  message.With("3").With(L"file").SetTopic(7);
  VReportMessageParams copy;
  copy.CopyFrom(&message);
  VReportMessageParams moved = std::move(message);
  for (const auto* each : {&copy, &moved}) {
    EXPECT_STREQ(each->GetText(), L"3 messages were lost in file.\n");
    EXPECT_EQ(each->GetTopic(), 7);
  }
  // Moving leaves the source with id 0, no topic and no inserts.
  EXPECT_TRUE(message == 0);
  EXPECT_EQ(message.GetTopic(), kNoTopic);
  EXPECT_TRUE(message.GetInserts().IsEmpty());
}

TEST_F(ReportMessage, TemplatesOfBothWidths) {
  EXPECT_EQ(VFormatMessageId(0, ProgramMessages(), kLost, "3", L"a"),
            L"3 messages were lost in a.\n");
  EXPECT_EQ(VFormatMessageId<char>(format_flags::kSingleLine, ProgramMessages(), kLost, "3", L"a"),
            "3 messages were lost in a. ");
  // The class falls back to a substitute text for an id without one, but the template throws.
  EXPECT_THROW(VFormatMessageId<char>(0, ProgramMessages(), kUnknown), MessageNotFound);
}
