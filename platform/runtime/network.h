/// The controller's network as a test sees it: clients that connect to the servers in it, user roles and interfaces.
///
///     auto client = plc.network().connect(4213);
///     client.send(request);
///     plc.run(20ms);
///     EXPECT_EQ(client.received(), answer);
#pragma once

#include "runtime/socket_layer.h"

#include <deque>
#include <limits>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace platform
{

/// One direction of a connection in memory.
struct Stream
{
    std::deque<std::string> segments; ///< a reader gets at most one at a time
    size_t room = std::numeric_limits<size_t>::max();
    bool closed = false; ///< by the one who writes
};

struct Connection
{
    Stream to_server;
    Stream to_client;
    bool reset = false;
};

/// The far end of a connection in memory.
class Client
{
public:
    explicit Client(std::shared_ptr<Connection> connection) : connection_(std::move(connection)) {}

    /// The server reads this as one segment.
    void send(std::string_view segment);
    /// Returns what has arrived since the last call.
    std::string received();
    /// From now on only so many bytes more get through, until the next call.
    void take(size_t bytes) { connection_->to_client.room = bytes; }
    void close() { connection_->to_server.closed = true; }
    void reset() { connection_->reset = true; }
    /// Returns whether the server has not closed the connection, and accepts the port at all.
    bool open() const { return !connection_->to_client.closed && !connection_->reset; }

private:
    std::shared_ptr<Connection> connection_;
};

class MemorySockets final : public SocketLayer
{
public:
    std::shared_ptr<Connection> connect_client(uint16_t port);
    /// "127.0.0.1:4213" for each socket that listens.
    std::vector<std::string> listening() const;

    int open() override;
    int allow_address_reuse(int fd) override;
    int bind(int fd, const SocketAddress& address) override;
    int connect(int fd, const SocketAddress& address) override;
    int listen(int fd, int backlog) override;
    int accept(int fd, SocketAddress& peer) override;
    int receive(int fd, void* buffer, int size) override;
    int send(int fd, const void* data, int size) override;
    int close(int fd) override;

private:
    struct Socket
    {
        SocketAddress address;
        bool listening = false;
        std::deque<std::shared_ptr<Connection>> waiting; ///< to be accepted
        std::shared_ptr<Connection> connection;
        bool is_client = false;
        Stream& in() const { return is_client ? connection->to_client : connection->to_server; }
        Stream& out() const { return is_client ? connection->to_server : connection->to_client; }
    };
    Socket* find(int fd);
    Socket* find_listener(uint16_t port);
    int add(Socket socket);

    std::map<int, Socket> sockets_;
    int last_fd_ = 0;
};

class Network
{
public:
    /// `on_host`: the controller's sockets are the host's, and there are no clients in memory.
    Network(bool on_host, uint16_t port_offset);

    Client connect(uint16_t port);
    std::vector<std::string> listening() const;
    void roles(const std::string& user, const std::string& role) { roles_.insert({user, role}); }
    void address(const std::string& interface_name, const std::string& text)
    {
        addresses_[interface_name] = text;
    }

    // For the platform's functions.
    SocketLayer& sockets() { return *sockets_; }
    bool has_role(const std::string& user, const std::string& role) const
    {
        return roles_.contains({user, role});
    }
    const std::string* find_address(const std::string& interface_name) const;
    /// One value for each task.
    int& last_error();

private:
    std::unique_ptr<SocketLayer> sockets_;
    MemorySockets* memory_ = nullptr; ///< the same, if it is in memory
    std::set<std::pair<std::string, std::string>> roles_;
    std::map<std::string, std::string> addresses_;
    std::map<std::string, int> last_errors_;
};

Network& network();

/// For a new controller.
void renew_network(bool on_host, uint16_t port_offset);

} // namespace platform
