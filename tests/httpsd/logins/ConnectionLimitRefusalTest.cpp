#include <gtest/gtest.h>

#include "config/ServerConfig.h"
#include "httpsd/logins/ConnectionLimitRefusal.h"
#include "httpsd/message/HttpMessages.h"
#include "tests/support/RequestReader.h"

TEST(ConnectionLimitRefusal, TellsTheLimitAndCloses) {
  CarryMessages({kHttpMessages});
  const auto config = std::make_shared<KovelConfig>();
  config->HTTPSRealmName.SetValue(L"\"a\\b\"");
  SetServerConfig(config);
  RequestReader sink;
  for (const auto& [limit, text] : {std::pair(ConnectionLimit::Total, ">Total connection limit"),
                                    std::pair(ConnectionLimit::PerUser, ">ann has exceeded")}) {
    const auto buffer = RefuseAtConnectionLimit(sink, limit, L"ann").GetPacket(sink).ToBuffer(0);
    const std::string answer(static_cast<const char*>(buffer->GetData()), buffer->GetDataLength());
    for (const char* expected : {"HTTP/1.1 401", "Connection: close",
                                 R"(WWW-Authenticate: Basic realm="\"a\\b\"")", text}) {
      EXPECT_NE(answer.find(expected), answer.npos) << answer;
    }
  }
  SetServerConfig(nullptr);
}
