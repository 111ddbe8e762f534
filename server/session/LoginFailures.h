#pragma once

#include "server/interfaces/IClientSession.h"

// The refused log-ins of one connection, for whichever users and by whichever methods.
class LoginFailures {
 public:
  // Counts one here and against the client's address, and fires the triggers. True: the retries are
  // used up or the address is banned, and the session must end.
  bool Record(IClientSession& session);
  bool AreRetriesUsedUp() const;
  void Reset() { count_ = 0; }

 private:
  int32_t count_ = 0;
};
