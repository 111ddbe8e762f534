#pragma once

#include <stdio.h>
#include <stdlib.h>

#include <string>

// Whether «ssh -Q KIND» has the algorithm. Newer versions have dropped some: a test leaves out what
// needs them, and this says so.
inline bool IsInOpenSSH(const std::string& kind, const std::string& name) {
  if (system(("ssh -Q " + kind + " | grep -qxF " + name).c_str()) == 0) return true;
  printf("Left out, as OpenSSH doesn't have it: %s\n", name.c_str());
  return false;
}
