/// Parameter values of a simulated drive, by channel and number.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>

namespace platform::powerlink
{

class DriveValues
{
public:
    void set(uint8_t channel, uint16_t par_id, std::string value)
    {
        values_[{channel, par_id}] = std::move(value);
    }
    /// Nothing written yet: as many zeros as the parameter has bytes. NULL = the drive has no such parameter.
    const std::string* find(uint8_t channel, uint16_t par_id);
    /// Takes the bytes that belong to the parameter out of a request. False = no such parameter.
    bool write(uint8_t channel, uint16_t par_id, const std::string& data);

private:
    std::map<std::pair<uint8_t, uint16_t>, std::string> values_;
};

} // namespace platform::powerlink
