#include "server/interfaces/IUser.h"

#include "config/ServerConfig.h"

bool IUser::IsChrooted(const KovelConfig& config) const {
  const auto isListedIn = [this](const KovelConfig& one) {
    return IsInUserOrGroupList(one.ChrootUsers, one.ChrootGroups);
  };
  return isListedIn(config) || isListedIn(*GetServerConfig());
}
