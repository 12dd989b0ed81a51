/*
 * Writes the fixed JSON-RPC frame around replies and updates. Each message starts with
 * writeHeader_ and ends with writeId_, which closes the outer object. An update takes two calls:
 * setUpdate stops behind the key "data", and endUpdate or writeVortaError completes it.
 */
#include "replies/request_result.h"

namespace vorta::View
{
namespace
{

constexpr long highest_update_id = 9999;

long following(long id) { return id < highest_update_id ? id + 1 : 0; }

} // namespace

constinit std::atomic<long> RequestResult::publishId = 0;

void RequestResult::setRequestId(long id)
{
    id_ = id;
    hasId_ = true;
}

void RequestResult::writeHeader_()
{
    hasOutput_ = true;
    writer_.newStream(false);
    writer_.node().key("jsonrpc").value("2.0");
}

void RequestResult::writeId_()
{
    if (hasId_)
        writer_.key("id").value(id_);
    writer_.endNode();
}

void RequestResult::writeSuccess()
{
    writeHeader_();
    writer_.key("result").value(nullptr);
    writeId_();
}

void RequestResult::setError(ErrorCodes code)
{
    writeHeader_();
    writer_.key("error").node().key("code").value(static_cast<long>(code)).key("message").value("").endNode();
    writeId_();
}

IDataSet& RequestResult::setUpdate(llvm::StringRef object, llvm::StringRef method,
                                   const ParameterList& parameters)
{
    long last = publishId;
    // A failed exchange reloads `last`, so after the loop following(last) is the id that this call
    // alone has stored. From 0 the first update gets 1; after 9999 comes 0.
    while (!publishId.compare_exchange_weak(last, following(last))) {}
    setRequestId(following(last));

    writeHeader_();
    writer_.key("method").value("update").key("params").node().key("objectId").value(object);
    writer_.key("data").node().key("methodID").value(method);
    if (!parameters.empty()) {
        writer_.key("parameter");
        parameters.accept(writer_);
    }
    return writer_.key("data");
}

void RequestResult::endUpdate(llvm::StringRef response)
{
    if (writer_.awaitsValue())
        writer_.value(nullptr); // from a getter that has written nothing
    // The two endNode calls close the inner "data" node and "params"; writeId_ adds the id and
    // closes the message.
    writer_.key("response").value(response).endNode().endNode();
    writeId_();
}

void RequestResult::writeVortaError(llvm::StringRef response, long code, llvm::StringRef message)
{
    writer_.value(nullptr).key("response").value(response);
    writer_.key("error").node().key("code").value(code).key("message").value(message).endNode();
    writer_.endNode().endNode();
    writeId_();
}

} // namespace vorta::View
