#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>

// The ports on which sessions wait for their clients' data connections, as all processes of the
// daemon know them. When a range is used up, whoever waits on the most ports gives one up. Each
// address of the server has its own, but only the first who waits on a port is known here: others
// take it where there is no other.
namespace passive_ports {

void Share();  // before the first fork; without it nobody gives way

// This process waits there for a client of that owner. Changes nothing where somebody is known.
void Add(uint16_t port, size_t owner);
void Remove(uint16_t port);
bool IsClaimed(uint16_t port);  // by another process, and who waits there should give it up
bool IsWaitedOn(uint16_t port);

// Claims the oldest port of the one with the most, and keeps it for this process: others may ask at
// the same time. 0 when nobody has more than the newcomer would.
uint16_t Claim(size_t newcomer, uint16_t minimum, uint16_t maximum);
inline constexpr std::chrono::milliseconds kLongestWait{2000};  // of the newcomer
bool IsKeptForAnother(uint16_t port);

}  // namespace passive_ports
