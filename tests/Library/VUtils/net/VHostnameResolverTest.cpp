/*
 * Tests host name look-ups in both directions, including in a process that was forked while one
 * was under way. A getaddrinfo defined here stands before the C library's; it counts calls,
 * stretches the time spent under a lock and can direct queries to a port of the test. The fixture
 * passes each request a sink that writes into an Outcome, and turns the loop given as dispatcher
 * until the answer is there. The counters are atomic because look-ups may run on another thread
 * than the test.
 */
#include "Library/VUtils/net/VHostnameResolver.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <pthread.h>
#include <resolv.h>
#include <unistd.h>

#include <atomic>
#include <barrier>
#include <chrono>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/NetMessages.h"
#include "tests/support/ChildProcess.h"

static std::atomic<int> g_lookups = 0;
static std::atomic<int> g_nextDescriptor = 0;    // at the latest look-up
static std::atomic<in_port_t> g_nameServer = 0;  // port on this machine; 0: the system's

// The C library's function also begins with some work under a lock; here it takes longer.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints,
                           addrinfo** results) {
  static std::mutex configuration;
  {
    // A fork in these two milliseconds copies the mutex in its locked state, with no thread in the
    // new process to unlock it. A look-up there that merely waited for it would hang.
    const std::lock_guard lock(configuration);
    ++g_lookups;
    // dup returns the lowest free number, which shows how full the descriptor table is that this
    // look-up sees. The copy is closed at once.
    close(g_nextDescriptor = dup(STDERR_FILENO));
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  // res_init loads the system's settings first, as it would overwrite the name server set below.
  // The port is already in network byte order, since it comes from a sockaddr_in.
  if (g_nameServer != 0 && res_init() == 0) {
    _res.nscount = 1;
    _res.nsaddr_list[0] = {AF_INET, g_nameServer, {htonl(INADDR_LOOPBACK)}, {}};
  }
  // This definition hides the C library's function, so the real one has to be found as the next
  // symbol of that name.
  static const auto real = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, __func__));
  return real(host, service, hints, results);
}

namespace {

struct Outcome {
  int calls = 0;
  void* context = nullptr;
  std::thread::id thread;
  uint32_t id = 0;
  HostnameResolution result;
};

class Sink final : public VUnknown<IHostnameResolverSink> {
 public:
  explicit Sink(Outcome& outcome) : outcome_(outcome) {}

  void OnResolved(void* context, const IReportMessageParams* status,
                  const HostnameResolution* result) override {
    ++outcome_.calls;
    outcome_.context = context;
    outcome_.thread = std::this_thread::get_id();
    outcome_.id = status->GetMessageId();
    outcome_.result = *result;
  }

 private:
  Outcome& outcome_;
};

class HostnameResolver : public testing::Test {
 protected:
  using Request = std::function<void(IHostnameResolverSink* sink, void* context)>;

  // The request holds the only reference to its sink.
  Outcome Resolve(const Request& request) {
    Outcome outcome;
    request(MakeObject<Sink>(outcome).Get(), this);
    // The sink writes into the local outcome through a reference, so the answer has to be in
    // before this method returns.
    Await(outcome);
    EXPECT_EQ(outcome.context, this);
    EXPECT_EQ(outcome.thread, std::this_thread::get_id());
    return outcome;
  }

  void Await(const Outcome& outcome) {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    // Turns only child_, so an answer queued on any loop that child_ doesn't serve would run into
    // the time limit.
    while (outcome.calls == 0 && std::chrono::steady_clock::now() < limit) {
      child_->RunOnce(nullptr, 1000);
    }
    EXPECT_EQ(outcome.calls, 1);
  }

  Outcome ResolveName(const char* host) {
    return Resolve([&](IHostnameResolverSink* sink, void* context) {
      resolver_->ResolveName(sink, context, host, 22, IPPROTO_TCP, child_.Get());
    });
  }

  Outcome ResolveAddress(const AddressPointer& address) {
    return Resolve([&](IHostnameResolverSink* sink, void* context) {
      resolver_->ResolveAddress(sink, context, address.Get(), child_.Get());
    });
  }

  VUnknownPointer<VSelector> loop_ = MakeObject<VSelector>();
  VUnknownPointer<VSelector> child_ = MakeObject<VSelector>(loop_.Get());
  VUnknownPointer<IHostnameResolver> resolver_{new VHostnameResolver};
};

TEST_F(HostnameResolver, FindsAddressesOnTheGivenLoop) {
  const Outcome outcome = ResolveName("localhost");
  EXPECT_EQ(outcome.id, 0u);
  EXPECT_EQ(outcome.result.name, "localhost");
  ASSERT_FALSE(outcome.result.addresses.empty());
  for (const AddressPointer& address : outcome.result.addresses) {
    EXPECT_TRUE(address->IsLoopback());
    EXPECT_EQ(address->GetPort(), 22);
    EXPECT_EQ(address->GetSocketType(), SOCK_STREAM);
  }
}

// The process may have no free descriptor.
TEST_F(HostnameResolver, HasDescriptorsOfItsOwn) {
  EXPECT_EQ(ResolveName("localhost").id, 0u);
  // Descriptor 3 was free for the look-up, so its table held nothing beyond the three standard
  // ones, whatever the process itself has open.
  EXPECT_EQ(g_nextDescriptor, STDERR_FILENO + 1);
}

TEST_F(HostnameResolver, FindsTheNameOfAnAddress) {
  const Outcome outcome = ResolveAddress(ParseInternetAddress("127.0.0.1:22"));
  EXPECT_EQ(outcome.id, 0u);
  EXPECT_EQ(outcome.result.name, "localhost");
  // The address asked about comes back with its port.
  ASSERT_EQ(outcome.result.addresses.size(), 1u);
  EXPECT_EQ(outcome.result.addresses[0]->ToNarrowString(true), "127.0.0.1:22");
}

TEST_F(HostnameResolver, ReportsWhatCannotBeFound) {
  const std::string tooLong(5000, 'a');
  // Besides an unknown name, the cases are an empty one, a null pointer and one of 5,000
  // characters. Each has to end in an answer instead of a crash or silence.
  for (const char* host :
       {"nosuch.invalid", "", static_cast<const char*>(nullptr), tooLong.c_str()}) {
    const Outcome outcome = ResolveName(host);
    // The second answer comes if no name server can be reached.
    EXPECT_TRUE(outcome.id == msg::HostNotFound || outcome.id == msg::HostNotFoundOrServerFailed)
        << std::hex << outcome.id;
    EXPECT_TRUE(outcome.result.addresses.empty());
  }
  EXPECT_EQ(ResolveAddress(CreateInternetAddressOfFamily(AF_UNIX)).id,
            msg::AddressFamilyNotSupported);
}

TEST_F(HostnameResolver, WorksInAProcessForkedDuringALookUp) {
  Outcome outcome;
  // Read before the request, as the look-up may begin before ResolveName returns. A higher count
  // then means that the look-up is inside the locked part.
  const int before = g_lookups;
  resolver_->ResolveName(MakeObject<Sink>(outcome).Get(), nullptr, "localhost", 22, IPPROTO_TCP,
                         loop_.Get());
  while (g_lookups == before) std::this_thread::yield();
  EXPECT_EQ(RunInChild([&] {
              loop_->ResetAfterFork();
              // The new process gets an answer to its own request, and none to the one its parent
              // had pending.
              return ResolveName("localhost").id == 0 && outcome.calls == 0;
            }),
            0);
  while (outcome.calls == 0) loop_->RunOnce(nullptr, 1000);
}

// Whether the process's descriptors stay open when threads end.
static bool KeepsDescriptors() {
  // The copy lands on 20 or above; the loop then fills every number from 3 up to it. This replaces
  // whatever was open there, the loops' descriptors included, so it must run in a child process
  // only.
  const int last = fcntl(STDERR_FILENO, F_DUPFD, 20);
  for (int each = 3; each < last; ++each) dup2(last, each);
  std::barrier together(8);  // all run at once, so none reuses another's memory
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back([&] { together.arrive_and_wait(); });
  for (std::thread& thread : threads) thread.join();
  // A number that has become free means that an ending thread closed a descriptor it didn't own.
  for (int each = 3; each < last; ++each) {
    if (fcntl(each, F_GETFD) == -1) return false;
  }
  return true;
}

TEST_F(HostnameResolver, ProcessForkedDuringALookUpKeepsItsDescriptors) {
  // Receives queries but never answers, which keeps the look-up waiting for as long as the test
  // needs.
  const int silent = socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(silent, reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(getsockname(silent, reinterpret_cast<sockaddr*>(&address), &size), 0);

  Outcome outcome;
  g_nameServer = address.sin_port;
  resolver_->ResolveName(MakeObject<Sink>(outcome).Get(), nullptr, "silent.example", 22,
                         IPPROTO_TCP, child_.Get());
  pollfd question = {silent, POLLIN, 0};
  // The query has arrived, so the look-up has its socket open and waits for a reply at the moment
  // of the fork.
  EXPECT_EQ(poll(&question, 1, 60'000), 1);
  // The waiting look-up has read the port already; later ones use the system's name server again.
  g_nameServer = 0;
  EXPECT_EQ(RunInChild(KeepsDescriptors), 0);
  close(silent);  // which ends the look-up
  Await(outcome);
}

TEST_F(HostnameResolver, WorksWithoutAnotherThread) {
  pthread_attr_t usual;
  pthread_attr_t impossible;
  ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
  ASSERT_EQ(pthread_getattr_default_np(&impossible), 0);
  // No address space has room for a stack of 2 to the power of 50 bytes, so every thread with
  // default attributes fails to start. The EXPECT_THROW below makes sure of that before the
  // look-up is tried.
  ASSERT_EQ(pthread_attr_setstacksize(&impossible, size_t{1} << 50), 0);
  ASSERT_EQ(pthread_setattr_default_np(&impossible), 0);
  EXPECT_THROW(std::thread([] {}).join(), std::system_error);
  const Outcome outcome = ResolveName("localhost");
  // The default holds for the whole process, so it is put back before anything else may need a
  // thread.
  pthread_setattr_default_np(&usual);
  EXPECT_EQ(outcome.id, 0u);
}

}  // namespace
