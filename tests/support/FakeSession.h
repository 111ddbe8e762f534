/*
 * Answers the session interface from public fields, so that code under test can run without a
 * network. A test changes a field, and the next getter call shows it. User data, including the
 * session number and the name put into log events, comes from the user object, while filters,
 * addresses and the configuration belong to the session.
 */
#pragma once

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "server/actions/TriggerFileTransferredList.h"
#include "server/actions/TriggerQueue.h"
#include "server/interfaces/IClientSession.h"
#include "tests/support/FakeUser.h"

// A session of 192.0.2.7:4321 without a connection. A test that fires triggers gives it a queue.
class FakeSession : public VUnknown<IClientSession> {
 public:
  explicit FakeSession(UserPointer user = MakeObject<FakeUser>()) : user(std::move(user)) {}

  UserPointer user;
  // Tests can alter the configuration through this pointer, while GetConfig hands out the same
  // object as const.
  std::shared_ptr<KovelConfig> config = std::make_shared<KovelConfig>();
  AddressPointer client = CreateInternetAddressFromText("192.0.2.7", 4321);
  AddressPointer server = CreateInternetAddressFromText("192.0.2.1", 22);
  VUnknownPointer<TriggerQueue> triggerQueue;
  TriggerFileTransferredList transferredFiles;
  ConnectionFilterList connectionFilters, portForwardFilters;
  int authenticationFailures = 0;
  bool isBanned = false;

  uint32_t GetSessionId() const override { return user->GetSessionId(); }
  void SetLogEventInfo(VLogEvent& event) const override {
    event.SetSessionId(GetSessionId());
    event.SetClientAddress(client.Get());
    event.SetServerAddress(server.Get());
    event.SetUserName(user->GetDisplayName().c_str());
  }
  AddressPointer GetClientAddress() const override { return client; }
  AddressPointer GetServerAddress() const override { return server; }
  UserPointer GetUser() const override { return user; }

  std::shared_ptr<const KovelConfig> GetConfig() const override { return config; }
  bool ApplyUserSubconfiguration() override { return true; }
  void DropUserSubconfiguration() override {}
  const ConnectionFilterList& GetConnectionFilterList() const override { return connectionFilters; }
  const ConnectionFilterList& GetPortForwardFilterList() const override {
    return portForwardFilters;
  }

  bool IsClientBanned() const override { return isBanned; }
  // Counts the call and leaves isBanned alone, so a ban comes only from a test that sets the
  // field.
  bool OnAuthenticationFailure() override {
    ++authenticationFailures;
    return false;
  }
  void RecordLoginSuccess(const char*) override {}
  void FireAuthenticationFailedTriggers(bool) override {}
  // Dereferences a pointer that starts out empty, so triggerQueue must be set before anything asks
  // for the queue.
  TriggerQueue& GetTriggerQueue() override { return *triggerQueue; }
  TriggerFileTransferredList& GetTransferredFiles() override { return transferredFiles; }

  VUnicodeString GetProtocolNames() const override { return L"SSH"; }
  void KeepObject(IUnknown* object) override {
    kept_.push_back(VUnknownPointer<IUnknown>::Retain(object));
  }

 private:
  // Nothing takes objects out, so they stay until the session ends. As the last member it is
  // destroyed first, while the user and the queue still exist.
  std::vector<VUnknownPointer<IUnknown>> kept_;
};
