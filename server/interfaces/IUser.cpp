#include "server/interfaces/IUser.h"

#include "config/ServerConfig.h"

bool IUser::IsConfined() const {
  const auto config = GetServerConfig();
  return IsInUserOrGroupList(config->ChrootUsers, config->ChrootGroups);
}
