#pragma once

#include <memory>

#include "config/KovelConfig.h"

// The configuration in force. The server sets it at its start and after each reload; a caller's
// pointer keeps the one that was in force when it asked.
std::shared_ptr<const KovelConfig> GetServerConfig();
void SetServerConfig(std::shared_ptr<const KovelConfig> config);
