/// Parameter values of a simulated drive, by channel and number.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>

namespace platform::powerlink
{

class DriveValues
{
public:
    /// Gives a parameter the value that it also has after every restart.
    void preset(uint8_t channel, uint16_t par_id, const std::string& value)
    {
        values_[{channel, par_id}] = presets_[{channel, par_id}] = value;
    }
    /// The parameters of the library's function blocks exist only when their block has been created.
    void create_block(uint8_t channel, uint16_t par_id);
    /// Forgets all that the controller has written and created.
    void restart();
    /// Nothing written yet: as many zeros as the parameter has bytes. NULL = the drive has no such parameter.
    const std::string* find(uint8_t channel, uint16_t par_id);
    /// Returns whether a request may name the parameter.
    bool exists(uint8_t channel, uint16_t par_id);
    /// Takes the bytes that belong to the parameter out of a request. Returns false when there is no such parameter.
    bool write(uint8_t channel, uint16_t par_id, const std::string& data);

private:
    using Key = std::pair<uint8_t, uint16_t>;

    std::map<Key, std::string> values_;
    std::map<Key, std::string> presets_;
    std::set<Key> created_blocks_; ///< each by its first parameter
};

} // namespace platform::powerlink
