// An HTTP server whose connections are as bad as a street's: slow in both directions, or gone right before an answer.
#pragma once

#include <arpa/inet.h>
#include <httplib.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <condition_variable>
#include <mutex>

namespace plom {

// What all connections together may carry.
class BandwidthLimit {
 public:
  void SetBytesPerSecond(double rate) {
    const std::lock_guard lock(_mutex);
    _bytesPerSecond = rate;
    // Without this, bytes would still queue behind turns that were reserved at the old rate.
    _freeAt = {};
    _changed.notify_all();
  }
  // How many of these bytes pass now, after waiting for their turn.
  std::size_t Pass(std::size_t bytes) {
    // Small portions let connections take turns. At 100000 bytes per second at most 1 + 2000 bytes
    // pass at once; the 1 keeps a very low rate from rounding down to no bytes.
    constexpr double PORTION_SECONDS = 0.02;
    std::unique_lock lock(_mutex);
    if (_bytesPerSecond <= 0) return bytes;
    bytes = std::min(bytes, 1 + static_cast<std::size_t>(_bytesPerSecond * PORTION_SECONDS));
    const std::chrono::duration<double> taken(static_cast<double>(bytes) / _bytesPerSecond);
    // Each caller reserves its time behind the earlier ones before it waits, as the wait releases
    // the mutex. Idle time is not saved up, because a past _freeAt counts as now.
    _freeAt = std::max(_freeAt, Time::clock::now()) + std::chrono::duration_cast<Time::duration>(taken);
    const double rate = _bytesPerSecond;
    // Time(...) copies the deadline, since other threads move _freeAt during the wait. A changed
    // rate ends the wait early.
    _changed.wait_until(lock, Time(_freeAt), [&] { return _bytesPerSecond != rate; });
    return bytes;
  }

 private:
  using Time = std::chrono::steady_clock::time_point;
  std::mutex _mutex;
  std::condition_variable _changed;
  double _bytesPerSecond = 0;  // 0: as many as come
  Time _freeAt;
};

// Owns the socket and closes it at the end. It must be created and destroyed on the same thread,
// because Current() is separate for each thread.
class RoughConnection : public httplib::Stream {
 public:
  RoughConnection(int socket, BandwidthLimit& line, int timeoutMilliseconds)
      : _socket(socket), _line(line), _timeoutMilliseconds(timeoutMilliseconds) {
    Current() = this;
  }
  ~RoughConnection() override {
    Current() = nullptr;
    shutdown(_socket, SHUT_RDWR);
    close(_socket);
  }

  // The one whose request this thread answers.
  static RoughConnection*& Current() {
    static thread_local RoughConnection* current = nullptr;
    return current;
  }
  // The socket is shut down but not closed before the destructor, so its number cannot pass to
  // another connection meanwhile.
  void Break() {
    _isBroken = true;
    shutdown(_socket, SHUT_RDWR);
  }

  // Bytes already in _read come first, as poll knows nothing of them.
  bool HasMore(int milliseconds) const { return _begin < _end || IsReady(POLLIN, milliseconds); }
  bool is_readable() const override { return HasMore(_timeoutMilliseconds); }
  bool is_writable() const override { return !_isBroken && IsReady(POLLOUT, _timeoutMilliseconds); }

  ssize_t read(char* bytes, std::size_t size) override {
    if (_begin == _end) {
      if (!is_readable()) return -1;
      const ssize_t count = recv(_socket, _read.data(), _line.Pass(_read.size()), 0);
      if (count <= 0) return count;
      _begin = 0;
      _end = static_cast<std::size_t>(count);
    }
    const std::size_t count = std::min(size, _end - _begin);
    std::copy_n(_read.begin() + static_cast<std::ptrdiff_t>(_begin), count, bytes);
    _begin += count;
    return static_cast<ssize_t>(count);
  }
  // May send fewer bytes than given, so the caller must go on with the rest. MSG_NOSIGNAL turns a
  // lost peer into an error instead of a signal that could end the process.
  ssize_t write(const char* bytes, std::size_t size) override {
    return is_writable() ? send(_socket, bytes, _line.Pass(size), MSG_NOSIGNAL) : -1;
  }

  void get_remote_ip_and_port(std::string& ip, int& port) const override { Describe(&getpeername, ip, port); }
  void get_local_ip_and_port(std::string& ip, int& port) const override { Describe(&getsockname, ip, port); }
  socket_t socket() const override { return _socket; }

 private:
  bool IsReady(short event, int milliseconds) const {
    pollfd socket{_socket, event, 0};
    return poll(&socket, 1, milliseconds) > 0;
  }
  void Describe(int (*ask)(int, sockaddr*, socklen_t*), std::string& ip, int& port) const {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    if (ask(_socket, reinterpret_cast<sockaddr*>(&address), &size) != 0) return;
    ip = inet_ntoa(address.sin_addr);
    port = ntohs(address.sin_port);
  }

  const int _socket;
  BandwidthLimit& _line;
  const int _timeoutMilliseconds;
  std::array<char, 16384> _read;
  // The bytes from _begin up to _end are received but not yet handed out; if both are equal, the
  // next read refills the buffer.
  std::size_t _begin = 0, _end = 0;
  bool _isBroken = false;
};

class RoughHttpServer : public httplib::Server {
 public:
  BandwidthLimit Line;

 private:
  bool process_and_close_socket(socket_t socket) override {
    RoughConnection connection(socket, Line, static_cast<int>(read_timeout_sec_ * 1000));
    bool isOver = false, isWell = true;
    // IsAskedAgain stands last because it waits. In the last allowed round, left == 1 asks for the
    // connection to be closed.
    for (std::size_t left = keep_alive_max_count_; isWell && !isOver && left > 0 && IsAskedAgain(connection); --left)
      isWell = process_request(connection, left == 1, isOver, nullptr);
    return isWell;
  }
  bool IsAskedAgain(const RoughConnection& connection) const {
    constexpr int SLICE = 10;  // milliseconds, as the server may end meanwhile
    for (int waited = 0; waited <= keep_alive_timeout_sec_ * 1000; waited += SLICE) {
      if (svr_sock_ == INVALID_SOCKET) return false;
      if (connection.HasMore(SLICE)) return true;
    }
    return false;
  }
};

}  // namespace plom
