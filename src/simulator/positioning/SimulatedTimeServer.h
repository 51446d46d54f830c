// A network time server on this machine that tells the true time, whatever the simulated phone's clock says.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>

namespace plom {

class SimulatedTimeServer {
 public:
  explicit SimulatedTimeServer(std::uint16_t port = 0);  // 0: any free one. std::runtime_error when it is taken
  ~SimulatedTimeServer();

  std::uint16_t Port() const { return _port; }
  void SetAhead(double seconds) { _aheadSeconds = seconds; }  // of the true time
  void SetSynchronised(bool isSynchronised) { _isSynchronised = isSynchronised; }

 private:
  void Serve(std::stop_token stop) const;

  int _socket;
  std::uint16_t _port = 0;
  std::atomic<double> _aheadSeconds{0};
  std::atomic<bool> _isSynchronised{true};
  std::jthread _thread;
};

}  // namespace plom
