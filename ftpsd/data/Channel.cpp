#include "ftpsd/data/Channel.h"

#include "OpenSSL/CreateSslSocket.h"
#include "OpenSSL/ISocketCredentials.h"

Channel::Channel(ISocket& socket) : plain_(SocketPointer::Retain(&socket)), top_(plain_) {
  plain_->SetSink(this);
}

void Channel::StartTls(OpenSSL::VCertificate& certificate, uint32_t flags, ISslSocket* resumable) {
  // After CCC, the client may send AUTH again. Then the TLS socket is there already.
  if (!tls_) tls_ = CreateSslServerSocket(plain_.Get(), &certificate, flags);
  SetThrottle(nullptr);  // reads and writes go through TLS now
  tls_->SetSslSink(this);
  if (const auto cache = resumable ? resumable->GetCredentials().GetSessionCache()
                                   : ISocketCredentials::SessionCachePointer()) {
    tls_->GetCredentials().UseSessionCache(*cache);
  }
  tls_->Negotiate(nullptr);
}

void Channel::SetThrottle(IWrapperSocket* throttle) {
  top_ = tls_ ? tls_.Get() : plain_.Get();
  if (!throttle) return top_->SetSink(this);
  ISocket* socket = top_.Detach();
  throttle->Wrap(&socket, this);
  top_ = SocketPointer(socket);
}

void Channel::CloseAfterWrites() {
  top_->Close();
  top_->SetSink(nullptr);  // a throttle may hold back a read, which isn't needed any more
}

void Channel::CloseAtOnce() {
  plain_->Close();  // so that the writes fail
  CloseAfterWrites();
}
