/*
 * Looks up a hasher by name and sets `error` only if there is none.
 */
#include "ssh/algorithms/Hasher.h"

#include "ssh/algorithms/AlgorithmMessages.h"

SSH2::Hasher SSH2::CreateHasher(const char* name, VReportMessageParams& error) {
  Hasher hasher(name);
  if (!hasher) error = VReportMessageParams(msg::AlgorithmNotSupported).With(name);
  return hasher;
}
