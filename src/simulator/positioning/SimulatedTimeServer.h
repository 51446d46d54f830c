// A network time server on this computer. It returns the true time, not that of the simulated phone's clock.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>

namespace plom {

class SimulatedTimeServer {
 public:
  explicit SimulatedTimeServer(std::uint16_t port = 0);  // 0: any free port. Throws std::runtime_error if it is in use
  ~SimulatedTimeServer();

  std::uint16_t Port() const { return _port; }
  void SetSecondsAhead(double seconds) { _secondsAhead = seconds; }  // reported time minus true time
  void SetSynchronised(bool isSynchronised) { _isSynchronised = isSynchronised; }

 private:
  void AnswerRequests(std::stop_token stop) const;

  int _socket;
  std::uint16_t _port = 0;
  std::atomic<double> _secondsAhead{0};
  std::atomic<bool> _isSynchronised{true};
  std::jthread _thread;
};

}  // namespace plom
