// Packed module names and values of the system configuration.

#include "clock_and_text.h"
#include "platform_call.h"

#include <cstring>

using namespace platform;

namespace
{

/// A packed name is a 64-bit number, least significant byte first; its digits are the places in this alphabet,
/// counted from 1.
constexpr char alphabet[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_$.-#";
constexpr uint64_t base = sizeof alphabet; ///< all characters and the end
constexpr size_t longest_name = 10;

} // namespace

Status conv_asc2kqstr(const char* name, uint8_t packed[8])
{
    PLATFORM_CALL(conv_asc2kqstr);
    const size_t length = strnlen(name, longest_name + 1);
    if (length > longest_name)
        return status::name_not_valid;
    uint64_t number = 0;
    for (size_t i = length; i-- > 0;) {
        const char* place = std::strchr(alphabet, name[i]);
        if (!place)
            return status::name_not_valid;
        number = number * base + uint64_t(place - alphabet) + 1;
    }
    for (int i = 0; i < 8; ++i)
        packed[i] = uint8_t(number >> (8 * i));
    return status::done;
}

Status conv_kqstr2asc(const uint8_t packed[8], char name[12])
{
    PLATFORM_CALL(conv_kqstr2asc);
    uint64_t number = 0;
    for (int i = 8; i-- > 0;)
        number = number << 8 | packed[i];
    size_t length = 0;
    for (; number && length < longest_name; number /= base)
        name[length++] = number % base ? alphabet[number % base - 1] : '?';
    name[length] = '\0';
    return number ? status::name_not_valid : status::done;
}

long HXRegDirectGetLong(const char* path)
{
    PLATFORM_CALL(HXRegDirectGetLong);
    return path && std::strcmp(path, "CYCLICSYSTEM/TASKCLASSES/TC#1/OutputDisplacement") == 0 ? 0 : -1;
}
