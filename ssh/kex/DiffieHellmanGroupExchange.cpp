/*
 * Puts a first round before the signed exchange, in which the two sides settle on a group. The
 * client asks in RequestGroup, the server picks a prime in AnswerRequest, and the client checks it
 * in TakeGroup and sends its public value; the base class does the rest. awaitsGroup_ lets the
 * first round happen once, and the base's agreement guards the second. Request and group enter
 * exchanged_ before the public values, in the same order on both sides.
 */
#include "ssh/kex/DiffieHellmanGroupExchange.h"

#include <limits>
#include <utility>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/RandomSource.h"
#include "ssh/kex/DiffieHellmanImpl.h"
#include "ssh/kex/GexModuli.h"
#include "ssh/kex/IDiffieHellmanGroupExchange.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {
namespace {

enum GexMessage : uint8_t {
  // The old request carries only the preferred size, the new one the minimum, the preferred size
  // and the maximum.
  kGexOldRequest = 30,
  kGexGroup = 31,
  kGexInit = 32,
  kGexReply = 33,
  kGexRequest = 34
};

constexpr uint32_t kMaximum = 8192;  // bits of the largest prime that a client takes

// The sink is asked first, and the configuration object only if the sink lacks the interface.
VUnknownPointer<IDiffieHellmanGroupExchange> FindSizeChooser(const IPacketPump& pump) {
  auto chooser = QueryFor<IDiffieHellmanGroupExchange>(pump.GetSink());
  return chooser ? chooser : QueryFor<IDiffieHellmanGroupExchange>(pump.GetConfig());
}

}  // namespace

IKexMethod::Availability DiffieHellmanGroupExchange::CheckAvailable() {
  if (transport_.IsServer() && !HasGexModuli()) return Availability::Exclude;
  return DiffieHellmanBase::CheckAvailable();
}

void DiffieHellmanGroupExchange::Begin() {
  // Set on a client too, where it admits one kGexGroup.
  awaitsGroup_ = true;
  if (!transport_.IsServer()) RequestGroup();
}

bool DiffieHellmanGroupExchange::OnMessage(uint8_t number, SSHPacket& packet) {
  const bool isServer = transport_.IsServer();
  switch (number) {
    case kGexRequest:
    case kGexOldRequest:
      // The flag is cleared as it is tested, so a second request finds it false. The role is
      // tested first, so a message meant for the other side doesn't use the flag up.
      if (!isServer || !std::exchange(awaitsGroup_, false)) return false;
      AnswerRequest(number, packet);
      return true;
    case kGexGroup:
      if (isServer || !std::exchange(awaitsGroup_, false)) return false;
      TakeGroup(packet);
      return true;
    case kGexInit:
      if (!isServer || !IsAgreeing()) return false;
      AnswerPublicValue(packet, kGexReply);
      return true;
    case kGexReply:
      if (isServer || !IsAgreeing()) return false;
      TakeReply(packet);
      return true;
    default:
      return false;
  }
}

void DiffieHellmanGroupExchange::RequestGroup() {
  const IPacketPump& pump = transport_.GetPacketPump();
  const auto chooser = FindSizeChooser(pump);
  if (!chooser) {
    return Fail(
        VReportMessageParams(msg::InterfaceMissing).With("IID_IDiffieHellmanGroupExchange"));
  }
  int32_t minimum = 0, preferred = 0;
  chooser->GetGroupSizes(&minimum, &preferred);
  minimum_ = static_cast<uint32_t>(minimum);

  // The hash covers the fields just as they are sent. So they are written to exchanged_, which
  // must be empty until here, and its bytes become the body of the request.
  const bool isNewForm = pump.SupportsNewGroupExchange();
  if (isNewForm) exchanged_.PutUInt32(minimum_);
  exchanged_.PutUInt32(static_cast<uint32_t>(preferred));
  if (isNewForm) exchanged_.PutUInt32(kMaximum);

  const SSHPacketPointer request = SSHPacket::Message(isNewForm ? kGexRequest : kGexOldRequest);
  request->PutBytes(exchanged_.GetView());
  transport_.QueueTransportPacket(request);
}

void DiffieHellmanGroupExchange::AnswerRequest(uint8_t number, SSHPacket& packet) {
  // For an old request the bounds keep these values, so they rule out no size.
  uint32_t minimum = 0, preferred, maximum = std::numeric_limits<uint32_t>::max();
  const SSHPacket::Bytes request = packet.GetUnread();
  if (number == kGexRequest) packet.GetUInt32(&minimum);
  packet.GetUInt32(&preferred);
  if (number == kGexRequest) packet.GetUInt32(&maximum);
  // The hash takes only the bytes that were read, 12 for a new request and 4 for an old one. What
  // follows them in the packet stays out.
  exchanged_.PutBytes(request.first(request.size() - packet.GetRemaining()));
  if (minimum > preferred || preferred > maximum) return Refuse();

  CryptoPP::RandomNumberGenerator* rng = GetCryptoRng();
  if (!rng) return Fail(VReportMessageParams(msg::RandomSourceFailed));
  const GexModulus* modulus = ChooseGexModulus(minimum, preferred, maximum, *rng);
  if (!modulus) return Refuse();
  // From here on IsAgreeing is true, which lets OnMessage take kGexInit.
  SetAgreement(std::make_unique<DiffieHellmanImpl>(modulus->prime, modulus->generator));

  SSHPacket group;
  group.PutMPInt(modulus->prime);
  group.PutMPInt(modulus->generator);
  // The same bytes are hashed and sent, so the two can't differ.
  exchanged_.PutBytes(group.GetView());
  const SSHPacketPointer answer = SSHPacket::Message(kGexGroup);
  answer->PutBytes(group.GetView());
  transport_.QueueTransportPacket(answer);
}

void DiffieHellmanGroupExchange::TakeGroup(SSHPacket& packet) {
  CryptoPP::Integer prime, generator;
  packet.GetMPInt(&prime);
  packet.GetMPInt(&generator);
  const auto bits = static_cast<uint32_t>(prime.BitCount());
  // The chooser is told the size even if the group is refused below.
  if (const auto chooser = FindSizeChooser(transport_.GetPacketPump())) chooser->OnPrimeSize(bits);

  const bool isSizeWanted = bits >= minimum_ && bits <= kMaximum;
  // With a minimum of 2048, primes of 2048 through 8192 bits pass. A generator of 1 or p - 1 would
  // yield no more than two different values.
  if (!isSizeWanted || prime.IsEven() || generator <= 1 || generator >= prime - 1) return Refuse();
  // The group must stand in exchanged_ before SendPublicValue appends the client's value, and the
  // agreement must be set before that call uses it.
  exchanged_.PutMPInt(prime);
  exchanged_.PutMPInt(generator);
  SetAgreement(std::make_unique<DiffieHellmanImpl>(prime, generator));
  SendPublicValue(kGexInit);
}

}  // namespace SSH2
