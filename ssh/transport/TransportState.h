#pragma once

namespace SSH2 {

// The states of the end stand before those of a running connection: `state <= Closing` says that it
// is ending, or hasn't begun.
enum class TransportState {
  NotConnected,
  Closed,
  AlmostClosed,       // the socket is about to be closed
  SendDisconnect,     // a DISCONNECT is on its way out
  Closing,            // what services have queued still goes out
  TransportStopping,  // a busy service may finish
  ExpectKexInit,
  KeyExchange,      // the algorithms are agreed on, the method runs
  ReadyForNewKeys,  // the exchange hash is known
  NewKeysReceived,  // ours are still to be sent
  ExpectNewKeys,    // ours are sent
  Connection,       // keys are in force, services run
};

const wchar_t* GetStateName(TransportState state);
bool IsChangeAllowed(TransportState from, TransportState to);

}  // namespace SSH2
