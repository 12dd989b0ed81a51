/// A TCP socket that never waits.
#pragma once

#include <cstdint>
#include <utility>

namespace vorta::Tcp
{

struct HX_IN_ADDR
{
    uint8_t part[4]; ///< in the order in which they are written
};

namespace address_status
{
inline constexpr long missing = static_cast<long>(0x80000005);
inline constexpr long invalid = static_cast<long>(0x80000008);
} // namespace address_status

/// Reads "10.1.2.3". Missing parts are 0 ("10.1" is 10.1.0.0), the empty text is the address 0.
long readAddress(const char* text, HX_IN_ADDR* address);

class Socket
{
public:
    enum class BindingType
    {
        any,   ///< reachable on all addresses
        local, ///< only from the controller itself; a simulated one takes the address of its network interface
    };
    enum class ConnectResult
    {
        connected,
        in_progress,
        failed,
    };

    Socket() = default;
    Socket(Socket&& other) noexcept : descriptor_(std::exchange(other.descriptor_, none)) {}
    Socket& operator=(Socket&&) = delete;
    ~Socket() { close(); }

    bool create(int protocol, int type, int family);
    bool setBlockingMode(bool blocking);
    /// Returns false also when the address is in use: the socket must not listen then.
    bool bindLocalPort(unsigned short port, BindingType binding);
    bool listen(int backlog);
    /// Returns a new connection; not open when nobody waits for one.
    Socket accept();
    bool isOpen() const { return descriptor_ != none; }
    ConnectResult connect(const char* address, unsigned short port);
    bool send(const char* data, unsigned long length, unsigned long& sent, int flags);
    int receive(char* buffer, unsigned long length, int flags);
    bool close();

    int lastError() const { return lastError_; }

private:
    bool succeeded_(int answer);

    static constexpr int none = -1;
    int descriptor_ = none;
    int lastError_ = 0;
};

} // namespace vorta::Tcp
