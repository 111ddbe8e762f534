#pragma once

#include <cstdint>

// How long the one client of this process waits for a refusal. It must not tell which names have an
// account, a password or keys, though the work for them takes longer. So refusals come at fixed
// times after what the client sent last.
namespace refusal_time {

// The client has named a user, or answered a question.
void Start();

// Sleeps until `delay` after that. Should the work have outlasted it, or the delay be 0, the end is
// the next of the steps that follow it.
void Await(uint64_t delay, uint64_t step);  // in VFileTime's units

}  // namespace refusal_time
