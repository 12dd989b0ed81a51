/// Accepts display clients and serves each of them a little in every step. Messages end with NUL or a new line; they
/// are handed on when the last byte received is such an end, or when a great many have come without a pause.
#pragma once

#include "transport/client_listener.h"
#include "transport/socket.h"

#include <llvm/ADT/SmallVector.h>
#include <memory>

namespace vorta::View
{

class Server
{
public:
    Server(unsigned short port, IEventListener& listener);
    ~Server();

    /// One step, which never waits: at most one new connection, then the clients, as far as the time allows. Negative =
    /// there is no socket.
    int listen();

private:
    class Client;

    bool setUp_(unsigned short port);
    void accept_();
    void serveClients_();
    void removeOneThatHasEnded_();

    Tcp::Socket socket_;
    IEventListener& listener_;
    llvm::SmallVector<std::unique_ptr<Client>, 4> clients_;
    size_t next_ = 0; ///< of them: where the next step goes on
    bool setUpOk_;
};

} // namespace vorta::View
