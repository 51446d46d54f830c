/*
 * Runs a small relay on the local machine, which sends the texts given to it to the connected
 * consumers. One thread polls the listening socket and the clients, accepts connections and reads
 * frames. A ConnectConsumer message makes a client a consumer and is recorded. The public methods
 * work on the same lists as this thread, so both sides lock the mutex.
 */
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
    FrameReader ReceivedFrames;
    bool IsConsumer = false;
  };

  // Port 0 lets the system choose a free port, which getsockname() then puts into the address.
  explicit State(std::uint16_t port) : ListeningSocket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const int isEnabled = 1;
    // Lets the port be bound again while old connections on it are still in the TIME_WAIT state.
    setsockopt(ListeningSocket, SOL_SOCKET, SO_REUSEADDR, &isEnabled, sizeof isEnabled);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    socklen_t addressSize = sizeof address;
    auto* const genericAddress = reinterpret_cast<sockaddr*>(&address);
    if (ListeningSocket < 0 || bind(ListeningSocket, genericAddress, addressSize) != 0 ||
        listen(ListeningSocket, 8) != 0 || getsockname(ListeningSocket, genericAddress, &addressSize) != 0) {
      // The destructor does not run if the constructor throws, so the socket must be closed here.
      if (ListeningSocket >= 0) close(ListeningSocket);
      throw std::runtime_error("The relay's port is taken.");
    }
    Port = ntohs(address.sin_port);
    // Started last, because the thread uses the other members at once.
    Thread = std::jthread([this](std::stop_token stop) {
      while (!stop.stop_requested()) AcceptAndReceive();
    });
  }
  ~State() {
    // The thread must have ended before the sockets are closed, because it polls them without the
    // lock. It notices the stop after at most one poll of about 5 ms.
    Thread.request_stop();
    Thread.join();
    CloseConnections();
    close(ListeningSocket);
  }

  void AcceptAndReceive() {
    constexpr int POLL_TIMEOUT_MS = 5;
    std::vector<pollfd> polledSockets{{ListeningSocket, POLLIN, 0}};
    {
      // The sockets are copied, so that the lock is not held during poll() and other threads can
      // send meanwhile.
      const std::lock_guard lock(Mutex);
      for (const Client& client : Clients) polledSockets.push_back({client.Socket, POLLIN, 0});
    }
    if (poll(polledSockets.data(), polledSockets.size(), POLL_TIMEOUT_MS) <= 0) return;
    const std::lock_guard lock(Mutex);
    if (polledSockets.front().revents) Clients.push_back({accept(ListeningSocket, nullptr, nullptr), {}});
    // Index 0 is the listening socket. A client accepted just now is not in this list and is read
    // on the next pass.
    for (std::size_t i = 1; i < polledSockets.size(); ++i)
      if (polledSockets[i].revents) ReceiveFrom(polledSockets[i].fd);
  }

  // The caller must hold the mutex.
  void ReceiveFrom(int socket) {
    const auto client = std::ranges::find(Clients, socket, &Client::Socket);
    if (client == Clients.end()) return;  // the connection is already closed
    std::array<char, 4096> bytes{};
    const ssize_t byteCount = recv(socket, bytes.data(), bytes.size(), 0);
    try {
      // Zero bytes mean that the client closed the connection, and a negative count is an error.
      // Both take the same way out as a ProtocolError: the client is closed and removed.
      if (byteCount <= 0) throw std::runtime_error("It has gone.");
      client->ReceivedFrames.Add({bytes.data(), static_cast<std::size_t>(byteCount)});
      // Messages of other types are read and dropped. An incomplete frame stays in the reader
      // until more bytes arrive.
      while (const auto message = client->ReceivedFrames.ReadNextMessage())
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
  // The relay keeps listening, so clients can connect again. The recorded consumers are kept.
  void CloseConnections() {
    const std::lock_guard lock(Mutex);
    for (const Client& client : Clients) close(client.Socket);
    Clients.clear();
  }

  const int ListeningSocket;
  std::uint16_t Port = 0;
  mutable std::mutex Mutex;
  std::vector<Client> Clients;
  std::vector<ConnectConsumer> Consumers;
  std::jthread Thread;
};

RelayPeer::RelayPeer(std::uint16_t port) : _state(std::make_unique<State>(port)) {}
// Defined here because the unique_ptr needs the complete State to delete it.
RelayPeer::~RelayPeer() = default;
std::uint16_t RelayPeer::Port() const { return _state->Port; }
void RelayPeer::SendToConsumers(const std::string& text) { _state->Send(SerializeMessage(DataContent{text})); }
// Adds no header, so the bytes may also be part of a frame or an invalid one.
void RelayPeer::SendRaw(const std::string& bytes) { _state->Send(bytes); }
void RelayPeer::CloseConnections() { _state->CloseConnections(); }

std::vector<ConnectConsumer> RelayPeer::Consumers() const {
  const std::lock_guard lock(_state->Mutex);
  return _state->Consumers;
}

}  // namespace plom
