// The controller's sockets: in memory, where a test plays the client, and those of the host.

#include "bench/controller.h"
#include "sockets.h"

#include <array>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

using namespace bench;
using namespace platform;

namespace
{

using Address = std::array<uint8_t, 16>;

// Byte 1 is the address family, then come the port with the high byte first and 127.0.0.1. Port
// 4213 is 0x1075 and gives the bytes 0x10 and 0x75.
Address local_address(uint16_t port) { return {0, 2, uint8_t(port >> 8), uint8_t(port), 127, 0, 0, 1}; }

int listen_at(uint16_t port)
{
    const int fd = hxsocket(2, 1, 6);
    const Address address = local_address(port);
    EXPECT_EQ(hxbind(fd, address.data(), sizeof address), 0);
    EXPECT_EQ(hxlisten(fd, 4), 0);
    return fd;
}

// Does not wait: without a pending client the result is -1 and the error is would_block.
int accept_at(int listener)
{
    Address peer{};
    int size = sizeof peer;
    return hxaccept(listener, peer.data(), &size);
}

// An empty text means that the peer has closed; a failure gives the error number instead.
std::string receive(int fd)
{
    char text[100];
    const int length = hxrecv(fd, text, sizeof text, 0);
    return length < 0 ? "error " + std::to_string(hxerrnoGet()) : std::string(text, length);
}

TEST(SocketsInMemory, LetATestPlayTheClient)
{
    Controller plc;
    EXPECT_FALSE(plc.network().connect(4213).open()); // nobody listens
    const int listener = listen_at(4213);
    EXPECT_EQ(plc.network().listening(), std::vector<std::string>{"127.0.0.1:4213"});
    EXPECT_EQ(accept_at(listener), -1);
    EXPECT_EQ(hxerrnoGet(), socket_error::would_block);

    Client client = plc.network().connect(4213);
    const int server = accept_at(listener);
    ASSERT_GE(server, 0);
    client.send("one ");
    client.send("two");
    // In memory each send of the client arrives as a piece of its own, even if both were waiting.
    EXPECT_EQ(receive(server), "one ");
    EXPECT_EQ(receive(server), "two");
    EXPECT_EQ(receive(server), "error 70");

    // The client has room for five bytes, so the send of seven is cut short and the caller must
    // send "67" again. Until there is room again, a send fails with would_block.
    client.take(5);
    EXPECT_EQ(hxsend(server, "1234567", 7, 0), 5);
    EXPECT_EQ(hxsend(server, "67", 2, 0), -1);
    EXPECT_EQ(hxerrnoGet(), socket_error::would_block);
    client.take(100);
    EXPECT_EQ(hxsend(server, "67", 2, 0), 2);
    EXPECT_EQ(client.received(), "1234567");

    client.send("last");
    client.close();
    // What was sent before the close is still delivered, and the end shows after it. The client
    // counts as open until the server closes its side too.
    EXPECT_EQ(receive(server), "last");
    EXPECT_EQ(receive(server), "");
    EXPECT_TRUE(client.open());
    hxclose(server);
    EXPECT_FALSE(client.open());

    Client broken = plc.network().connect(4213);
    broken.reset();
    // The reset client can still be accepted; the error appears at the first receive.
    EXPECT_EQ(receive(accept_at(listener)), "error 54");
    plc.fail("hxsend", socket_error::would_block);
    EXPECT_EQ(hxsend(server, "x", 1, 0), -1);
    EXPECT_EQ(hxerrnoGet(), socket_error::would_block);
}

TEST(HostSockets, ServeClientsFromOutside)
{
    // Test programs run side by side: each has ports of its own.
    const auto offset = uint16_t(20'000 + getpid() % 20'000);
    // The offset lies between 20,000 and 39,999, so port 4213 becomes at most 44,212 on the host.
    Controller plc({.host_network = true, .port_offset = offset});
    const int listener = listen_at(4213);
    const int second = hxsocket(2, 1, 6);
    const Address inside = local_address(4213);
    EXPECT_EQ(hxbind(second, inside.data(), sizeof inside), -1);
    EXPECT_EQ(hxerrnoGet(), socket_error::address_in_use);

    // Binding adds the offset but connecting does not, so the client must name the shifted port.
    const Address outside = local_address(uint16_t(4213 + offset));
    const int client = hxsocket(2, 1, 6);
    hxconnect(client, outside.data(), sizeof outside); // may still be in progress
    const int server = accept_at(listener);
    ASSERT_GE(server, 0);
    int sends_at_once = 0;
    socklen_t size = sizeof sends_at_once;
    // Asks the host directly, as the controller's descriptor is also the host's. The option must
    // already be set on the accepted socket.
    getsockopt(server, IPPROTO_TCP, TCP_NODELAY, &sends_at_once, &size);
    EXPECT_TRUE(sends_at_once);
    EXPECT_EQ(receive(server), "error 70"); // does not wait
    EXPECT_EQ(hxsend(client, "hello", 5, 0), 5);
    EXPECT_EQ(receive(server), "hello");
    hxclose(client);
    EXPECT_EQ(receive(server), "");
}

} // namespace
