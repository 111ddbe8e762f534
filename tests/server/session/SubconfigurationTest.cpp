#include <regex>

#include "tests/server/session/SessionFixture.h"

namespace {

class SubconfigurationTest : public SessionTest {
 protected:
  // The file "network" is for clients of 192.0.2.0/24.
  std::string NetworkMap() const {
    return "SubconfigurationNetworkMap {{Netmask 192.0.2.0/24, " + folder_ / "network" + "}}\n";
  }
  void Write(const char* name, const std::string& text) { WriteTestFile(folder_ / name, text); }

  // The words that the log files of a folder hold, in their order.
  std::string FindWords(const char* folder) const {
    std::string text;
    for (const auto& file : std::filesystem::directory_iterator(folder_ / folder)) {
      text += ReadTestFile(file.path());
    }
    static const std::regex kWord("(debug-)?(first|second|third|fourth|other)");
    std::string words;
    for (std::sregex_iterator word(text.begin(), text.end(), kWord), end; word != end; ++word) {
      words += word->str() + " ";
    }
    return words;
  }
};

TEST_F(SubconfigurationTest, TheUsersFileOverridesTheNetworksAndCanBeDropped) {
  Write("network",
        "IdentVersion network\nIdentComment network\nLogTopicDebug yes\nLogTopicDebugLevel 3\n"
        "ConnectionFilterTableV2 {{ip 192.0.2.7, access allow}}");
  Write("user",
        "IdentComment user\nLogTopicDebug no\n"
        "ConnectionFilterTableV2 {{ip 192.0.2.8, access allow}}\n"
        "PortForwardFilterTableV2 {{host a, access allow}{host b, access allow}}");
  Configure(NetworkMap() + "IdentProduct server\nIdentVersion server\nIdentComment server");
  const auto session = NewSession();
  const auto getState = [&] {
    const auto config = session->GetConfig();
    std::string state = VString(config->IdentProduct.GetValue() + L" " + config->IdentVersion +
                                L" " + config->IdentComment)
                            .c_str();
    return state + " " + std::to_string(session->GetDebugLevel()) + " " +
           std::to_string(session->GetPortForwardFilterList().GetEntries().size());
  };
  EXPECT_EQ(getState(), "server server server 0 0");
  const std::string withNetwork =
      "server network network 3 " +
      std::to_string(ConnectionFilterList::GetDefaultEntries().GetCount());
  EXPECT_EQ(session->Admit(), "started");
  EXPECT_EQ(getState(), withNetwork);

  EXPECT_TRUE(session->ApplyUserSubconfiguration());  // the user has none
  EXPECT_FALSE(session->HasUserSubconfiguration());
  session->DropUserSubconfiguration();
  session->User().subconfig = InFolder("user");
  EXPECT_TRUE(session->ApplyUserSubconfiguration());
  EXPECT_TRUE(session->HasUserSubconfiguration());
  EXPECT_EQ(getState(), "server network user 0 2");
  session->events.clear();
  session->CheckConnectionAllowed();
  EXPECT_EQ(session->events, "refused");

  session->DropUserSubconfiguration();
  EXPECT_EQ(getState(), withNetwork);
  EXPECT_EQ(GetServerConfig()->IdentComment, L"server");
}

TEST_F(SubconfigurationTest, FiltersOfAUserBelieveOnlyNamesThatLeadBack) {
  Write("user", "ConnectionFilterTableV2 {{host pc.example.test, access allow}}");
  Configure("");
  server_.resolver.names = {{"192.0.2.7", "pc.example.test"}, {"192.0.2.8", "pc.example.test"}};
  server_.resolver.addresses = {{"pc.example.test", "192.0.2.7"}};
  for (const std::string client : {"192.0.2.7", "192.0.2.8"}) {
    const auto session = NewSession();
    EXPECT_EQ(session->Admit(client.c_str()), "started");
    session->User().subconfig = InFolder("user");
    EXPECT_TRUE(session->ApplyUserSubconfiguration());
    EXPECT_EQ(session->AdmitUser(), client == "192.0.2.7");
  }
}

TEST_F(SubconfigurationTest, AWarningHarmsNothingAndAnErrorEndsTheSession) {
  const std::string filter = "ConnectionFilterTableV2 {{ip 192.0.2.7, access deny}}\n";
  const struct {
    std::string text;
    const char* outcome;
  } cases[] = {
      {filter + "CompressionLevel 99\n", "refused"},
      {"CompressionLevel 99\n" + filter, "refused"},
      {"NoSuchOption 1\n" + filter, "ended"},
      {filter + "DenyRoot maybe\n", "ended"},
  };
  for (const auto& c : cases) {
    Write("network", c.text);
    Configure(NetworkMap());
    EXPECT_EQ(NewSession()->Admit(), c.outcome) << c.text;

    Configure("");
    const auto session = NewSession();
    EXPECT_EQ(session->Admit(), "started");
    session->User().subconfig = InFolder("network");
    EXPECT_EQ(session->ApplyUserSubconfiguration(), c.outcome != std::string("ended")) << c.text;
  }

  std::filesystem::remove(folder_ / "network");
  Configure(NetworkMap());
  EXPECT_EQ(NewSession()->Admit(), "ended");
}

TEST_F(SubconfigurationTest, LogFilesHoldTheirSessionOnly) {
  const std::string folder = "LogFolder " + folder_ / "logs/";
  Write("network", folder + "network\nLogTopicDebug yes");
  Write("user", folder + "user\nUseW3CLogging no");
  Write("same", folder + "network\nLogTopicDebug no");
  Configure("LogFilesMaintained 1\n" + NetworkMap());
  std::filesystem::create_directories(folder_ / "logs/network");
  const std::string old = folder_ / "logs/network/20200101.log";
  WriteTestFile(old, "old ");

  const auto session = NewSession(), other = NewSession();
  session->Connect();
  EXPECT_FALSE(std::filesystem::exists(old));
  const auto log = [&](const char* text) {
    session->Log(topic::kConnection, msg::SessionError, text);
    session->Log(topic::kDebug, msg::SessionError, std::string("debug-") + text);
    other->Log(topic::kConnection, msg::SessionError, "other");
  };
  log("first");
  session->User().subconfig = InFolder("user");
  EXPECT_TRUE(session->ApplyUserSubconfiguration());
  log("second");
  session->DropUserSubconfiguration();
  session->User().subconfig = InFolder("same");
  EXPECT_TRUE(session->ApplyUserSubconfiguration());
  log("third");
  session->DropUserSubconfiguration();
  log("fourth");

  EXPECT_EQ(FindWords("logs/network"),
            "first debug-first second debug-second third fourth debug-fourth ");
  EXPECT_EQ(FindWords("logs/user"), "second debug-second ");
}

TEST_F(SubconfigurationTest, WithoutItsLogFolderTheSessionGoesOn) {
  Write("file", "");
  Write("network", "LogFolder " + folder_ / "file/logs");
  Configure(NetworkMap());
  EXPECT_EQ(NewSession()->Admit(), "started");
  EXPECT_NE(Join(log_->texts)
                .find("1 File based log information will not be available because "
                      "Tervox SSH2 could not create the log folder"),
            std::string::npos);
}

}  // namespace
