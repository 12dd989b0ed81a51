/// The host's sockets, for machines that run in real time.
#pragma once

#include "runtime/socket_layer.h"

#include <set>

namespace platform
{

class HostSockets final : public SocketLayer
{
public:
    /// The offset is added to every port that is bound: several controllers can then run side by side.
    explicit HostSockets(uint16_t port_offset) : port_offset_(port_offset) {}
    ~HostSockets() override;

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
    int keep(int fd);

    uint16_t port_offset_;
    std::set<int> open_; ///< those that a module has left open end with the controller
};

} // namespace platform
