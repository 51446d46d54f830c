// A TCP connection with callbacks on the main thread.
#pragma once

#include <mutex>
#include <string>
#include <thread>

#include "CallbackGate.h"
#include "Describe.h"

namespace plom {

enum class SocketError {
  Other = -1,
  OperationAborted = 995,
  NetworkUnreachable = 10051,
  ConnectionAborted = 10053,
  ConnectionReset = 10054,
  Shutdown = 10058,
  TimedOut = 10060,
  ConnectionRefused = 10061,
  HostUnreachable = 10065
};
PLOM_DESCRIBE_ENUM(SocketError, Other, OperationAborted, NetworkUnreachable, ConnectionAborted, ConnectionReset,
                   Shutdown, TimedOut, ConnectionRefused, HostUnreachable)

class TcpClient {
 public:
  struct Callbacks {
    std::function<void()> OnConnected;
    std::function<void(const std::string& bytes)> OnReceived;
    std::function<void(SocketError error)> OnLost;  // the connection was lost, or not made; no other callback follows
  };
  // Starts to connect. After the client is destroyed, no callback is called.
  TcpClient(std::string address, std::uint16_t port, const Callbacks& callbacks);

  void Send(std::string_view bytes) const { _outgoingBuffer->Add(bytes); }  // sends the bytes now, or after connecting

 private:
  class OutgoingBuffer {
   public:
    void Add(std::string_view bytes) {
      const std::lock_guard lock(_mutex);
      _pendingBytes += bytes;
    }
    std::string TakePendingBytes() {
      const std::lock_guard lock(_mutex);
      return std::exchange(_pendingBytes, {});
    }

   private:
    std::mutex _mutex;
    std::string _pendingBytes;
  };

  const CallbackGate _callbackGate;
  const std::shared_ptr<OutgoingBuffer> _outgoingBuffer = std::make_shared<OutgoingBuffer>();
  const std::jthread _thread;
};

}  // namespace plom
