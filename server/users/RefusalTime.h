#pragma once

#include <cstdint>

// Makes all refusals of a log-in take the same time. The checks take longer for a name that has an
// account, a password or keys, and the client must not learn that from the time. So refusals are
// sent at fixed times after the client's last message.
namespace refusal_time {

// Called when the client has named a user, or answered a question.
void Start();

// Sleeps until `delay` has passed since Start. If it has passed already, sleeps until the next
// multiple of `step` after it.
void Await(uint64_t delay, uint64_t step);  // in VFileTime's units

}  // namespace refusal_time
