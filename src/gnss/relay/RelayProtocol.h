// The frames by which a relay sends a receiver's data over TCP, from the producer to the consumers. A frame consists of
// its length in 4 bytes (little-endian, of the whole frame), a byte for its type, and the content.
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
// The content of a frame. Its index in this variant is the frame's type.
using ProtocolMessage = std::variant<ConnectProducer, ConnectConsumer, DataContent, ConsumerList>;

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
ProtocolMessage DeserializeMessage(std::string_view frame);  // the frame must be complete

// Assembles frames from the parts of a received stream.
class FrameReader {
 public:
  void Add(std::string_view bytes) { _receivedBytes += bytes; }
  // Returns the message of the next complete frame, or empty if more bytes are needed. Throws ProtocolError if the
  // frame is invalid: then the rest of the stream is useless.
  std::optional<ProtocolMessage> ReadNextMessage();

 private:
  std::string _receivedBytes;
  std::size_t _readByteCount = 0;
};

}  // namespace plom
