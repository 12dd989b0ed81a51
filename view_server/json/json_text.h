/// JSON text on its way into a send buffer.
#pragma once

#include "transport/send_buffer.h"

#include <cstring>
#include <llvm/ADT/StringRef.h>

namespace vorta::View
{

/// Fills the free space of a send buffer and commits it piece by piece, so that a text of any length needs no copy.
class SendBufferWrapper
{
public:
    explicit SendBufferWrapper(ISendBuffer& buffer) : buffer_(buffer) { takeChunk_(buffer.get(0)); }

    void put(char byte)
    {
        if (cursor_ == end_)
            incBuffer_();
        *cursor_++ = byte;
    }
    void write(llvm::StringRef text);

    /// What was written so far can't be dropped any more.
    void commit();
    /// Drops everything since the last commit.
    void revert();
    bool hasUncommitted() const { return committed_ > 0 || cursor_ != chunk_; }

private:
    void takeChunk_(BufferRef space)
    {
        chunk_ = cursor_ = space.data;
        end_ = space.data + space.length;
    }
    void incBuffer_();

    ISendBuffer& buffer_;
    char* chunk_; ///< the bytes from here to the cursor are not in the buffer yet
    char* cursor_;
    char* end_;
    unsigned long committed_ = 0; ///< bytes of the open text that the buffer has already
};

/// A string with its quotes. What is not valid UTF-8 becomes U+FFFD.
void writeJsonString(SendBufferWrapper& out, llvm::StringRef text);

} // namespace vorta::View
