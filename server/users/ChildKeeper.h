#pragma once

// Called in a forked child, before it becomes the user. Forks again, and returns true in the new
// process, which then runs the user's program. The old process stays as the keeper and never
// returns: once the program has ended, or the daemon no longer reads its output, the keeper kills
// all descendants of the program, detached ones included, and exits. False if the fork fails.
//
// The keeper closes all descriptors but the three standard streams.
bool ForkFromKeeper();
