// The owner of TLS sockets that TlsTest.py talks to.
//
//   tls_peer server FLAGS CERTIFICATE    prints its port, then serves until SIGTERM
//   tls_peer client FLAGS PORT HOST      sends a line, and prints the answer
//
// The server answers lines, and prints what its sockets tell it.

#include <netinet/in.h>

#include <csignal>
#include <cstdio>
#include <set>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/IWrapperSocket.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/VSelectSocket.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "OpenSSL/CreateSslSocket.h"
#include "OpenSSL/ISocketCredentials.h"
#include "OpenSSL/TlsMessages.h"
#include "tests/support/TestClock.h"

namespace {

// Set in a signal handler, hence the type. The loop in main() looks at it after each round.
volatile sig_atomic_t stopped = false;
ISocketCredentials::SessionCachePointer sharedSession;
// A Connection adds its socket when it is made and removes it when it is destroyed, so what is
// left at the end of main() belongs to connections that were never freed.
std::set<ISocket*> openSockets;

void Tell(const char* event, SocketStatus status) {
  printf("%s %x\n", event, status);
}

// The answer to INFO has to be a single line, as the other side reads by lines. Its four parts are
// split by semicolons, and the name in the last stays empty if there is no status of a peer
// certificate.
std::string Describe(ISocketCredentials& credentials) {
  CipherInfo info;
  ProtocolSupport support;
  PeerCertificateStatus peer;
  CertificateDetails details;
  if (!credentials.GetCipherInfo(info) || !credentials.GetProtocolSupport(support)) return "none\n";
  if (credentials.GetPeerCertificateStatus(peer)) peer.certificate->GetDetails(details);
  VString text;
  text.FormatMessage("%1 of %2;%3 %4!u! %5 %6!u! %7 %8!u!;reused %9!d!;%10 %11!d! %12\n",
                     info.protocol, support.protocols, info.cipher, info.cipherBits, info.mac,
                     info.macBits, info.keyExchange, info.keyExchangeBits,
                     credentials.IsSessionReused(nullptr), details.commonName, peer.trusted,
                     peer.detail);
  return text.c_str();
}

class Sinks : public ISocketSink, public ISslSocketSink, public IShutdownSocketSink {};

// One connection of either side. Its makers drop their pointer at once, so it lives only as long
// as its socket holds it as a sink. OnConnect() asks for the first read, and OnRead() hands whole
// lines to Answer() and asks for the next.
class Connection final : public VUnknown<Sinks> {
 public:
  Connection(SslSocketPointer socket, bool isClient) : socket_(socket), isClient_(isClient) {
    socket_->SetSink(this);
    socket_->SetSslSink(this);
    openSockets.insert(socket_.Get());
  }
  ~Connection() override { openSockets.erase(socket_.Get()); }

 private:
  void OnConnect(void*, SocketStatus status) override {
    Tell("connect", status);
    if (status != 0) {
      if (isClient_) stopped = true;
      return socket_->Close();
    }
    if (isClient_) Send("hello\n");
    Read();
  }

  void OnRead(void*, SocketStatus status, IBuffer* buffer) override {
    // After End() nothing more is answered or read, even if data still comes in.
    if (ending_) return;
    // An empty buffer marks the end of the stream. What is printed from input_ is a last line that
    // was never finished.
    if (buffer->GetDataLength() == 0) {
      printf("end %x after '%s'\n", status, input_.c_str());
      return End();
    }
    input_.append(static_cast<char*>(buffer->GetData()), buffer->GetDataLength());
    // Reads don't end where lines do: 'INF' waits in input_ until 'O' and a line end follow, and
    // one read may also bring several lines.
    for (size_t end; (end = input_.find('\n')) != input_.npos; input_.erase(0, end + 1)) {
      Answer(input_.substr(0, end));
    }
    if (!ending_) Read();
  }

  void Answer(const std::string& line) {
    if (isClient_) {
      puts(line.c_str());
      End();
    } else if (line == "INFO") {
      Send(Describe(socket_->GetCredentials()));
    } else if (line == "SHARE") {  // the following connections are data connections of this one
      sharedSession = socket_->GetCredentials().GetSessionCache();
      Send("shared\n");
    } else if (line == "RENEGOTIATE") {
      Send("soon\n");
      Tell("renegotiate", socket_->Renegotiate());
    } else if (line == "CCC") {
      // Written before TLS is left, so that this answer still goes out encrypted.
      Send("clear\n");
      socket_->ShutdownSsl(nullptr, tls_shutdown::kSendAlert | tls_shutdown::kDropRecords);
    } else if (line == "FLOOD" || line == "STALL") {
      // 32 MiB are more than a socket usually takes at once, so much of it still waits when End()
      // closes the socket.
      Send(std::string(32 << 20, 'x'));
      End();
      Send("too late\n");
      if (line == "STALL") LetPass(121);
    } else {
      Send(line + "\n");
    }
  }

  // The timers have to run while 'later' exists, as it is what sets the clock ahead. The test then
  // needn't wait for the time to pass.
  static void LetPass(int seconds) {
    const TestClock later(VTime::Now() + VTimeSpan(seconds));
    GetTimerQueue()->RunDueTimers();
  }

  // Smaller than a record.
  void Read() { socket_->Read(nullptr, MakeObject<VBasicBuffer>(5000).Get()); }
  void Send(const std::string& text) {
    socket_->Write(nullptr, MakeObject<VBasicBuffer>(text.data(), text.size()).Get());
  }
  void End() {
    ending_ = true;
    socket_->Shutdown(SHUT_WR);
    socket_->Close();
  }

  void OnWrite(void*, SocketStatus status, IBuffer* buffer, uint64_t bytes) override {
    // Whole writes are not told, so a line in the output means that bytes were left over.
    if (bytes != buffer->GetDataLength()) Tell("write", status);
  }
  void OnShutdown(SocketStatus status) override {
    Tell("shutdown", status);
    if (isClient_) stopped = true;
  }
  void OnSslShutdown(void*, SocketStatus status) override { Tell("left", status); }
  void OnCloseNotify() override { puts("alert"); }

  const SslSocketPointer socket_;
  const bool isClient_;
  std::string input_;
  bool ending_ = false;
};

struct Listener final : VUnknown<IListenSocketSink> {
  void OnAccept(void*, SocketStatus status, ISocket* plain, IInternetAddress*,
                IInternetAddress*) override {
    if (status != 0) return;
    const SslSocketPointer tls = CreateSslServerSocket(
        plain, certificate.Get(), flags | (sharedSession ? tls_flag::kNoSessionTickets : 0));
    // The sinks are set in this constructor, so it has to run before Negotiate() has something to
    // report. The shared session must be in place by then, too, for the handshake to resume it.
    MakeObject<Connection>(tls, /*isClient=*/false);
    if (sharedSession) tls->GetCredentials().UseSessionCache(*sharedSession);
    tls->Negotiate(nullptr);
    // One Accept() brings one connection, so the next is asked for here. A failed one ends the
    // accepting.
    socket->Accept(nullptr);
  }

  ISocket* socket;
  CertificatePointer certificate;
  uint32_t flags;
};

void Listen(ISocket& socket, uint32_t flags, const char* path) {
  const auto listener = MakeObject<Listener>();
  VReportMessageParams result, warning;
  listener->socket = &socket;
  listener->flags = flags;
  listener->certificate = LoadCertificateFromFile(VUnicodeString(path), L"", result, warning);
  PrepareSslServer(*listener->certificate, flags);
  // With port 0 the system picks a free port, which is known only after Bind() and is therefore
  // read back below.
  AddressPointer address = CreateInternetAddressFromText("127.0.0.1", 0);
  socket.SetListenSink(listener.Get());
  socket.Create(address.Get());
  socket.Bind(nullptr, address.Get());
  socket.Listen(SOMAXCONN);
  socket.Accept(nullptr);
  socket.GetLocalAddress(address.Receive());
  printf("%d\n", address->GetPort());
}

}  // namespace

int main(int, char** argv) {
  // Into a pipe, stdout would otherwise be held back in blocks, and a reader would wait in vain
  // for the port.
  setlinebuf(stdout);
  CarryMessages({kTlsMessages});
  const auto selector = MakeObject<VSelector>();
  const auto timers = MakeObject<VTimerQueue>();
  SetProcessLoop(selector.Get(), timers.Get());
  signal(SIGTERM, [](int) {
    stopped = true;
    // Without this the loop could sleep on in RunOnce() and not see that stopped has changed.
    GetSelector()->Wake();
  });

  const uint32_t flags = std::stoul(argv[2]);
  const auto plain = MakeObject<VSelectSocket>(selector.Get());
  if (argv[1] == std::string_view("server")) {
    Listen(*plain, flags, argv[3]);
  } else {
    const SslSocketPointer tls = CreateSslClientSocket(plain.Get(), argv[4], nullptr, flags);
    MakeObject<Connection>(tls, /*isClient=*/true);
    tls->ConnectByName(nullptr, "127.0.0.1", std::stoi(argv[3]), nullptr);
  }
  while (!stopped) selector->RunOnce();

  plain->Close();
  // Closing may destroy the Connection, which erases its socket from openSockets, so the loop
  // walks over a copy.
  for (ISocket* socket : std::set(openSockets)) socket->Close();
  selector->RunOnce(nullptr, 0);
  sharedSession.Release();
  return openSockets.empty() ? 0 : 1;  // a closed socket holds its owner no longer
}
