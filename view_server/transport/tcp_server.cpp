#include "transport/tcp_server.h"

#include "sockets.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace vorta::View
{
namespace
{

constexpr int protocol_tcp = 6;
constexpr int type_stream = 1;
constexpr int family_ipv4 = 2;
constexpr int waiting_connections = 4;

// What one client may take of the step that all share.
constexpr unsigned long received_at_once = 5000;
constexpr unsigned long received_in_a_step = 128 * 1024;
/// Without an end of a message: such a client is dropped.
constexpr unsigned long longest_message = 1024 * 1024;

bool isMessageEnd(char byte) { return byte == '\0' || byte == '\n'; }

/// Returns the number of bytes up to the last end of a message. Where messages end with NUL, a new line may stand in the
/// middle of one.
unsigned long lengthOfWholeMessages(BufferRef received)
{
    const llvm::StringRef bytes(received.data, received.length);
    const size_t end = bytes.rfind(bytes.contains('\0') ? '\0' : '\n');
    return end == llvm::StringRef::npos ? 0 : end + 1;
}

} // namespace

class Server::Client
{
public:
    Client(Tcp::Socket connection, IEventListener& owner)
        : socket_(std::move(connection)), listener_(owner.onClientConnect())
    {}

    IClientListener* listener() const { return listener_; }
    /// The client's turn in a step.
    void handle(const StepTime& step);
    bool hasEnded() const { return hasEnded_; }

private:
    bool serve_(const StepTime& step);
    bool receive_();
    bool answerMessages_(const StepTime& step);
    bool sendUnrequested_(const StepTime& step);
    bool send_();

    Tcp::Socket socket_;
    SendBuffer sendBuffer_{received_at_once};
    SendBuffer receiveBuffer_{received_at_once};
    IClientListener* listener_; ///< made when everything else is there
    /// The bytes of the receive buffer that are being handed on; 0 while it is being filled.
    unsigned long complete_ = 0;
    unsigned long handled_ = 0; ///< of those
    BufferRef pending_;         ///< answered and not yet sent
    bool sendFailed_ = false;
    bool requestsFirst_ = false; ///< what came unasked has filled the connection
    bool hasEnded_ = false;
};

void Server::Client::handle(const StepTime& step)
{
    try {
        hasEnded_ = hasEnded_ || !serve_(step);
    } catch (const std::bad_alloc&) {
        hasEnded_ = true; // there is not enough memory for what it wants
    }
}

/// No new output is made while earlier output waits. What comes unasked has its chance before requests take all the time,
/// and requests have theirs when it is more than the client can read: they may be the ones to end it.
bool Server::Client::serve_(const StepTime& step)
{
    if (complete_ == 0 && !receive_())
        return false;
    if (send_() && (std::exchange(requestsFirst_, false) || sendUnrequested_(step)) &&
        (complete_ == 0 || answerMessages_(step)) && sendUnrequested_(step))
        return true;
    // As long as a message waits nothing is read, so only sending can tell that the peer has gone.
    return !(sendFailed_ && complete_ != 0);
}

bool Server::Client::receive_()
{
    for (unsigned long received = 0; received < received_in_a_step;) {
        const BufferRef space = receiveBuffer_.get(received_at_once);
        const int count = socket_.receive(space.data, space.length, 0);
        if (count == 0 || (count < 0 && socket_.lastError() != platform::socket_error::would_block))
            return false;
        if (count > 0) {
            receiveBuffer_.push(static_cast<unsigned long>(count));
            received += static_cast<unsigned long>(count);
        }
        const BufferRef all = receiveBuffer_.data();
        const bool mayGoOn = count > 0 && static_cast<unsigned long>(count) == space.length;
        if (!mayGoOn && !all.empty() && isMessageEnd(all.data[all.length - 1])) {
            complete_ = all.length;
            return true;
        }
        if (all.length > longest_message) { // many messages in a row, or one without an end
            complete_ = lengthOfWholeMessages(all);
            return complete_ != 0;
        }
        if (count < 0)
            return true;
    }
    return true;
}

bool Server::Client::answerMessages_(const StepTime& step)
{
    const BufferRef all = receiveBuffer_.data();
    BufferRef messages{all.data + handled_, complete_ - handled_};
    pending_ = listener_->onData(messages, sendBuffer_, step);
    handled_ = complete_ - messages.length;
    if (messages.empty()) {
        std::memmove(all.data, all.data + complete_, all.length - complete_); // the start of the next message
        receiveBuffer_.revert(complete_);
        handled_ = 0;
        complete_ = 0;
    }
    return send_();
}

bool Server::Client::sendUnrequested_(const StepTime& step)
{
    do {
        pending_ = listener_->onCyclic(sendBuffer_, step);
        if (pending_.empty()) {
            sendBuffer_.clear();
            return true;
        }
    } while (send_());
    requestsFirst_ = true;
    return false;
}

/// Returns true when nothing waits any more.
bool Server::Client::send_()
{
    while (!pending_.empty()) {
        unsigned long sent = 0;
        const bool done = socket_.send(pending_.data, pending_.length, sent, 0);
        sendFailed_ = !done && socket_.lastError() != platform::socket_error::would_block;
        if (sent == 0)
            return false;
        pending_.data += sent;
        pending_.length -= sent;
    }
    sendBuffer_.clear();
    return true;
}

Server::Server(unsigned short port, IEventListener& listener) : listener_(listener), setUpOk_(setUp_(port)) {}

Server::~Server()
{
    for (const auto& client : clients_)
        listener_.onClientDisconnect(client->listener());
}

bool Server::setUp_(unsigned short port)
{
    // A socket that listens without being bound would get any port, on all interfaces.
    return socket_.create(protocol_tcp, type_stream, family_ipv4) && socket_.setBlockingMode(false) &&
           socket_.bindLocalPort(port, Tcp::Socket::BindingType::local) &&
           socket_.listen(waiting_connections);
}

int Server::listen()
{
    if (!setUpOk_)
        return -1;
    try {
        accept_();
        serveClients_();
    } catch (const std::bad_alloc&) {
        // Clients come and go again when there is memory.
    }
    return 0;
}

void Server::accept_()
{
    Tcp::Socket connection = socket_.accept();
    if (!connection.isOpen())
        return;
    clients_.reserve(clients_.size() + 1); // before the listener hears of it
    clients_.push_back(std::make_unique<Client>(std::move(connection), listener_));
}

/// At least one has its turn.
void Server::serveClients_()
{
    const StepTime step;
    while (next_ < clients_.size()) {
        clients_[next_++]->handle(step);
        if (step.isOver())
            break;
    }
    removeOneThatHasEnded_();
    if (next_ >= clients_.size()) // at once: the next step may accept a client, and would serve only that one
        next_ = 0;
}

/// In every step, whoever had a turn in it: else more come than go when the steps are too short for all.
void Server::removeOneThatHasEnded_()
{
    auto* const found =
        std::find_if(clients_.begin(), clients_.end(), [](const auto& client) { return client->hasEnded(); });
    if (found == clients_.end())
        return;
    if (found < clients_.begin() + next_)
        --next_;
    const std::unique_ptr<Client> ended = std::move(*found);
    clients_.erase(found);
    listener_.onClientDisconnect(ended->listener());
}

} // namespace vorta::View
