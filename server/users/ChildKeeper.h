#pragma once

// For a forked child, before it becomes the user: forks again and answers true in the new process,
// which goes on in its place. The old one stays as the daemon's child. Once the new process has
// ended, or nobody reads its output any more, it ends all that descends from it, also what has
// detached itself, and then itself. False when there can be no other process.
//
// Of its descriptors it keeps the three standard streams.
bool ForkFromKeeper();
