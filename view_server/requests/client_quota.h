/// What one client can make the server keep: publications and calls that answer later, with the texts and parameters that
/// it has sent for them. Whoever keeps some of it holds a share for as long as that lives.
#pragma once

#include <cstddef>
#include <utility>

namespace vorta::View
{

class ClientQuota
{
public:
    class Share
    {
    public:
        Share() = default;
        Share(ClientQuota& quota, size_t bytes) : quota_(&quota), bytes_(bytes) { quota.used_ += bytes; }
        Share(Share&& other) noexcept { *this = std::move(other); }
        Share& operator=(Share&& other) noexcept
        {
            std::swap(quota_, other.quota_);
            std::swap(bytes_, other.bytes_);
            return *this;
        }
        ~Share()
        {
            if (quota_)
                quota_->used_ -= bytes_;
        }

    private:
        ClientQuota* quota_ = nullptr;
        size_t bytes_ = 0;
    };

    /// Returns whether one more may be kept of a kind of which there are `count`.
    bool hasRoomFor(size_t bytes, size_t count = 0) const
    {
        return count < most_of_a_kind && used_ + bytes <= most_bytes;
    }

private:
    static constexpr size_t most_of_a_kind = 1000;
    static constexpr size_t most_bytes = 4 * 1024 * 1024; ///< in all together

    size_t used_ = 0;
};

} // namespace vorta::View
