#include "RelayProtocol.h"

#include "Text.h"

namespace plom {
namespace {

constexpr std::size_t LENGTH_BYTES = 4, HEADER_BYTES = 5;
constexpr std::int32_t MAX_FRAME_BYTES = 65535;

std::string JoinEncoded(const std::vector<std::string>& texts) {
  std::vector<std::string> encoded;
  for (const std::string& text : texts) encoded.push_back(ToBase64(text));
  return Join(encoded, ",");
}

std::vector<std::string> SplitEncoded(std::string_view content) {
  std::vector<std::string> texts = Split(content, ',');
  try {
    for (std::string& text : texts) text = FromBase64(text);
  } catch (const std::invalid_argument&) {
    throw ProtocolError(ProtocolFault::IncorrectMessageFormat);
  }
  return texts;
}

std::vector<std::string> ReadParameters(std::string_view content, std::size_t count) {
  std::vector<std::string> texts = SplitEncoded(content);
  if (texts.size() != count) throw ProtocolError(ProtocolFault::WrongConsumerConnectParameters);
  return texts;
}

std::string ContentOf(const ConnectProducer& message) { return JoinEncoded({message.BridgeId, message.DeviceName}); }
std::string ContentOf(const ConnectConsumer& message) {
  return JoinEncoded({message.BridgeId, message.DeviceName, message.AccessToken});
}
std::string ContentOf(const DataContent& message) { return message.Bytes; }
std::string ContentOf(const ConsumerList& message) { return JoinEncoded(message.DeviceNames); }

}  // namespace

std::string SerializeMessage(const ProtocolMessage& message) {
  const std::string content = std::visit([](const auto& kind) { return ContentOf(kind); }, message);
  auto length = static_cast<std::uint32_t>(content.size() + HEADER_BYTES);
  std::string frame;
  for (std::size_t i = 0; i < LENGTH_BYTES; ++i, length >>= 8) frame += static_cast<char>(length & 0xff);
  return frame + static_cast<char>(message.index()) + content;
}

ProtocolMessage DeserializeMessage(std::string_view frame) {
  if (frame.size() < HEADER_BYTES) throw ProtocolError(ProtocolFault::IncorrectMessageFormat);
  const std::string_view content = frame.substr(HEADER_BYTES);
  switch (static_cast<unsigned char>(frame[LENGTH_BYTES])) {
    case 0: {
      const auto texts = ReadParameters(content, 2);
      return ConnectProducer{texts[0], texts[1]};
    }
    case 1: {
      const auto texts = ReadParameters(content, 3);
      return ConnectConsumer{texts[0], texts[1], texts[2]};
    }
    case 2: return DataContent{std::string(content)};
    case 3: return content.empty() ? ConsumerList() : ConsumerList{SplitEncoded(content)};
    default: throw ProtocolError(ProtocolFault::UnknownMessageType);
  }
}

std::optional<ProtocolMessage> FrameReader::Next() {
  const std::string_view remaining = std::string_view(_receivedBytes).substr(_readByteCount);
  std::uint32_t bits = 0;
  if (remaining.size() >= LENGTH_BYTES)
    for (std::size_t i = LENGTH_BYTES; i-- > 0;) bits = bits << 8 | static_cast<unsigned char>(remaining[i]);
  const auto length = static_cast<std::int32_t>(bits);
  if (length < 0) throw ProtocolError(ProtocolFault::NegativeMessageSize);
  if (length > MAX_FRAME_BYTES) throw ProtocolError(ProtocolFault::ToBigMessageSize);
  if (remaining.size() < LENGTH_BYTES || remaining.size() < static_cast<std::size_t>(length)) {
    _receivedBytes.erase(0, std::exchange(_readByteCount, 0));
    return {};
  }
  _readByteCount += static_cast<std::size_t>(length);
  return DeserializeMessage(remaining.substr(0, static_cast<std::size_t>(length)));
}

}  // namespace plom
