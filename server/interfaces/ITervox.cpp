#include "server/interfaces/ITervox.h"

static ITervox* theServer = nullptr;

ITervox* GetServer() {
  return theServer;
}

void SetServer(ITervox* server) {
  theServer = server;
}
