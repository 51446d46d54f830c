// The frames in which a relay passes a receiver's output over TCP from its producer to its consumers: the length of the
// whole frame in 4 bytes, the lowest first, a byte for the kind, then the content.
#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "Describe.h"

namespace plom {

struct ConnectProducer {
  std::string BridgeId, DeviceName;
  bool operator==(const ConnectProducer&) const = default;
};
struct ConnectConsumer {
  std::string BridgeId, DeviceName, AccessToken;
  bool operator==(const ConnectConsumer&) const = default;
};
struct DataContent {
  std::string Bytes;
  bool operator==(const DataContent&) const = default;
};
struct ConsumerList {
  std::vector<std::string> DeviceNames;
  bool operator==(const ConsumerList&) const = default;
};
using ProtocolMessage = std::variant<ConnectProducer, ConnectConsumer, DataContent, ConsumerList>;  // by their kinds

enum class ProtocolFault {
  NegativeMessageSize,
  ToBigMessageSize,  // more than 65,535 bytes
  IncorrectMessageFormat,
  UnknownMessageType,
  WrongConsumerConnectParameters
};
PLOM_DESCRIBE_ENUM(ProtocolFault, NegativeMessageSize, ToBigMessageSize, IncorrectMessageFormat, UnknownMessageType,
                   WrongConsumerConnectParameters)

struct ProtocolError : std::runtime_error {
  explicit ProtocolError(ProtocolFault fault) : std::runtime_error(ToText(fault)), Fault(fault) {}
  const ProtocolFault Fault;
};

std::string SerializeMessage(const ProtocolMessage& message);
ProtocolMessage DeserializeMessage(std::string_view frame);  // a whole one

// Puts the frames of a stream together, however it is cut.
class FrameReader {
 public:
  void Add(std::string_view bytes) { _bytes += bytes; }
  // The next whole frame, or nothing yet. After a ProtocolError the rest of the stream cannot be understood.
  std::optional<ProtocolMessage> Next();

 private:
  std::string _bytes;
  std::size_t _read = 0;
};

}  // namespace plom
