#include "server/actions/TriggerSubstitutions.h"

#include <gtest/gtest.h>

#include "tests/support/FakeSession.h"

static TriggerSubstitutions MakeUploadOf(const VString& path) {
  TriggerSubstitutions substitutions;
  substitutions.SetTime(VTime(2026, 3, 9, 4, 5, 6));
  substitutions.SetFilePath(path);
  return substitutions;
}

TEST(TriggerSubstitutions, KnowTheirVariables) {
  FakeSession session(MakeObject<FakeUser>(L"b\"ob", 42));
  static_cast<FakeUser&>(*session.user).displayName = L"<internal>\\b\"ob";
  session.transferredFiles.AddDownloaded("/d1", true);
  session.transferredFiles.AddDownloaded("/d2", false);
  session.transferredFiles.AddDownloaded("/d1", true);
  session.transferredFiles.AddUploaded("/u", true);
  session.config->FireFileTriggersOnError.SetValue(false);

  TriggerSubstitutions substitutions = MakeUploadOf("/home/bob/archive.tar.gz");
  substitutions.SetSource(session.GetClientAddress().Get());
  substitutions.SetUser(*session.user, *session.config);
  substitutions.SetProtocol(L"SFTP");
  substitutions.SetErrorCode(-2);
  substitutions.SetBytes(5'000'000'000);
  substitutions.SetEndOfFile(true);
  substitutions.SetTransferredFiles(session.transferredFiles, *session.config);

  const struct {
    const wchar_t* command;
    const wchar_t* argument;
  } cases[] = {
      {L"$Time,$T,$t", L"04:05:06,04:05:06,04:05:06"},
      {L"$Date,$D", L"2026-03-09,2026-03-09"},
      {L"$Year-$Month-$Day", L"2026-03-09"},
      {L"$Hour:$Minute:$Seconds.$Milliseconds", L"04:05:06.000"},
      {L"$Y-$M", L"$Y-$M"},
      {L"$SourceIP,$I,$SourcePort,$G", L"192.0.2.7,192.0.2.7,4321,4321"},
      {L"$User,$U", L"<internal>\\bob,<internal>\\bob"},
      {L"$ShortUsername,$A", L"bob,bob"},
      {L"$SessionID,$S,$s", L"00042,00042,00042"},
      {L"$Protocol,$R", L"SFTP,SFTP"},
      {L"$Filepath,$P", L"/home/bob/archive.tar.gz,/home/bob/archive.tar.gz"},
      {L"$Filename,$FILENAME,$F", L"archive.tar.gz,archive.tar.gz,archive.tar.gz"},
      {L"$FilenameBase+$FilenameExtension+$Filename", L"archive.tar+.gz+archive.tar.gz"},
      {L"$N$X", L"archive.tar.gz"},
      {L"$ErrorCode,$C", L"-2,-2"},
      {L"$Bytes,$B,$EOF,$E", L"5000000000,5000000000,1,1"},
      {L"$NumFilesDownloaded,$FilesDownloadedList", L"2,/d1\n/d1"},
      {L"$NumFilesUploaded,$FilesUploadedList", L"1,/u"},
      {L"$OldFilepath,$O", L"$OldFilepath,$O"},  // nothing was renamed
  };
  for (const auto& [command, argument] : cases) {
    EXPECT_EQ(substitutions.SubstituteCommandLine(command).arguments, VStringArray{argument});
  }

  session.config->UseShortUsernameForTriggers.SetValue(true);
  substitutions.SetUser(*session.user, *session.config);
  substitutions.SetSource(nullptr);
  EXPECT_EQ(substitutions.SubstituteCommandLine(L"$User $I:$G").text, L"bob Unknown:Unknown");
}

// However much a client downloads, a command still starts and learns what was uploaded.
TEST(TriggerSubstitutions, NameAsManyFilesAsACommandTakes) {
  FakeSession session;
  const VString path("/" + std::string(999, 'x'));
  for (int i = 0; i < 5000; ++i) session.transferredFiles.AddDownloaded(path, i % 2 == 0);
  session.transferredFiles.AddUploaded("/u", true);
  session.config->FireFileTriggersOnError.SetValue(false);
  TriggerSubstitutions substitutions;
  substitutions.SetTransferredFiles(session.transferredFiles, *session.config);
  const TriggerCommandLine counts =
      substitutions.SubstituteCommandLine(L"$NumFilesDownloaded $FilesUploadedList");
  EXPECT_EQ(counts.arguments, (VStringArray{L"2500", L"/u"}));
  EXPECT_FALSE(counts.lacksFiles);
  const TriggerCommandLine list = substitutions.SubstituteCommandLine(L"$FilesDownloadedList");
  EXPECT_GT(list.arguments[0].length(), 50'000u);
  EXPECT_LT(list.arguments[0].length(), 128u << 10);
  EXPECT_TRUE(list.lacksFiles);
}

TEST(TriggerSubstitutions, SplitFileNames) {
  const struct {
    const char* path;
    const wchar_t* parts;
  } cases[] = {
      {"/home/.profile", L"|.profile|.profile"},
      {"/a.b/README", L"README||README"},
      {"/a/folder.d/", L"folder|.d|folder.d"},
      {"host:22:/x.y", L"x|.y|x.y"},
  };
  for (const auto& [path, parts] : cases) {
    EXPECT_EQ(MakeUploadOf(path).SubstituteCommandLine(L"$N|$X|$F").text, parts) << path;
  }
}

// Commands run as root: «logger --file=/etc/shadow» would send that file away. The name of an
// existing user stays, as no client has chosen it.
TEST(TriggerSubstitutions, MakeNoOptionOfANameThatClientsChoose) {
  const FakeSession session(MakeObject<FakeUser>(L"--file=/x y", 42));
  auto& user = static_cast<FakeUser&>(*session.user);
  TriggerSubstitutions substitutions = MakeUploadOf("/d/-r f");
  substitutions.SetErrorCode(-2);
  for (const bool exists : {false, true}) {
    user.exists = exists;
    substitutions.SetUser(user, *session.config);
    const VUnicodeString name = exists ? L"--file=/x y" : L"_-file=/x y";
    const TriggerCommandLine line = substitutions.SubstituteCommandLine(
        L"run $User \"$ShortUsername\" -u$ShortUsername $F \"$N\" $X$F $C");
    EXPECT_EQ(line.arguments, (VStringArray{L"run", name.c_str(), name.c_str(), L"-u--file=/x y",
                                            L"./-r f", L"./-r f", L"./-r f", L"-2"}));
  }
}

// Whatever a client calls its file, the command gets that name, in one argument.
TEST(TriggerSubstitutions, InsertValuesAsTheyAre) {
  const struct {
    const char* path;
    const wchar_t* command;
    VStringArray arguments;
    const wchar_t* text;
  } cases[] = {
      {"/My File", L" scan\t$Filepath ", {L"scan", L"/My File"}, L"scan \"/My File\""},
      {"/My File", L"scan \"$Filepath\"", {L"scan", L"/My File"}, L"scan \"/My File\""},
      {"/My File",
       L"--in=$P \"--in=$P\"",
       {L"--in=/My File", L"--in=/My File"},
       L"--in=\"/My File\" \"--in=/My File\""},
      {"/a$T.txt", L"$Filepath $P", {L"/a$T.txt", L"/a$T.txt"}, L"/a$T.txt /a$T.txt"},
      {"\"x\"", L"$Filepath", {L"\"x\""}, L"\"x\""},
      {"\" -rf \"", L"$Filepath", {L"\" -rf \""}, L"\"\" -rf \"\""},
      {"/a\n;$(reboot)", L"$P", {L"/a\n;$(reboot)"}, L"/a\n;$(reboot)"},
      {"/victim\xFF", L"$P", {L"/victim\xDCFF"}, L"/victim\xDCFF"},
      {"/x", L"a \"\" \"b c\" d\" \"e", {L"a", L"", L"b c", L"d\" \"e"}, L"a \"\" \"b c\" d\" \"e"},
      {"/x", L"  ", {}, L""},
  };
  for (const auto& [path, command, arguments, text] : cases) {
    const TriggerCommandLine line = MakeUploadOf(path).SubstituteCommandLine(command);
    EXPECT_EQ(line.arguments, arguments) << path << " in " << VString(command);
    EXPECT_EQ(line.text, text);
  }
}
