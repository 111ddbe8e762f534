#pragma once

#include <memory>

#include "config/KovelConfig.h"

// The configuration in force. The server sets it at its start and after each reload; whoever asks
// holds what was in force then.
std::shared_ptr<const KovelConfig> GetServerConfig();
void SetServerConfig(std::shared_ptr<const KovelConfig> config);
