/*
 * Turns messages into frames and a stream of bytes back into messages. SerializeMessage() puts the
 * length and the type before the content, which a ContentOf() overload supplies. In the other
 * direction, FrameReader cuts a frame out of the collected bytes by its length and hands it to
 * DeserializeMessage(). Invalid input ends in a ProtocolError.
 */
#include "RelayProtocol.h"

#include "Text.h"

namespace plom {
namespace {

// The header is the length and one type byte, so the type is at index 4 and the content starts at
// index 5.
constexpr std::size_t LENGTH_BYTES = 4, HEADER_BYTES = 5;
// Includes the header, so FrameReader rejects a frame with more than 65,530 bytes of content.
constexpr std::int32_t MAX_FRAME_BYTES = 65535;

// Base64 has no comma, so the texts can be separated again whatever they contain. For example, "a"
// and "b" give "YQ==,Yg==".
std::string JoinAsBase64(const std::vector<std::string>& texts) {
  std::vector<std::string> encodedTexts;
  for (const std::string& text : texts) encodedTexts.push_back(ToBase64(text));
  return Join(encodedTexts, ",");
}

std::vector<std::string> SplitBase64(std::string_view content) {
  std::vector<std::string> texts = Split(content, ',');
  try {
    for (std::string& text : texts) text = FromBase64(text);
  } catch (const std::invalid_argument&) {
    throw ProtocolError(ProtocolFault::IncorrectMessageFormat);
  }
  return texts;
}

std::vector<std::string> ReadConnectParameters(std::string_view content, std::size_t count) {
  std::vector<std::string> texts = SplitBase64(content);
  if (texts.size() != count) throw ProtocolError(ProtocolFault::WrongConsumerConnectParameters);
  return texts;
}

std::string ContentOf(const ConnectProducer& message) { return JoinAsBase64({message.BridgeId, message.DeviceName}); }
std::string ContentOf(const ConnectConsumer& message) {
  return JoinAsBase64({message.BridgeId, message.DeviceName, message.AccessToken});
}
std::string ContentOf(const DataContent& message) { return message.Bytes; }
std::string ContentOf(const ConsumerList& message) { return JoinAsBase64(message.DeviceNames); }

}  // namespace

std::string SerializeMessage(const ProtocolMessage& message) {
  const std::string content = std::visit([](const auto& typedMessage) { return ContentOf(typedMessage); }, message);
  auto frameLength = static_cast<std::uint32_t>(content.size() + HEADER_BYTES);
  std::string frame;
  // Lowest byte first. For example, the data "abc" has the length 3 + 5 = 8, so its frame is 08 00
  // 00 00 02 61 62 63 in hexadecimal.
  for (std::size_t i = 0; i < LENGTH_BYTES; ++i, frameLength >>= 8) frame += static_cast<char>(frameLength & 0xff);
  return frame + static_cast<char>(message.index()) + content;
}

ProtocolMessage DeserializeMessage(std::string_view frame) {
  if (frame.size() < HEADER_BYTES) throw ProtocolError(ProtocolFault::IncorrectMessageFormat);
  const std::string_view content = frame.substr(HEADER_BYTES);
  // These numbers must match the order of the types in ProtocolMessage, because SerializeMessage()
  // writes the variant's index.
  switch (static_cast<unsigned char>(frame[LENGTH_BYTES])) {
    case 0: {
      const auto texts = ReadConnectParameters(content, 2);
      return ConnectProducer{texts[0], texts[1]};
    }
    case 1: {
      const auto texts = ReadConnectParameters(content, 3);
      return ConnectConsumer{texts[0], texts[1], texts[2]};
    }
    case 2: return DataContent{std::string(content)};
    // A list with a single empty name also has empty content, so it is read as an empty list.
    case 3: return content.empty() ? ConsumerList() : ConsumerList{SplitBase64(content)};
    default: throw ProtocolError(ProtocolFault::UnknownMessageType);
  }
}

std::optional<ProtocolMessage> FrameReader::ReadNextMessage() {
  const std::string_view remainingBytes = std::string_view(_receivedBytes).substr(_readByteCount);
  std::uint32_t lengthBits = 0;
  if (remainingBytes.size() >= LENGTH_BYTES)
    for (std::size_t i = LENGTH_BYTES; i-- > 0;)
      lengthBits = lengthBits << 8 | static_cast<unsigned char>(remainingBytes[i]);
  // As a signed number, a length with the highest bit set is negative: FF FF FF FF gives -1. With
  // fewer than 4 bytes, the length stays 0 and passes both checks.
  const auto frameLength = static_cast<std::int32_t>(lengthBits);
  if (frameLength < 0) throw ProtocolError(ProtocolFault::NegativeMessageSize);
  if (frameLength > MAX_FRAME_BYTES) throw ProtocolError(ProtocolFault::ToBigMessageSize);
  if (remainingBytes.size() < LENGTH_BYTES || remainingBytes.size() < static_cast<std::size_t>(frameLength)) {
    // Used frames are erased only here, once for all of them. After frames of 8 and 10 bytes, the
    // count is 18, and the next call without a complete frame removes these 18 bytes. The view is
    // invalid afterwards.
    _receivedBytes.erase(0, std::exchange(_readByteCount, 0));
    return {};
  }
  _readByteCount += static_cast<std::size_t>(frameLength);
  return DeserializeMessage(remainingBytes.substr(0, static_cast<std::size_t>(frameLength)));
}

}  // namespace plom
