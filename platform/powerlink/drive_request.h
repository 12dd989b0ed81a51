/// A parameter request as a drive sees it, whichever channel it came through.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>

namespace platform::powerlink
{

struct Request
{
    uint8_t channel = 0; ///< of the drive, 0 to 2
    bool write = false;
    uint16_t par_id = 0;
    std::string data = {};     ///< of a write
    uint32_t segment_size = 0; ///< bytes of a data block that one request carries

    /// Returns the start of the data as a number; missing bytes are 0.
    template <class T>
    T value() const
    {
        T number{};
        std::memcpy(&number, data.data(), data.size() < sizeof number ? data.size() : sizeof number);
        return number;
    }
};

struct Answer
{
    std::string data = {};
    uint16_t error = 0; ///< 0 = done
    uint32_t info = 0;  ///< belongs to the error

    static Answer refused(uint16_t error, uint32_t info = 0) { return {{}, error, info}; }
};

template <class T>
std::string bytes_of(const T& value)
{
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

} // namespace platform::powerlink
