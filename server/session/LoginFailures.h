#pragma once

#include "server/interfaces/IClientSession.h"

// Counts the refused log-ins of one connection, whatever the user and the method.
class LoginFailures {
 public:
  // Counts a refused log-in here and for the client's address, and fires the triggers. True if the
  // retries are used up or the address is banned: the session must end.
  bool Record(IClientSession& session);
  bool AreRetriesUsedUp() const;
  void Reset() { count_ = 0; }

 private:
  int32_t count_ = 0;
};
