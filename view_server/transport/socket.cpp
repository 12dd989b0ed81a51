/*
 * Wraps the controller's socket calls and turns their answers into a bool or a ConnectResult. A
 * server needs create(), setBlockingMode(false), bindLocalPort() and listen() in this order, and
 * then calls accept() in each step. The reason for a failed call is kept in lastError_, which most
 * calls leave alone when they succeed, so it is to be read only after a failure.
 */
#include "transport/socket.h"

#include "runtime/runtime_queries.h"
#include "sockets.h"

namespace vorta::Tcp
{
namespace
{

constexpr uint8_t address_family = 2;

struct SocketAddress
{
    uint8_t length = 0;
    uint8_t family = address_family;
    uint8_t port[2];
    HX_IN_ADDR ip = {};
    uint8_t zero[8] = {};

    // The high byte goes first, as the network expects: 8080 is 0x1F90 and becomes 0x1F, 0x90.
    explicit SocketAddress(unsigned short number) : port{uint8_t(number >> 8), uint8_t(number)} {}
};
// The socket calls get this structure as raw bytes together with its size, so padding would shift
// the fields.
static_assert(sizeof(SocketAddress) == 16);

/// A real controller serves itself only, a simulated one the network that it stands in.
HX_IN_ADDR localAddress()
{
    const char* text = "127.0.0.1";
    char found[30] = "";
    // IF3 is asked only when IF103 gives no address; without either the loopback address stays.
    if (KQ::Core::IsHxSim() && (EthIpAddressGet("IF103", found, sizeof found) == 0 ||
                                EthIpAddressGet("IF3", found, sizeof found) == 0))
        text = found;
    HX_IN_ADDR address = {};
    readAddress(text, &address);
    return address;
}

} // namespace

long readAddress(const char* text, HX_IN_ADDR* address)
{
    if (!text)
        return address_status::missing;
    constexpr unsigned highest_part = 255;
    HX_IN_ADDR read = {};
    unsigned part = 0;
    for (int at = 0;; ++text) {
        if (*text >= '0' && *text <= '9') {
            // Checked after each digit, so the number can't overflow: "256" fails at the 6. An
            // empty part counts as 0, which makes "1..2" 1.0.2.0.
            part = part * 10 + unsigned(*text - '0');
            if (part > highest_part)
                return address_status::invalid;
        } else if (*text == '.' || *text == '\0') {
            read.part[at++] = static_cast<uint8_t>(part);
            part = 0;
            if (*text == '\0')
                break;
            // A dot after the fourth part would let the next one be written past the array.
            if (at == 4)
                return address_status::invalid;
        } else {
            return address_status::invalid;
        }
    }
    // Written only when the whole text is valid; with a null address the text is merely checked.
    if (address)
        *address = read;
    return 0;
}

bool Socket::succeeded_(int answer)
{
    if (answer != -1)
        return true;
    lastError_ = hxerrnoGet();
    return false;
}

bool Socket::create(int protocol, int type, int family)
{
    descriptor_ = hxsocket(family, type, protocol);
    return succeeded_(descriptor_);
}

bool Socket::setBlockingMode(bool blocking)
{
    int non_blocking = !blocking;
    lastError_ = hxioctl(descriptor_, platform::socket_option::non_blocking, &non_blocking);
    return lastError_ == 0;
}

bool Socket::bindLocalPort(unsigned short port, BindingType binding)
{
    // Lets the port be bound again after a restart while old connections still linger on it.
    const int on = 1;
    if (!succeeded_(hxsetsockopt(descriptor_, platform::socket_option::socket_level,
                                 platform::socket_option::reuse_address, &on, sizeof on)))
        return false;
    SocketAddress address(port);
    if (binding == BindingType::local)
        address.ip = localAddress();
    return succeeded_(hxbind(descriptor_, &address, sizeof address));
}

bool Socket::listen(int backlog) { return succeeded_(hxlisten(descriptor_, backlog)); }

Socket Socket::accept()
{
    SocketAddress peer(0);
    int length = sizeof peer;
    Socket connection;
    connection.descriptor_ = hxaccept(descriptor_, &peer, &length);
    // The error is noted in the listening socket, not in the one returned.
    succeeded_(connection.descriptor_);
    return connection;
}

Socket::ConnectResult Socket::connect(const char* text, unsigned short port)
{
    SocketAddress address(port);
    if (!text || !*text || readAddress(text, &address.ip) != 0)
        return ConnectResult::failed;
    const int answer = hxconnect(descriptor_, &address, sizeof address);
    lastError_ = hxerrnoGet();
    if (answer == 0)
        return ConnectResult::connected;
    switch (lastError_) {
    case platform::socket_error::in_progress:
    case platform::socket_error::already_in_progress:
    case platform::socket_error::would_block: return ConnectResult::in_progress;
    // Reached when the caller asks again after in_progress and the connection has been made
    // meanwhile.
    case platform::socket_error::already_connected: return ConnectResult::connected;
    default: return ConnectResult::failed;
    }
}

bool Socket::send(const char* data, unsigned long length, unsigned long& sent, int flags)
{
    const int answer = hxsend(descriptor_, data, static_cast<int>(length), flags);
    const bool done = succeeded_(answer);
    // May be less than the length; the caller sends the rest later.
    sent = done ? static_cast<unsigned long>(answer) : 0;
    return done;
}

int Socket::receive(char* buffer, unsigned long length, int flags)
{
    const int answer = hxrecv(descriptor_, buffer, static_cast<int>(length), flags);
    // -1 is passed on with the reason in lastError_; 0 means that the peer has closed the
    // connection.
    succeeded_(answer);
    return answer;
}

bool Socket::close()
{
    // A descriptor that could not be closed is kept, so isOpen() stays true.
    if (descriptor_ == none || !succeeded_(hxclose(descriptor_)))
        return false;
    descriptor_ = none;
    return true;
}

} // namespace vorta::Tcp
