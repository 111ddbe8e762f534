/*
 * Answers questions about a connection from the kernel's tcp_info, read afresh each time. If it
 * can't be read, the answer is 0 or false, except that EBADF counts as hung up.
 */
#include "Library/VUtils/net/TcpState.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <unistd.h>

#include <cerrno>
#include <optional>

// TCP_ESTABLISHED; its header clashes with the kernel's, which alone has the whole tcp_info.
static constexpr uint8_t kEstablished = 1;

static SocketStatus ReadInfo(ISocket& socket, tcp_info& info) {
  socklen_t size = sizeof info;
  return socket.GetOption(TCP_INFO, &info, &size, IPPROTO_TCP);
}

static std::optional<tcp_info> GetInfo(ISocket& socket) {
  tcp_info info = {};
  if (ReadInfo(socket, info) != 0) return std::nullopt;
  return info;
}

bool HasPeerHungUp(ISocket& socket) {
  tcp_info info = {};
  const SocketStatus status = ReadInfo(socket, info);
  // Any state but established counts, so a connection that is still being made looks hung up too.
  return status == 0 ? info.tcpi_state != kEstablished : status == EBADF;
}

uint32_t GetMsUnacknowledged(ISocket& socket) {
  const auto info = GetInfo(socket);
  return info && info->tcpi_unacked > 0 ? info->tcpi_last_ack_recv : 0;
}

uint64_t GetUnacknowledgedBytes(ISocket& socket) {
  const auto info = GetInfo(socket);
  // Counts each unacknowledged segment as full: 1000 unsent bytes and 3 segments of 1448 make
  // 5344. The widening keeps the product from overflowing.
  return info ? info->tcpi_notsent_bytes + uint64_t{info->tcpi_unacked} * info->tcpi_snd_mss : 0;
}
