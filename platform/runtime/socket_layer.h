/// What lies behind the controller's sockets: connections in memory, which tests steer byte by byte, or the host's own.
#pragma once

#include "sockets.h"

#include <cstdint>

namespace platform
{

struct SocketAddress
{
    uint32_t ip = 0; ///< 127.0.0.1 is 0x7F000001
    uint16_t port = 0;
};

/// No call waits. Failures are negative: minus one of the numbers of `socket_error`.
class SocketLayer
{
public:
    virtual ~SocketLayer() = default;
    virtual int open() = 0; ///< returns a descriptor, like `accept`
    virtual int allow_address_reuse(int fd) = 0;
    virtual int bind(int fd, const SocketAddress& address) = 0;
    virtual int connect(int fd, const SocketAddress& address) = 0;
    virtual int listen(int fd, int backlog) = 0;
    virtual int accept(int fd, SocketAddress& peer) = 0;
    virtual int receive(int fd, void* buffer, int size) = 0;
    virtual int send(int fd, const void* data, int size) = 0;
    virtual int close(int fd) = 0;
};

} // namespace platform
