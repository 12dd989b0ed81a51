/// What the TCP server needs of those who speak the protocol.
#pragma once

#include "transport/send_buffer.h"
#include "transport/step_time.h"
#include "view_service.h"

#include <utility>

namespace vorta::View
{

/// The protocol on one connection. Returned bytes stay valid until they are sent.
class IClientListener
{
public:
    virtual ~IClientListener() = default;
    /// Takes complete messages, at least one, and returns what is to be sent. `received` keeps those that are left for a
    /// later step.
    virtual BufferRef onData(BufferRef& received, ISendBuffer& out, const StepTime& step) = 0;
    /// Returns what the client gets unasked. Asked again as long as that gets through.
    virtual BufferRef onCyclic(ISendBuffer& out, const StepTime& step) = 0;
    /// The object has gone. Called from any task.
    virtual void stop(llvm::StringRef object) = 0;
    /// For a getter that answers later; NULL = too many of them are under way.
    virtual std::pair<IResult*, IDataSet*> getAsyncResult(llvm::StringRef object, llvm::StringRef method,
                                                          Parameters parameters) = 0;
    virtual ISession& session() = 0;
};

class IEventListener
{
public:
    virtual ~IEventListener() = default;
    virtual IClientListener* onClientConnect() = 0;
    /// The connection has ended, and with it the use of the listener.
    virtual void onClientDisconnect(IClientListener* listener) = 0;
};

} // namespace vorta::View
