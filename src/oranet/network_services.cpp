#include "tervak/oranet/network_services.h"

#include "tervak/crypto/random.h"
#include "tervak/oranet/packet_stream.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

constexpr uint32_t kMagic = 0xDEADBEEF, kVersion = 0x17A00000;
enum : uint16_t { svAuthentication = 1, svEncryption = 2, svIntegrity = 3, svSupervisor = 4 };
enum : uint16_t { ftBytes = 1, ftByte = 2, ftInt2 = 3, ftVersion = 5, ftStatus = 6 };

void Put(Bytes& into, uint64_t value, int width) {
  for (int shift = 8 * width - 8; shift >= 0; shift -= 8)
    into.push_back(static_cast<uint8_t>(value >> shift));
}

void Field(Bytes& into, uint16_t type, const Bytes& data) {
  Put(into, data.size(), 2);
  Put(into, type, 2);
  into.insert(into.end(), data.begin(), data.end());
}

void Service(Bytes& into, uint16_t kind, uint16_t fields) {
  Put(into, kind, 2);
  Put(into, fields, 2);
  Put(into, 0, 4);
  Put(into, 4, 2);
  Put(into, ftVersion, 2);
  Put(into, kVersion, 4);
}

struct TReader {
  std::span<const uint8_t> Rest;
  std::span<const uint8_t> Take(size_t count) {
    if (Rest.size() < count) ThrowProtocolError(u"its services end too early");
    const auto taken = Rest.first(count);
    Rest = Rest.subspan(count);
    return taken;
  }
  uint32_t Number(size_t width) {
    uint32_t value = 0;
    for (const uint8_t b : Take(width)) value = value << 8 | b;
    return value;
  }
};

[[noreturn]] void Required(int code, uint16_t service) {
  const char16_t* what = service == svEncryption       ? u"encryption"
                         : service == svIntegrity      ? u"checksums"
                         : service == svAuthentication ? u"an authentication service"
                                                       : u"network services";
  throw TNetError(code,
                  Format(u"ORA-%.5d: The server requires %s, which this client does not offer", code, what));
}

}  // namespace

Bytes ServicesRequest() {
  Bytes services;
  Service(services, svSupervisor, 3);
  Field(services, ftBytes, RandomBytes(8));  // identity of the connection
  Bytes order;
  Put(order, kMagic, 4);
  Put(order, 3, 2);
  Put(order, 4, 4);
  for (const int service : {4, 1, 2, 3}) Put(order, service, 2);
  Field(services, ftBytes, order);
  Service(services, svAuthentication, 3);
  Field(services, ftInt2, {0xE0, 0xE1});
  Field(services, ftStatus, {0xFC, 0xFF});
  for (const uint16_t kind : {svEncryption, svIntegrity}) {
    Service(services, kind, 2);
    Field(services, ftBytes, {0});  // the only algorithm on offer is none
  }

  Bytes request;
  Put(request, kMagic, 4);
  Put(request, services.size() + 13, 2);
  Put(request, kVersion, 4);
  Put(request, 4, 2);
  Put(request, 0, 1);
  request.insert(request.end(), services.begin(), services.end());
  return request;
}

size_t ServicesLength(std::span<const uint8_t> begin) {
  TReader reader{begin};
  if (reader.Number(4) != kMagic) ThrowProtocolError(u"it does not take part in the exchange of services");
  return reader.Number(2);
}

void CheckServicesAnswer(std::span<const uint8_t> answer) {
  TReader reader{answer};
  reader.Take(10);
  const uint32_t services = reader.Number(2);
  if (reader.Number(1) != 0) Required(12660, 0);
  for (uint32_t i = 0; i < services; ++i) {
    const auto kind = static_cast<uint16_t>(reader.Number(2));
    const uint32_t fields = reader.Number(2);
    if (const uint32_t error = reader.Number(4)) Required(static_cast<int>(error), kind);
    for (uint32_t f = 0; f < fields; ++f) {
      const uint32_t length = reader.Number(2);
      const uint32_t type = reader.Number(2);
      const auto data = reader.Take(length);
      const bool algorithm = (kind == svEncryption || kind == svIntegrity) && type == ftByte;
      if (algorithm && !data.empty() && data[0] != 0) Required(12660, kind);
    }
  }
}

}  // namespace tervak
