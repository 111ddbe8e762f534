#include "Library/VUtils/net/VHostnameResolver.h"

#include <netdb.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <optional>
#include <system_error>
#include <thread>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/HostnameLookup.h"
#include "Library/VUtils/net/InternationalHostName.h"
#include "Library/VUtils/net/InternetAddress.h"

namespace {

// fork() copies the C library as it stands. A lock that another thread has just taken is never
// opened again in the new process, where every look-up then hangs. Look-ups take such locks while
// they read the system's configuration, not while they wait for a name server: a fork waits for
// look-ups that have just begun.
class ForkGuard {
 public:
  ForkGuard() {
    static const int registered = pthread_atfork(WaitForNewLookups, nullptr, [] { running_ = 0; });
    static_cast<void>(registered);
    latestStart_ = Clock::now();
    ++running_;
  }
  ~ForkGuard() { --running_; }
  ForkGuard(const ForkGuard&) = delete;
  ForkGuard& operator=(const ForkGuard&) = delete;

 private:
  using Clock = std::chrono::steady_clock;

  static void WaitForNewLookups() {
    constexpr auto kBeginning = std::chrono::milliseconds(20);
    while (running_ > 0 && Clock::now() - latestStart_.load() < kBeginning) {
      std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
  }

  static inline std::atomic<int> running_ = 0;
  static inline std::atomic<Clock::time_point> latestStart_;
};

using Lookup = std::function<int(HostnameResolution& result)>;  // answers a getaddrinfo() code

struct Request {
  VUnknownPointer<IHostnameResolverSink> sink;
  void* context;
  VUnknownPointer<IDeferredProcedureDispatcher> dispatcher;
  Lookup lookup;
  HostnameResolution result;
  int code = EAI_MEMORY;                          // if no thread can be started
  std::optional<ForkGuard> guard{std::in_place};  // until the look-up has ended
};

// A client may keep all descriptors of its server process in use, and without one a look-up fails,
// or misses the names in /etc/hosts. So this thread gets a descriptor table of its own.
void* RunLookup(void* context) {
  close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_UNSHARE);
  auto& request = *static_cast<Request*>(context);
  request.code = request.lookup(request.result);
  return nullptr;
}

// The C library notes the number of its socket in the thread's memory, and closes that descriptor
// when the thread ends. A process that is forked meanwhile would reuse the memory for its own next
// thread, at whose end the library would close what has the number there, such as a user's file.
// The library doesn't reuse memory that it hasn't provided itself.
void LookUp(Request& request) {
  constexpr size_t kSize = 8 << 20;
  const auto guardSize = static_cast<size_t>(sysconf(_SC_PAGESIZE));
  void* const memory = mmap(nullptr, kSize, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0);
  if (memory == MAP_FAILED) return;
  mprotect(memory, guardSize, PROT_NONE);
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstack(&attributes, memory, kSize);
  pthread_t thread;
  if (pthread_create(&thread, &attributes, RunLookup, &request) == 0) pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  munmap(memory, kSize);
}

void Finish(std::shared_ptr<Request> request) {
  request->guard.reset();

  // The loop waits until this thread has left the dispatcher, whose last reference may go with the
  // request, on the loop's thread.
  std::promise<void> queued;
  IDeferredProcedureDispatcher& dispatcher = *request->dispatcher;
  dispatcher.QueueCall([request = std::move(request), isQueued = queued.get_future().share()] {
    isQueued.wait();
    VReportMessageParams status;
    if (request->code != 0) SetLookupErrorMessage(request->code, &status);
    request->sink->OnResolved(request->context, &status, &request->result);
  });
  queued.set_value();
}

void Start(IHostnameResolverSink* sink, void* context, IDeferredProcedureDispatcher* dispatcher,
           Lookup lookup) {
  if (!dispatcher) dispatcher = GetDeferredProcedureDispatcher();
  auto request = std::make_shared<Request>();
  request->sink = sink;
  request->context = context;
  request->dispatcher = dispatcher;
  request->lookup = std::move(lookup);
  try {
    std::thread([request]() mutable {
      LookUp(*request);
      Finish(std::move(request));
    }).detach();
  } catch (const std::system_error&) {
    request->code = request->lookup(request->result);
    Finish(request);
  }
}

}  // namespace

void VHostnameResolver::ResolveName(IHostnameResolverSink* sink, void* context, const char* host,
                                    uint16_t port, int protocol,
                                    IDeferredProcedureDispatcher* dispatcher) {
  VString name;
  HostNameToAscii(VUnicodeString(host ? host : "").c_str(), name);
  Start(sink, context, dispatcher, [name, port, protocol](HostnameResolution& result) {
    return ResolveHostName(name.c_str(), port, protocol, result);
  });
}

void VHostnameResolver::ResolveAddress(IHostnameResolverSink* sink, void* context,
                                       const IInternetAddress* address,
                                       IDeferredProcedureDispatcher* dispatcher) {
  // A copy of its own: the caller may go on changing the address.
  const sockaddr* socketAddress = nullptr;
  socklen_t length = 0;
  address->GetSockAddr(&socketAddress, &length);
  Start(sink, context, dispatcher,
        [copy = CreateInternetAddress(socketAddress, length)](HostnameResolution& result) {
          return ResolveAddressName(copy.Get(), result);
        });
}
