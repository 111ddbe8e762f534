/*
 * Keeps the table of the connection's states, with a name and the permitted next states for each.
 * A state's number is both its row here and its bit in a next mask, so the rows have to stand in
 * the order of the enum.
 */
#include "ssh/transport/TransportState.h"

#include <initializer_list>

namespace SSH2 {
namespace {

using enum TransportState;

constexpr unsigned To(std::initializer_list<TransportState> states) {
  unsigned bits = 0;
  for (const TransportState state : states) bits |= 1u << static_cast<int>(state);
  return bits;
}

// AlmostClosed isn't among these: only Closing leads to it.
constexpr unsigned kToEnd = To({Closed, SendDisconnect, Closing, TransportStopping});

constexpr struct {
  const wchar_t* name;
  unsigned next;
} kStates[] = {
    {L"STATE_NOT_CONNECTED", To({ExpectKexInit, Closed})},
    {L"STATE_CLOSED", 0},
    {L"STATE_ALMOST_CLOSED", To({Closed})},
    {L"STATE_SEND_DISCONNECT", To({Closed})},
    {L"STATE_CLOSING", To({Closed, AlmostClosed, SendDisconnect})},
    {L"STATE_TRANSPORT_STOPPING", To({Closed, SendDisconnect, Closing})},
    {L"STATE_EXPECT_KEX_INIT", kToEnd | To({KeyExchange})},
    {L"STATE_KEY_EXCHANGE", kToEnd | To({ExpectNewKeys, ReadyForNewKeys})},
    {L"STATE_READY_FOR_NEW_KEYS", kToEnd | To({NewKeysReceived, ExpectNewKeys})},
    {L"STATE_NEWKEYS_RECEIVED", kToEnd | To({Connection})},
    {L"STATE_EXPECT_NEWKEYS", kToEnd | To({Connection})},
    {L"STATE_CONNECTION", kToEnd | To({ExpectKexInit, KeyExchange})},
};

}  // namespace

const wchar_t* GetStateName(TransportState state) {
  return kStates[static_cast<int>(state)].name;
}

bool IsChangeAllowed(TransportState from, TransportState to) {
  // From Connection to KeyExchange, bit 7 is tested and found set. Staying in the same state is
  // refused, as no row holds its own bit.
  return kStates[static_cast<int>(from)].next & To({to});
}

}  // namespace SSH2
