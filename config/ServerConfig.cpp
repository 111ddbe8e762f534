/*
 * Holds one process-wide shared pointer to a constant configuration, null until SetServerConfig
 * first stores one.
 */
#include "config/ServerConfig.h"

static std::shared_ptr<const KovelConfig>& InForce() {
  static std::shared_ptr<const KovelConfig> config;
  return config;
}

std::shared_ptr<const KovelConfig> GetServerConfig() {
  return InForce();
}

void SetServerConfig(std::shared_ptr<const KovelConfig> config) {
  InForce() = std::move(config);
}
