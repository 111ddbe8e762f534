#pragma once

// Called in a forked child, before it becomes the user. It forks again, and answers true in the new
// process, which then runs the user's program. The old process stays, as the keeper: once the
// program has ended, or nobody reads its output any more, the keeper kills all descendants of the
// program, detached ones included, and exits. False if the fork fails.
//
// The keeper closes all descriptors but the three standard streams.
bool ForkFromKeeper();
