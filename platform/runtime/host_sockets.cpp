/*
 * Passes socket calls on to the host as non-blocking IPv4 TCP. Results go through answer, which
 * must follow the host call directly while errno still belongs to it. Descriptors from open and
 * accept are recorded by keep, dropped by close, and closed by the destructor if still there.
 */
#include "runtime/host_sockets.h"

#include <cerrno>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace platform
{
namespace
{

// SocketAddress is in host byte order, the host wants network order. With offset 10000, port 102
// is bound as 10102.
sockaddr_in to_host(const SocketAddress& address, uint16_t port_offset)
{
    sockaddr_in host{};
    host.sin_family = AF_INET;
    host.sin_addr.s_addr = htonl(address.ip);
    host.sin_port = htons(uint16_t(address.port + port_offset));
    return host;
}

int answer(ssize_t result)
{
    if (result >= 0)
        return int(result);
    switch (errno) {
    case EAGAIN: return -socket_error::would_block;
    case EADDRINUSE: return -socket_error::address_in_use;
    case EISCONN: return -socket_error::already_connected;
    case EINPROGRESS: return -socket_error::in_progress;
    case EALREADY: return -socket_error::already_in_progress;
    default: return -socket_error::other;
    }
}

} // namespace

HostSockets::~HostSockets()
{
    for (const int fd : open_)
        ::close(fd);
}

int HostSockets::keep(int fd)
{
    if (fd >= 0) {
        open_.insert(fd);
        // Else the host holds a short answer back until the one before it has been acknowledged, some 40 ms.
        const int on = 1;
        ::setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    return answer(fd);
}

int HostSockets::open()
{
    return keep(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP));
}

int HostSockets::allow_address_reuse(int fd)
{
    const int on = 1;
    return answer(::setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on));
}

int HostSockets::bind(int fd, const SocketAddress& address)
{
    const sockaddr_in host = to_host(address, port_offset_);
    return answer(::bind(fd, reinterpret_cast<const sockaddr*>(&host), sizeof host));
}

int HostSockets::connect(int fd, const SocketAddress& address)
{
    // The offset shifts only ports bound here; a peer's port is used as given.
    const sockaddr_in host = to_host(address, 0);
    return answer(::connect(fd, reinterpret_cast<const sockaddr*>(&host), sizeof host));
}

int HostSockets::listen(int fd, int backlog) { return answer(::listen(fd, backlog)); }

int HostSockets::accept(int fd, SocketAddress& peer)
{
    sockaddr_in host{};
    socklen_t size = sizeof host;
    // The flags are given again because on Linux an accepted socket does not inherit them from the
    // listening one.
    const int accepted =
        keep(::accept4(fd, reinterpret_cast<sockaddr*>(&host), &size, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (accepted >= 0)
        peer = {ntohl(host.sin_addr.s_addr), ntohs(host.sin_port)};
    return accepted;
}

int HostSockets::receive(int fd, void* buffer, int size)
{
    return answer(::recv(fd, buffer, size_t(size), 0));
}

int HostSockets::send(int fd, const void* data, int size)
{
    // Without MSG_NOSIGNAL, sending on a connection the peer has closed would raise SIGPIPE and by
    // default end the program.
    return answer(::send(fd, data, size_t(size), MSG_NOSIGNAL));
}

int HostSockets::close(int fd)
{
    // Forgotten before closing, because the host may give the number to another file and the
    // destructor must not close that.
    open_.erase(fd);
    return answer(::close(fd));
}

} // namespace platform
