/// The controller's sockets. No call waits, and none raises a signal. Addresses have 16 bytes: family 2 at byte 1, the
/// port at 2, the IP address at 4, both in network order.
#pragma once

namespace platform::socket_option
{
inline constexpr int non_blocking = 16;     ///< request of hxioctl
inline constexpr int socket_level = 0xFFFF; ///< level of hxsetsockopt
inline constexpr int reuse_address = 4;     ///< option of hxsetsockopt
} // namespace platform::socket_option

/// What `hxerrnoGet` returns after a call that has failed.
namespace platform::socket_error
{
inline constexpr int address_in_use = 48;
inline constexpr int other = 54;
inline constexpr int already_connected = 56;
inline constexpr int in_progress = 68;
inline constexpr int already_in_progress = 69;
inline constexpr int would_block = 70;
} // namespace platform::socket_error

extern "C" {

// All of these return -1 when they fail.
int hxsocket(int family, int type, int protocol);
int hxioctl(int fd, int request, int* value);
int hxsetsockopt(int fd, int level, int option, const void* value, int size);
int hxbind(int fd, const void* address, int size);
int hxconnect(int fd, const void* address, int size);
int hxlisten(int fd, int backlog);
/// Returns the socket of a new connection, which does not wait either.
int hxaccept(int fd, void* address, int* size);
/// Returns the number of bytes received, or 0 when the peer has closed the connection.
int hxrecv(int fd, void* buffer, int size, int flags);
int hxsend(int fd, const void* data, int size, int flags);
int hxclose(int fd);
/// Returns the number of the calling task's last failure.
int hxerrnoGet(void);

/// Writes the IP address of a network interface ("IF3") as text. Returns 0 when there is one.
int EthIpAddressGet(const char* interface_name, char* text, int size);

} // extern "C"
