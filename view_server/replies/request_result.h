/// The fixed parts of what the server sends: replies to requests, and updates with the outcome of a call, a publication
/// or the state of an object.
#pragma once

#include "values/parameter_list.h"
#include "json/json_writer.h"

#include <atomic>

namespace vorta::View
{

class RequestResult
{
public:
    /// What a request itself can end with.
    enum class ErrorCodes : long
    {
        invalid_json = -32700,
        invalid_request = -32600,
        unknown_method = -32601, ///< or there is no display service
        invalid_parameters = -32602,
        unsupported_version = -32000,
    };

    explicit RequestResult(JsonWriter& writer) : writer_(writer) {}

    JsonWriter& writer() { return writer_; }
    /// Returns whether anything was written.
    bool hasOutput() const { return hasOutput_; }

    /// The next reply answers this request.
    void setRequestId(long id);
    /// The next reply answers a request whose id can't be read.
    void clearRequestId() { hasId_ = false; }
    void writeSuccess();
    void setError(ErrorCodes code);

    /// Begins an update with a text of its own. The value comes next, then `endUpdate`.
    IDataSet& setUpdate(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters);
    void endUpdate(llvm::StringRef response);
    /// The messages when a getter or setter has reported an error, and when a publication can't begin.
    static constexpr llvm::StringLiteral method_failed = "Method returned error";
    static constexpr llvm::StringLiteral not_published = "Subscribe not possible";
    /// In place of the value and its end.
    void writeVortaError(llvm::StringRef response, long code, llvm::StringRef message);

private:
    void writeHeader_();
    void writeId_();

    static std::atomic<long> publishId; ///< of the last update, of all clients

    JsonWriter& writer_;
    long id_ = 0;
    bool hasId_ = false;
    bool hasOutput_ = false;
};

} // namespace vorta::View
