// A relay on this machine that shares one receiver, for trials of those who listen to it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "RelayProtocol.h"

namespace plom {

class RelayPeer {
 public:
  explicit RelayPeer(std::uint16_t port = 0);  // 0: any free one. std::runtime_error when it is taken
  ~RelayPeer();                                // cuts all connections

  std::uint16_t Port() const;
  void Share(const std::string& text);          // a data frame to everyone who has joined
  void SendRaw(const std::string& bytes);       // to them, as it is
  void Cut();                                   // all connections; new ones are welcome
  std::vector<ConnectConsumer> Joined() const;  // everyone since the start

 private:
  struct State;
  const std::unique_ptr<State> _state;
};

}  // namespace plom
