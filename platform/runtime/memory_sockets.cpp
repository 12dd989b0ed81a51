/*
 * Plays a network inside the process: descriptors are keys into sockets_, and both ends of a
 * connection share one Connection with a stream of segments for each direction. Connecting puts
 * the Connection into the listener's queue, accept wraps the oldest one in a new socket, and send
 * and receive then add and take segments. Calls return at once; failures are negative socket_error
 * values, would_block among them.
 */
#include "runtime/network.h"

#include <algorithm>
#include <cstring>

namespace platform
{
namespace
{

constexpr SocketAddress client_address{0x7F000001, 50000};

std::string text_of(const SocketAddress& address)
{
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8)
        text += std::to_string(address.ip >> shift & 0xFF) + (shift ? "." : ":");
    return text + std::to_string(address.port);
}

} // namespace

void Client::send(std::string_view segment) { connection_->to_server.segments.emplace_back(segment); }

std::string Client::received()
{
    std::string text;
    for (const std::string& segment : connection_->to_client.segments)
        text += segment;
    // Emptied after reading, so the next call returns just what has arrived since.
    connection_->to_client.segments.clear();
    return text;
}

MemorySockets::Socket* MemorySockets::find(int fd)
{
    const auto socket = sockets_.find(fd);
    return socket == sockets_.end() ? nullptr : &socket->second;
}

MemorySockets::Socket* MemorySockets::find_listener(uint16_t port)
{
    for (auto& [fd, socket] : sockets_)
        if (socket.listening && socket.address.port == port)
            return &socket;
    return nullptr;
}

int MemorySockets::add(Socket socket)
{
    // Counts up before use and does not go back on close, so a stale descriptor cannot hit a newer
    // socket.
    sockets_[++last_fd_] = std::move(socket);
    return last_fd_;
}

std::shared_ptr<Connection> MemorySockets::connect_client(uint16_t port)
{
    auto connection = std::make_shared<Connection>();
    if (Socket* listener = find_listener(port))
        listener->waiting.push_back(connection);
    else
        connection->reset = true;
    return connection;
}

std::vector<std::string> MemorySockets::listening() const
{
    std::vector<std::string> addresses;
    for (const auto& [fd, socket] : sockets_)
        if (socket.listening)
            addresses.push_back(text_of(socket.address));
    return addresses;
}

int MemorySockets::open() { return add({}); }

int MemorySockets::allow_address_reuse(int fd) { return find(fd) ? 0 : -socket_error::other; }

int MemorySockets::bind(int fd, const SocketAddress& address)
{
    // Compares ports alone, so the same port on two addresses collides. Sockets that hold a
    // connection don't count, and neither does fd itself, which may be bound again.
    const bool in_use = std::any_of(sockets_.begin(), sockets_.end(), [&](const auto& other) {
        return other.first != fd && other.second.address.port == address.port && !other.second.connection;
    });
    if (in_use)
        return -socket_error::address_in_use;
    Socket* socket = find(fd);
    if (!socket)
        return -socket_error::other;
    socket->address = address;
    return 0;
}

int MemorySockets::connect(int fd, const SocketAddress& address)
{
    Socket* socket = find(fd);
    if (!socket)
        return -socket_error::other;
    if (socket->connection)
        return -socket_error::already_connected;
    // Succeeds as soon as the connection is queued, before anybody accepts it; a reset at this
    // point means that nobody listens on the port. The ip is not looked at.
    const auto connection = connect_client(address.port);
    if (connection->reset)
        return -socket_error::other;
    socket->connection = connection;
    socket->is_client = true;
    return 0;
}

int MemorySockets::listen(int fd, int)
{
    Socket* socket = find(fd);
    // A port of 0 counts as not bound, so bind has to come before listen.
    if (!socket || !socket->address.port)
        return -socket_error::other;
    socket->listening = true;
    return 0;
}

int MemorySockets::accept(int fd, SocketAddress& peer)
{
    Socket* socket = find(fd);
    if (!socket || !socket->listening)
        return -socket_error::other;
    if (socket->waiting.empty())
        return -socket_error::would_block;
    Socket accepted;
    accepted.connection = socket->waiting.front();
    socket->waiting.pop_front();
    peer = client_address;
    return add(std::move(accepted));
}

int MemorySockets::receive(int fd, void* buffer, int size)
{
    Socket* socket = find(fd);
    if (!socket || !socket->connection || socket->connection->reset)
        return -socket_error::other;
    Stream& in = socket->in();
    // Segments still queued are delivered before the end shows: 0 is returned once the stream is
    // both empty and closed.
    if (in.segments.empty())
        return in.closed ? 0 : -socket_error::would_block;
    std::string& segment = in.segments.front();
    // One call takes from one segment at most, even if more are queued. A segment of 10 bytes read
    // with a size of 4 arrives as 4, 4 and 2.
    const size_t count = std::min(segment.size(), size_t(size));
    std::memcpy(buffer, segment.data(), count);
    segment.erase(0, count);
    if (segment.empty())
        in.segments.pop_front();
    return int(count);
}

int MemorySockets::send(int fd, const void* data, int size)
{
    Socket* socket = find(fd);
    if (!socket || !socket->connection || socket->connection->reset || socket->in().closed)
        return -socket_error::other;
    Stream& out = socket->out();
    // Room bounds what is taken: with room for 5, sending 8 returns 5, and the next call returns
    // would_block.
    const size_t count = std::min(out.room, size_t(size));
    if (count == 0 && size > 0)
        return -socket_error::would_block;
    // The largest size_t stands for unlimited room and must stay as it is; subtracting would turn
    // it into a real limit.
    if (out.room != std::numeric_limits<size_t>::max())
        out.room -= count;
    out.segments.emplace_back(static_cast<const char*>(data), count);
    return int(count);
}

int MemorySockets::close(int fd)
{
    Socket* socket = find(fd);
    if (!socket)
        return -socket_error::other;
    // Marks just the outgoing stream as closed and leaves its segments, so what was sent before
    // can still be read.
    if (socket->connection)
        socket->out().closed = true;
    // Connections that nobody accepted would otherwise look open for good to those who made them.
    for (const auto& connection : socket->waiting)
        connection->reset = true;
    sockets_.erase(fd);
    return 0;
}

} // namespace platform
