#include "tests/server/sftp/SftpFixture.h"

using namespace SSH2;

TEST_F(SftpTest, AgreesOnAVersion) {
  const struct {
    uint32_t offered, forced, agreed;
    bool maySelect;
  } kCases[] = {
      {2, 0, 2, false}, {3, 0, 3, true}, {6, 0, 6, true}, {7, 0, 6, true},
      {6, 5, 5, false}, {6, 9, 6, false}, {3, 1, 3, false}, {4, 5, 0, false},
  };
  for (const auto& [offered, forced, agreed, maySelect] : kCases) {
    SCOPED_TRACE(offered * 10 + forced);
    session->config->ForceSftpVersion.SetValue(forced);
    SftpClient client(*session);
    EXPECT_EQ(client.Begin(offered), agreed);
    std::string names;
    VString name, data;
    while (agreed && client.reply.GetRemaining() > 0) {
      client.reply.GetString(name);
      client.reply.GetString(data);
      names += name.c_str() + std::string(" ");
    }
    EXPECT_EQ(names.find(" versions ") != names.npos, maySelect) << names;
    EXPECT_EQ(client.IsClosed(), agreed == 0);
  }
}
