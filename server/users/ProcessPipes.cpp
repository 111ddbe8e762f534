/*
 * Closes each distinct descriptor once, as a second close could hit a reused number.
 */
#include "server/users/ProcessPipes.h"

#include <unistd.h>

#include <utility>

void ProcessPipes::Close() {
  if (error == output || error == input) error = -1;
  if (output == input) output = -1;
  for (int* const end : {&input, &output, &error}) {
    if (*end != -1) close(std::exchange(*end, -1));
  }
}
