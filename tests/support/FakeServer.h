/*
 * Takes the place of the process's server from its construction to its destruction, so code that
 * asks for the server gets this object. It keeps a list of registered children, and a test calls
 * ReapChild to wait for them one at a time. Filters and the stop flag are plain members that a
 * test sets or reads. Parts it has nothing to return for call abort, which ends the test program
 * at once.
 */
#pragma once

#include <sys/wait.h>

#include <cstdlib>
#include <utility>
#include <vector>

#include "server/interfaces/ITervox.h"

// The process's daemon for one test.
class FakeServer : public ITervox {
 public:
  FakeServer() { SetServer(this); }
  ~FakeServer() override { SetServer(nullptr); }
  FakeServer(const FakeServer&) = delete;
  FakeServer& operator=(const FakeServer&) = delete;

  // Waits for the oldest child that was registered, and tells its sink. False when there is none.
  bool ReapChild() {
    if (children_.empty()) return false;
    const auto [pid, sink] = children_.front();
    // Removed before the sink is told, so the sink may register another child from its callback.
    // The copy taken above keeps the sink alive during the call.
    children_.erase(children_.begin());
    int status = -1;
    waitpid(pid, &status, 0);
    if (sink) sink->OnChildExit(pid, status);
    return true;
  }
  size_t GetChildCount() const { return children_.size(); }

  ConnectionFilterList connectionFilters, portForwardFilters;
  bool isStopRequested = false;

  VUnicodeString GetProductTitle() const override { return L"Tervox SSH2"; }
  bool IsRunningAsRoot() const override { return true; }
  VUnicodeString GetConfigFolder() const override { return L"/tmp"; }
  IHostnameResolver& GetHostnameResolver() override { abort(); }
  const SocketFactory& GetSocketFactory() const override { abort(); }
  void RegisterChild(pid_t pid, IChildNotify* sink) override {
    // A pid is listed once. Registering it again replaces its sink and moves it to the end: after
    // 10, 11, 10 the order is 11, 10.
    std::erase_if(children_, [pid](const auto& child) { return child.first == pid; });
    children_.emplace_back(pid, VUnknownPointer<IChildNotify>::Retain(sink));
  }
  void RequestExit(uint32_t) override { isStopRequested = true; }
  bool IsHostAllowed(const IClientSession&, const ResolvedHost&) override { return true; }
  void DenyHostPermanently(const AddressPointer&, uint32_t) override {}
  void DenyHostTemporarily(const AddressPointer&, time_t) override {}
  const ConnectionFilterList& GetConnectionFilterList() const override { return connectionFilters; }
  const ConnectionFilterList& GetPortForwardFilterList() const override {
    return portForwardFilters;
  }
  LoginTables& GetLoginTables() override { abort(); }
  void AddLogTopics(const KovelConfig&, VReportMessageDestination&) const override {}
  ILogFileDestinationSink* GetLogFileSink() override { return nullptr; }

 private:
  std::vector<std::pair<pid_t, VUnknownPointer<IChildNotify>>> children_;
};
