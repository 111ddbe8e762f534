/*
 * Holds the FTP parsers to literal text: command lines as they come off the wire, the addresses in
 * port arguments, and the facts sent ahead of a path. The first two tests are tables whose helpers
 * flatten a parse result into a string, so one comparison covers both what was found and how it
 * failed. The third looks at the parsed fields directly and then at texts that must be refused.
 */
#include <gtest/gtest.h>

#include "ftpsd/protocol/CommandReader.h"
#include "ftpsd/protocol/DataAddress.h"
#include "ftpsd/protocol/Facts.h"

// «verb|argument» for each line, which must not depend on how the input is cut.
static std::vector<std::string> ReadLines(std::string_view input, size_t pieceSize) {
  CommandReader reader;
  std::vector<std::string> lines;
  for (size_t start = 0; start < input.size(); start += pieceSize) {
    std::string_view piece = input.substr(start, pieceSize);
    // One piece can complete several lines, so Read is called until it has no more to give. The
    // start of an unfinished line has to survive in the reader until the next piece.
    while (const auto line = reader.Read(piece)) {
      lines.push_back(line->isTooLong ? "too long"
                                      : std::string(line->verb) + '|' + line->argument.c_str());
    }
  }
  return lines;
}

TEST(CommandReader, FindsLinesInAnyPieces) {
  // The longest verb that is still accepted: one more x gives "too long", and the NOOP after it
  // must be found all the same.
  const std::string longest(32770, 'x');
  const struct {
    std::string input;
    std::vector<std::string> lines;
  } cases[] = {
      {"NOOP\r\n\r\nCWD  a b \r\nQUI", {"NOOP|", "CWD| a b "}},
      {"CWD a\nb\rc\r\r\n", {"CWD|a\nb\rc\r"}},
      {std::string("CWD a\r\0b\r\0\nNOOP\r\0\r\n", 19), {"CWD|a\rb\r\nNOOP\r"}},
      {" NOOP x\r\n", {" NOOP x|"}},
      {"\xFF\xF4\xFF\xF2"
       "ABOR\r\nDELE \xFF\xFF.\r\nDELE a\xFF\x62\xFF\xFF\xFF\r\n",
       {"ABOR|", "DELE|\xFF.", "DELE|a\xFF\x62\xFF\xFF"}},
      {longest + "\r\n" + longest + "x\r\nNOOP\r\n", {longest + '|', "too long", "NOOP|"}},
  };
  for (const auto& [input, lines] : cases) {
    // Single bytes split each CR LF and each 0xFF sequence, while 1024 brings the short cases
    // whole and still cuts the long ones.
    for (const size_t pieceSize : {1, 1024}) EXPECT_EQ(ReadLines(input, pieceSize), lines);
  }
}

static std::string Describe(const std::optional<DataAddress>& parsed) {
  // Keeps two failures apart: text that doesn't parse, and text that parses but yields no address,
  // such as "www,example,co,uk,4,1".
  if (!parsed) return "syntax";
  const AddressPointer address = parsed->Create();
  return address ? address->ToNarrowString(/*withPort=*/true).c_str() : "address";
}

TEST(DataAddress, IsParsedStrictly) {
  // The last two numbers of the comma form are the port's high and low byte, so 4,1 is 4 * 256 + 1
  // = 1025.
  const std::pair<const char*, const char*> cases[] = {
      {"10,0,0,1,4,1", "10.0.0.1:1025"}, {"10,0,0,1,256,1", "syntax"},
      {"10,0,0,1,-1,1", "syntax"},       {"10,0,0,1,4", "syntax"},
      {"10,0,0,1,4,1,1", "syntax"},      {"www,example,co,uk,4,1", "address"},
      {"|2|::1|6000|", "[::1]:6000"},    {"!1!10.0.0.1!21!", "10.0.0.1:21"},
      {"|3|::1|6000|", "syntax"},        {"|1||6000|", "syntax"},
      {"|||6000|", "address"},           {"|2|::1|70000|", "syntax"},
      {"|2|::1|6000|x", "syntax"},
  };
  for (const auto& [text, expected] : cases) {
    const bool isPort = strchr(text, ',');
    EXPECT_EQ(Describe(isPort ? ParsePortArgument(text) : ParseEprtArgument(text)), expected)
        << text;
  }
}

TEST(Facts, AreParsed) {
  // One second before 1970 plus a quarter: the seconds round down to -1, and the fraction counts
  // forward as 250,000,000 nanoseconds. The mode is read as octal.
  const auto facts = ParseFacts("Modify=19691231235959.25;unix.mode=4640; a b");
  ASSERT_TRUE(facts);
  EXPECT_EQ(facts->given, fact::kModifiable | fact::kMilliseconds);
  EXPECT_EQ(facts->modifyTime, (SSH2::SftpAttribTime{-1, 250'000'000}));
  EXPECT_EQ(facts->mode, 04640u);
  EXPECT_EQ(facts->path, "a b");

  // In turn: no space and path, no value, no name, a digit that isn't octal, and a fact that isn't
  // accepted here.
  for (const char* text : {"modify=20240201030405;", "modify;UNIX.mode=640; a", "=1; a",
                           "UNIX.mode=9; a", "UNIX.mode=640;size=1; a"}) {
    EXPECT_FALSE(ParseFacts(text)) << text;
  }
  for (const char* text : {"2024020103040", "20240201030405.", "20240201030405.x", "20241301030405",
                           "20240201240000", "+0240201030405"}) {
    EXPECT_FALSE(ParseFactTime(text)) << text;
  }
}
