/// The list of parameter transfers that a command works through on a channel, one request after the other.
/// It is filled by the commands (parameter groups, drive set-up, traces) and never grows beyond its room.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace nc_manager
{

/// One transfer: a write carries its value, a read the place that takes the answer.
struct parameter_entry
{
    union
    {
        uint8_t value[8];
        uint8_t* destination;
    };
    uint16_t par_id;
    uint8_t length; ///< bytes of the value: at most 6 go to the drive
    uint8_t reserved;
};
static_assert(sizeof(parameter_entry) == 12);

/// The transfers of one command, and how far they have come. An entry that has no room makes the list fail.
struct parameter_list
{
    /// The longest list: 48 parameters of a drive table, the identification command, one to spare.
    static constexpr uint16_t capacity = 50;

    enum step_kind : uint8_t
    {
        send_next,
        wait_for_answer,
        ended
    };

    uint16_t count;
    uint16_t current;
    step_kind step;
    uint8_t result;         ///< 1 = all transferred, 0 = failed
    uint16_t group_bit;     ///< marked in the object's `group_init` after success
    uint8_t* result_target; ///< byte of the user structure that receives the result, or none
    parameter_entry entry[capacity];

    void clear()
    {
        count = 0;
        current = 0;
        step = send_next;
        result = 1;
        group_bit = 0;
        result_target = nullptr;
    }

    void add_bytes(uint16_t par_id, const void* value, size_t length)
    {
        if (count >= capacity || length > sizeof(parameter_entry::value)) {
            result = 0;
            return;
        }
        parameter_entry& next = entry[count++];
        next = {};
        if (length != 0)
            std::memcpy(next.value, value, length);
        next.par_id = par_id;
        next.length = static_cast<uint8_t>(length);
    }

    /// Adds a parameter that has no value.
    void add_command(uint16_t par_id) { add_bytes(par_id, "", 0); }

    template <typename T>
    void add(uint16_t par_id, const T& value)
    {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        add_bytes(par_id, &value, sizeof(T));
    }

    void add_read(uint16_t par_id, void* destination, size_t length)
    {
        if (count >= capacity) {
            result = 0;
            return;
        }
        parameter_entry& next = entry[count++];
        next = {};
        next.destination = static_cast<uint8_t*>(destination);
        next.par_id = par_id;
        next.length = static_cast<uint8_t>(length);
    }
};
static_assert(sizeof(parameter_list) == 612);

} // namespace nc_manager
