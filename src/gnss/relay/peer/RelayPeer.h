// A relay on this machine that shares one receiver, to test consumers.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "RelayProtocol.h"

namespace plom {

class RelayPeer {
 public:
  explicit RelayPeer(std::uint16_t port = 0);  // 0: any free port. std::runtime_error if the port is in use
  ~RelayPeer();                                // closes all connections

  std::uint16_t Port() const;
  void SendToConsumers(const std::string& text);   // sends the text to all consumers, in a data frame
  void SendRaw(const std::string& bytes);          // sends the bytes to all consumers, without a frame
  void CloseConnections();                         // new connections are still accepted
  std::vector<ConnectConsumer> Consumers() const;  // all that have connected since the start

 private:
  struct State;
  const std::unique_ptr<State> _state;
};

}  // namespace plom
