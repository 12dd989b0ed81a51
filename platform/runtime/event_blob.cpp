// Attached values of event records. In the buffer stand its size and the number of bytes in use, then for each value
// its kind and its bytes.
#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <cstring>

#include "event_log.h"
#include "runtime/event_records.h"
#include "runtime/platform_call.h"

namespace platform
{
namespace
{

// Stands at the very front of the buffer. `used` includes the header itself, so it is also the
// offset at which the next value goes.
struct BlobHeader
{
    uint16_t size;
    uint16_t used;
};

// One byte in front of each value. Writer and reader must agree on these numbers and on the layout
// that follows each.
enum class ValueKind : uint8_t
{
    signed_number = 1,
    unsigned_number,
    real_number,
    text,
    quantity
};

/// Appends all pieces or none.
struct Piece
{
    // Not owned: the bytes must live until `append` has copied them.
    const void* data;
    size_t length;
};

// Works on a copy of the header and writes it back last. The space is checked before the first
// byte is stored, so a refused value leaves the blob as it was.
int32_t append(uint32_t blob, ValueKind kind, std::initializer_list<Piece> pieces)
{
    auto* buffer = reinterpret_cast<uint8_t*>(blob);
    if (buffer == nullptr)
        return -1;
    BlobHeader header;
    std::memcpy(&header, buffer, sizeof header);
    size_t whole = sizeof kind;
    for (const Piece& piece : pieces)
        whole += piece.length;
    // `used` never exceeds `size`, so the difference cannot wrap. In a 16-byte buffer two int32
    // values of 5 bytes each bring `used` from 4 to 14; a third is refused.
    if (whole > size_t{header.size} - header.used)
        return -1;
    buffer[header.used++] = static_cast<uint8_t>(kind);
    for (const Piece& piece : pieces) {
        std::memcpy(buffer + header.used, piece.data, piece.length);
        header.used += piece.length;
    }
    std::memcpy(buffer, &header, sizeof header);
    return 0;
}

Piece text_piece(const char* text)
{
    if (text == nullptr)
        text = "";
    // The NUL is stored too, because `take_text` finds the end of a text by it.
    return {text, std::strlen(text) + 1};
}

/// Reads a blob from front to back.
class BlobCursor
{
public:
    BlobCursor(const void* blob, uint32_t length) : at_(static_cast<const char*>(blob)), end_(at_ + length) {}

    bool more() const { return at_ < end_; }

    template <class T>
    T take()
    {
        T value{};
        // Values are copied out since they may lie at any alignment. When too few bytes are left,
        // the result is zero and the cursor jumps to the end, which stops the reading loop.
        if (end_ - at_ >= static_cast<std::ptrdiff_t>(sizeof value)) {
            std::memcpy(&value, at_, sizeof value);
            at_ += sizeof value;
        } else
            at_ = end_;
        return value;
    }

    std::string take_text()
    {
        const std::string text(at_, strnlen(at_, end_ - at_));
        // Steps over the NUL as well, but not past the end when the text has none.
        at_ += std::min<std::ptrdiff_t>(text.size() + 1, end_ - at_);
        return text;
    }

private:
    const char* at_;
    const char* end_;
};

std::string real_text(double value)
{
    char text[32];
    // %g keeps six significant digits: 1234567 becomes 1.23457e+06.
    std::snprintf(text, sizeof text, "%g", value);
    return text;
}

// Consumes at least the kind byte, so the loop in `blob_values` comes to an end whatever the bytes
// are.
std::string next_value(BlobCursor& cursor)
{
    switch (cursor.take<ValueKind>()) {
    case ValueKind::signed_number: return std::to_string(cursor.take<int32_t>());
    case ValueKind::unsigned_number: return std::to_string(cursor.take<uint32_t>());
    case ValueKind::real_number: return real_text(cursor.take<double>());
    case ValueKind::text: return cursor.take_text();
    case ValueKind::quantity: {
        // Read into a variable first, because number, unit and text must be taken in the order
        // they were written. The unit's number is skipped: 21.5 with the text "C" gives "21.5 C".
        const std::string number = real_text(cursor.take<double>());
        cursor.take<int32_t>();
        return number + " " + cursor.take_text();
    }
    }
    // Only the kind byte of an unknown kind is consumed; the byte after it is then taken for a
    // kind.
    return "?";
}

} // namespace

std::vector<std::string> blob_values(const void* blob, uint32_t length)
{
    std::vector<std::string> values;
    if (blob == nullptr || length < sizeof(BlobHeader))
        return values;
    BlobCursor cursor(blob, length);
    // Skipped without a look at its numbers: the end of the values comes from the caller's length.
    cursor.take<BlobHeader>();
    while (cursor.more())
        values.push_back(next_value(cursor));
    return values;
}

} // namespace platform

using namespace platform;

uint32_t evblobCreateToBuffer(void* buffer, uint32_t size, uint32_t)
{
    PLATFORM_CALL(evblobCreateToBuffer);
    if (buffer == nullptr || size < sizeof(BlobHeader))
        return 0;
    // The size field has 16 bits, so of a larger buffer only the first 65,535 bytes are used.
    const BlobHeader header{static_cast<uint16_t>(size < UINT16_MAX ? size : UINT16_MAX), sizeof header};
    std::memcpy(buffer, &header, sizeof header);
    // The blob's handle is the buffer's address, so the buffer must stay in place while values are
    // added.
    return reinterpret_cast<uint32_t>(buffer);
}

int32_t evblobAddInt32(uint32_t blob, int32_t value)
{
    PLATFORM_CALL(evblobAddInt32);
    return append(blob, ValueKind::signed_number, {{&value, sizeof value}});
}

int32_t evblobAddUint32(uint32_t blob, uint32_t value)
{
    PLATFORM_CALL(evblobAddUint32);
    return append(blob, ValueKind::unsigned_number, {{&value, sizeof value}});
}

int32_t evblobAddDouble(uint32_t blob, double value)
{
    PLATFORM_CALL(evblobAddDouble);
    return append(blob, ValueKind::real_number, {{&value, sizeof value}});
}

int32_t evblobAddString(uint32_t blob, const char* value)
{
    PLATFORM_CALL(evblobAddString);
    return append(blob, ValueKind::text, {text_piece(value)});
}

int32_t evblobAddQuantity(uint32_t blob, double value, int32_t unit, const char* text)
{
    PLATFORM_CALL(evblobAddQuantity);
    // Takes 1 + 8 + 4 bytes and the text with its NUL; "C" makes 15.
    return append(blob, ValueKind::quantity,
                  {{&value, sizeof value}, {&unit, sizeof unit}, text_piece(text)});
}

uint32_t evblobGetSize(uint32_t blob)
{
    PLATFORM_CALL(evblobGetSize);
    if (blob == 0)
        return 0;
    BlobHeader header;
    std::memcpy(&header, reinterpret_cast<const void*>(blob), sizeof header);
    // Includes the header, as the length that `blob_values` expects does.
    return header.used;
}
