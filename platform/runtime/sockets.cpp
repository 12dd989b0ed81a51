/*
 * Answers the controller's C socket calls through the current network, whose sockets are either in
 * memory or the host's own. A call first passes its steering point, where a test may make it fail,
 * and then goes to the socket layer; `answer` turns a negative result into -1 and a remembered
 * number. Addresses arrive and leave as 16 raw bytes, which are unpacked and packed here. Sockets,
 * interface addresses, user roles and last errors all hang on one network object, so renewing it
 * replaces them together.
 */
#include "sockets.h"

#include "runtime/host_sockets.h"
#include "runtime/network.h"
#include "runtime/platform_call.h"
#include "runtime/scheduler.h"
#include "user_roles.h"

#include <cstring>
#include <stdexcept>

using namespace platform;

namespace platform
{
namespace
{

constexpr int address_size = 16;

std::unique_ptr<Network>& current()
{
    // The pointer is allocated and never freed, so the network outlives the static destructors at
    // exit. Until the first renewal it is one with sockets in memory.
    static auto& instance = *new std::unique_ptr<Network>(std::make_unique<Network>(false, 0));
    return instance;
}

/// As the platform's functions answer: -1, and the number is kept for `hxerrnoGet`.
int answer(int result)
{
    if (result >= 0)
        return result;
    // A layer result of -9 is kept as 9 and the caller sees -1. Zero and positive results, such as
    // descriptors and byte counts, pass through unchanged and leave the kept number alone.
    network().last_error() = -result;
    return -1;
}

SocketAddress read_address(const void* address)
{
    // Port and IP lie in network byte order, whatever the order of the host: port bytes 0x1F 0x90
    // give 8080, and IP bytes 127, 0, 0, 1 give 0x7F000001. Bytes 0 and 1 are not looked at. The
    // caller must have checked that all 16 bytes are there.
    const auto* bytes = static_cast<const uint8_t*>(address);
    return {uint32_t(bytes[4]) << 24 | uint32_t(bytes[5]) << 16 | uint32_t(bytes[6]) << 8 | bytes[7],
            uint16_t(bytes[2] << 8 | bytes[3])};
}

void write_address(const SocketAddress& address, void* to)
{
    // The eight bytes without a value here become 0, so the caller's whole address is overwritten.
    const uint8_t bytes[address_size] = {0,
                                         2,
                                         uint8_t(address.port >> 8),
                                         uint8_t(address.port),
                                         uint8_t(address.ip >> 24),
                                         uint8_t(address.ip >> 16),
                                         uint8_t(address.ip >> 8),
                                         uint8_t(address.ip)};
    std::memcpy(to, bytes, sizeof bytes);
}

} // namespace

Network::Network(bool on_host, uint16_t port_offset)
{
    if (on_host) {
        sockets_ = std::make_unique<HostSockets>(port_offset);
    } else {
        auto sockets = std::make_unique<MemorySockets>();
        // `sockets_` owns the object; `memory_` only borrows it for the calls that the general
        // layer lacks. It must be taken before the move empties `sockets`.
        memory_ = sockets.get();
        sockets_ = std::move(sockets);
    }
}

Client Network::connect(uint16_t port)
{
    if (!memory_)
        throw std::logic_error("this controller has the host's sockets: connect to its port there");
    return Client(memory_->connect_client(port));
}

std::vector<std::string> Network::listening() const
{
    return memory_ ? memory_->listening() : std::vector<std::string>();
}

const std::string* Network::find_address(const std::string& interface_name) const
{
    const auto address = addresses_.find(interface_name);
    // The pointer leads into the map, so it must not be kept across a renewal of the network.
    return address == addresses_.end() ? nullptr : &address->second;
}

// The number is kept per task, so a failure in one task does not disturb what another one reads. A
// task without a failure so far reads 0.
int& Network::last_error() { return last_errors_[current_task_name()]; }

Network& network() { return *current(); }

void renew_network(bool on_host, uint16_t port_offset)
{
    // The new network is complete before the old one is destroyed. References that `network()`
    // gave out before end here.
    current() = std::make_unique<Network>(on_host, port_offset);
}

} // namespace platform

// A steered failure's status is the error number.
#define SOCKET_CALL(name) PLATFORM_CALL_ELSE(name, return answer(-int(steered_status)))

int hxsocket(int, int, int)
{
    // A steered status of 5 makes the call return -1 and leaves 5 for `hxerrnoGet`, just as a
    // failure of the layer would.
    SOCKET_CALL(hxsocket);
    return answer(network().sockets().open());
}

int hxioctl(int, int, int*)
{
    SOCKET_CALL(hxioctl);
    return 0; // sockets never wait here
}

int hxsetsockopt(int fd, int level, int option, const void*, int)
{
    SOCKET_CALL(hxsetsockopt);
    // Address reuse is the one option that is known; any other fails instead of being silently
    // ignored.
    if (level != socket_option::socket_level || option != socket_option::reuse_address)
        return answer(-socket_error::other);
    return answer(network().sockets().allow_address_reuse(fd));
}

int hxbind(int fd, const void* address, int size)
{
    SOCKET_CALL(hxbind);
    // The address is only read when the size is exactly 16, so a shorter buffer is never overrun.
    return answer(size == address_size ? network().sockets().bind(fd, read_address(address))
                                       : -socket_error::other);
}

int hxconnect(int fd, const void* address, int size)
{
    SOCKET_CALL(hxconnect);
    return answer(size == address_size ? network().sockets().connect(fd, read_address(address))
                                       : -socket_error::other);
}

int hxlisten(int fd, int backlog)
{
    SOCKET_CALL(hxlisten);
    return answer(network().sockets().listen(fd, backlog));
}

int hxaccept(int fd, void* address, int* size)
{
    SOCKET_CALL(hxaccept);
    // Checked before accepting, because a connection taken from the layer could not be handed back
    // if its address had no room.
    if (!address || !size || *size < address_size)
        return answer(-socket_error::other);
    SocketAddress peer;
    const int accepted = answer(network().sockets().accept(fd, peer));
    // After a failure the caller's address and size stay as they were.
    if (accepted >= 0) {
        write_address(peer, address);
        *size = address_size;
    }
    return accepted;
}

int hxrecv(int fd, void* buffer, int size, int)
{
    SOCKET_CALL(hxrecv);
    return answer(network().sockets().receive(fd, buffer, size));
}

int hxsend(int fd, const void* data, int size, int)
{
    SOCKET_CALL(hxsend);
    return answer(network().sockets().send(fd, data, size));
}

int hxclose(int fd)
{
    SOCKET_CALL(hxclose);
    return answer(network().sockets().close(fd));
}

int hxerrnoGet()
{
    PLATFORM_CALL(hxerrnoGet);
    // Neither a successful call nor this reading clears the number, so it only means something
    // right after a call that returned -1.
    return network().last_error();
}

int EthIpAddressGet(const char* interface_name, char* text, int size)
{
    PLATFORM_CALL(EthIpAddressGet);
    const std::string* address = network().find_address(interface_name);
    if (!address || int(address->size()) >= size)
        return int(status::no_such_object);
    std::memcpy(text, address->c_str(), address->size() + 1);
    return 0;
}

void HxUserHasRole(UserRoleRequest* request)
{
    // A steered failure looks like a user without the role, as the request has no other way to
    // report it.
    PLATFORM_CALL_ELSE(HxUserHasRole, request->answer = 0; return );
    // The fields may be filled to the last byte without a terminator, so the length is limited.
    // The reference keeps the array type, without which `sizeof` would give the size of a pointer.
    const auto text = [](const auto& field) { return std::string(field, strnlen(field, sizeof field)); };
    request->answer = network().has_role(text(request->user), text(request->role));
}
