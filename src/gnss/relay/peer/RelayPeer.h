// A relay on this machine that shares one receiver, to test consumers.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "RelayProtocol.h"

namespace plom {

class RelayPeer {
 public:
  explicit RelayPeer(std::uint16_t port = 0);  // 0: any free port. std::runtime_error if it is in use
  ~RelayPeer();                                // closes all connections

  std::uint16_t Port() const;
  void SendToConsumers(const std::string& text);   // in a data frame
  void SendRaw(const std::string& bytes);          // without a frame, to all consumers
  void CloseConnections();                         // new ones are accepted
  std::vector<ConnectConsumer> Consumers() const;  // all since the start

 private:
  struct State;
  const std::unique_ptr<State> _state;
};

}  // namespace plom
