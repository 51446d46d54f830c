#include "RelayPeer.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <mutex>
#include <thread>

namespace plom {

struct RelayPeer::State {
  struct Client {
    int Socket;
    FrameReader Frames;
    bool IsConsumer = false;
  };

  explicit State(std::uint16_t port) : Listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const int yes = 1;
    setsockopt(Listener, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    socklen_t size = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    if (Listener < 0 || bind(Listener, any, size) != 0 || listen(Listener, 8) != 0 ||
        getsockname(Listener, any, &size) != 0) {
      if (Listener >= 0) close(Listener);
      throw std::runtime_error("The relay's port is taken.");
    }
    Port = ntohs(address.sin_port);
    Thread = std::jthread([this](std::stop_token stop) {
      while (!stop.stop_requested()) Serve();
    });
  }
  ~State() {
    Thread.request_stop();
    Thread.join();
    CloseConnections();
    close(Listener);
  }

  void Serve() {
    constexpr int POLL_TIMEOUT_MS = 5;
    std::vector<pollfd> polled{{Listener, POLLIN, 0}};
    {
      const std::lock_guard lock(Mutex);
      for (const Client& client : Clients) polled.push_back({client.Socket, POLLIN, 0});
    }
    if (poll(polled.data(), polled.size(), POLL_TIMEOUT_MS) <= 0) return;
    const std::lock_guard lock(Mutex);
    if (polled.front().revents) Clients.push_back({accept(Listener, nullptr, nullptr), {}});
    for (std::size_t i = 1; i < polled.size(); ++i)
      if (polled[i].revents) Read(polled[i].fd);
  }

  void Read(int socket) {
    const auto client = std::ranges::find(Clients, socket, &Client::Socket);
    if (client == Clients.end()) return;  // the connection is already closed
    std::array<char, 4096> bytes{};
    const ssize_t count = recv(socket, bytes.data(), bytes.size(), 0);
    try {
      if (count <= 0) throw std::runtime_error("It has gone.");
      client->Frames.Add({bytes.data(), static_cast<std::size_t>(count)});
      while (const auto message = client->Frames.Next())
        if (const auto* consumer = std::get_if<ConnectConsumer>(&*message)) {
          client->IsConsumer = true;
          Consumers.push_back(*consumer);
        }
    } catch (const std::runtime_error&) {
      close(socket);
      Clients.erase(client);
    }
  }

  void Send(std::string_view bytes) {
    const std::lock_guard lock(Mutex);
    for (const Client& client : Clients)
      if (client.IsConsumer) send(client.Socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
  }
  void CloseConnections() {
    const std::lock_guard lock(Mutex);
    for (const Client& client : Clients) close(client.Socket);
    Clients.clear();
  }

  const int Listener;
  std::uint16_t Port = 0;
  mutable std::mutex Mutex;
  std::vector<Client> Clients;
  std::vector<ConnectConsumer> Consumers;
  std::jthread Thread;
};

RelayPeer::RelayPeer(std::uint16_t port) : _state(std::make_unique<State>(port)) {}
RelayPeer::~RelayPeer() = default;
std::uint16_t RelayPeer::Port() const { return _state->Port; }
void RelayPeer::SendToConsumers(const std::string& text) { _state->Send(SerializeMessage(DataContent{text})); }
void RelayPeer::SendRaw(const std::string& bytes) { _state->Send(bytes); }
void RelayPeer::CloseConnections() { _state->CloseConnections(); }

std::vector<ConnectConsumer> RelayPeer::Consumers() const {
  const std::lock_guard lock(_state->Mutex);
  return _state->Consumers;
}

}  // namespace plom
