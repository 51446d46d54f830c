// Messages that a relay forwards from another device, which shares its receiver.
#pragma once

#include "ApplicationOptionsManager.h"
#include "GnssData.h"

namespace plom {

enum class MessageType { GnssData, GnssAntenna };
PLOM_DESCRIBE_ENUM(MessageType, GnssData, GnssAntenna)

struct IGnssMessage {
  virtual ~IGnssMessage() = default;
  plom::MessageType MessageType = plom::MessageType::GnssData;
};
struct GnssDataMessage : IGnssMessage {
  plom::GnssData GnssData;
};
struct AntennaPositionOffsetMessage : IGnssMessage {
  AntennaPositionOffsetMessage() { MessageType = plom::MessageType::GnssAntenna; }
  plom::AntennaPositionOffset AntennaPositionOffset;
};

class IMessageDispatcher {
 public:
  virtual ~IMessageDispatcher() = default;
  virtual void DispatchMessage(const IGnssMessage* message) = 0;
};

// Raises an event with the antenna's offset from the device that shares the receiver. Ignores other messages.
class GnssBridgeMessagesDispatcher : public IMessageDispatcher {
 public:
  AntennaPositionOffsetEvent AnntenaPositionOffsetEvent;

  void DispatchMessage(const IGnssMessage* message) override {
    if (const auto* antennaMessage = dynamic_cast<const AntennaPositionOffsetMessage*>(message))
      AnntenaPositionOffsetEvent.Invoke(antennaMessage->AntennaPositionOffset);
  }
};

}  // namespace plom
