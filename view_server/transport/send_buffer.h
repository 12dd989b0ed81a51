/// A buffer that grows at its end: finished bytes in front, free space for the next ones behind them.
#pragma once

#include <vector>

namespace vorta::View
{

struct BufferRef
{
    char* data = nullptr;
    unsigned long length = 0;
    bool empty() const { return length == 0; }
};

class ISendBuffer
{
public:
    virtual ~ISendBuffer() = default;
    /// Returns all free space, at least `length` bytes. The finished bytes may move.
    virtual BufferRef get(unsigned long length) = 0;
    virtual BufferRef data() = 0;
    /// So many bytes of the free space are finished.
    virtual void push(unsigned long length) = 0;
    /// Takes the last finished bytes back; returns the free space from there.
    virtual BufferRef revert(unsigned long length) = 0;
};

class SendBuffer final : public ISendBuffer
{
public:
    explicit SendBuffer(unsigned long size) : storage_(size) {}

    BufferRef get(unsigned long length) override
    {
        if (storage_.size() < committed_ + length)
            storage_.resize(committed_ + length);
        return freeSpace_();
    }
    BufferRef data() override { return {storage_.data(), committed_}; }
    void push(unsigned long length) override { committed_ += length; }
    BufferRef revert(unsigned long length) override
    {
        committed_ -= length;
        return freeSpace_();
    }
    void clear() { committed_ = 0; }

private:
    BufferRef freeSpace_() { return {storage_.data() + committed_, storage_.size() - committed_}; }

    std::vector<char> storage_;
    unsigned long committed_ = 0;
};

} // namespace vorta::View
