#include "server/tervoxd/auth/gssapi/PostProcessors.h"

#include <map>

static std::map<VString, PostProcessorFactory> factories;

void RegisterPostProcessor(const VString& mechanism, PostProcessorFactory factory) {
  factories[mechanism] = factory;
}

PostProcessorFactory FindPostProcessor(const VString& mechanism) {
  const auto found = factories.find(mechanism);
  return found != factories.end() ? found->second : nullptr;
}
