/*
 * Moves JSON text into a send buffer without collecting it first, and escapes strings on the way.
 * Bytes go to a cursor in the buffer's free space; when that is full, incBuffer_() hands them over
 * and asks for more. commit() makes the text so far final, while revert() takes back what was
 * handed over since. writeJsonString() copies runs of plain bytes whole and stops just for escapes
 * and ill-formed UTF-8.
 */
#include "json/json_text.h"

#include <algorithm>
#include <array>

namespace vorta::View
{
namespace
{

constexpr unsigned long chunk_size = 1000;
constexpr llvm::StringLiteral replacement_character("\xEF\xBF\xBD");

/// For each byte: 0 = copied, 'm' = part of a sequence, else the letter behind the backslash ('u' = with a number).
constexpr auto escapes = [] {
    std::array<char, 256> table{};
    std::fill_n(table.begin(), 0x20, 'u');
    std::fill_n(table.begin() + 0x80, 0x80, 'm');
    table['\b'] = 'b';
    table['\t'] = 't';
    table['\n'] = 'n';
    table['\f'] = 'f';
    table['\r'] = 'r';
    table['"'] = '"';
    table['\\'] = '\\';
    return table;
}();

struct Sequence
{
    size_t length; ///< bytes that belong together, at least 1
    bool valid;
};

struct LeadByte
{
    uint8_t first, last;                   ///< of this range
    uint8_t following;                     ///< bytes
    uint8_t lowest = 0x80, highest = 0xBF; ///< second byte
};
/// No overlong forms, no surrogates, nothing above U+10FFFF.
constexpr LeadByte lead_bytes[] = {
    {0xC2, 0xDF, 1}, {0xE0, 0xE0, 2, 0xA0}, {0xE1, 0xEC, 2}, {0xED, 0xED, 2, 0x80, 0x9F},
    {0xEE, 0xEF, 2}, {0xF0, 0xF0, 3, 0x90}, {0xF1, 0xF3, 3}, {0xF4, 0xF4, 3, 0x80, 0x8F},
};

/// An ill-formed sequence ends before the byte that breaks it.
Sequence sequenceAt(const char* text, const char* end)
{
    const auto byte = [text](size_t at) { return static_cast<uint8_t>(text[at]); };
    const auto* lead = std::find_if(std::begin(lead_bytes), std::end(lead_bytes),
                                    [&](const LeadByte& range) { return byte(0) <= range.last; });
    // The ranges are sorted, so the first that ends at or above the byte is the sole candidate. A
    // byte in a gap, such as 0x80 below 0xC2, stands alone.
    if (lead == std::end(lead_bytes) || byte(0) < lead->first)
        return {1, false};
    uint8_t lowest = lead->lowest, highest = lead->highest;
    for (size_t at = 1; at <= lead->following; ++at) {
        // The end is tested before the byte is read. In E2 82 41 the third byte breaks the
        // sequence, so the length is 2 and 41 is read anew as a letter.
        if (text + at == end || byte(at) < lowest || byte(at) > highest)
            return {at, false};
        lowest = 0x80;
        highest = 0xBF;
    }
    return {lead->following + size_t(1), true};
}

void writeEscaped(SendBufferWrapper& out, char byte)
{
    const char letter = escapes[static_cast<uint8_t>(byte)];
    out.put('\\');
    out.put(letter);
    if (letter == 'u') {
        constexpr char digits[] = "0123456789ABCDEF";
        // Only bytes below 0x20 have 'u', so the upper two digits are 0 and the shift never sees a
        // negative char: 0x1F ends in 001F.
        out.write("00");
        out.put(digits[byte >> 4]);
        out.put(digits[byte & 15]);
    }
}

} // namespace

void SendBufferWrapper::write(llvm::StringRef text)
{
    while (!text.empty()) {
        if (cursor_ == end_)
            incBuffer_();
        const size_t count = std::min(text.size(), static_cast<size_t>(end_ - cursor_));
        std::memcpy(cursor_, text.data(), count);
        cursor_ += count;
        text = text.drop_front(count);
    }
}

void SendBufferWrapper::commit()
{
    // The rest of the chunk stays in use. Setting the count to 0 puts these bytes out of reach of
    // revert().
    buffer_.push(static_cast<unsigned long>(cursor_ - chunk_));
    chunk_ = cursor_;
    committed_ = 0;
}

void SendBufferWrapper::revert()
{
    takeChunk_(buffer_.revert(committed_));
    committed_ = 0;
}

void SendBufferWrapper::incBuffer_()
{
    // Counted so that revert() can name them: after 600 bytes pushed here and 50 more at the
    // cursor, it takes back 600 from the buffer and simply forgets the 50.
    const auto count = static_cast<unsigned long>(cursor_ - chunk_);
    buffer_.push(count);
    committed_ += count;
    takeChunk_(buffer_.get(chunk_size));
}

void writeJsonString(SendBufferWrapper& out, llvm::StringRef text)
{
    out.put('"');
    const char* copied = text.begin(); // everything before it is written
    const char* at = copied;
    const auto copyUpToHere = [&] { out.write({copied, static_cast<size_t>(at - copied)}); };
    while (at != text.end()) {
        const char escape = escapes[static_cast<uint8_t>(*at)];
        if (escape == 0) {
            ++at;
        } else if (escape != 'm') {
            copyUpToHere();
            writeEscaped(out, *at);
            copied = ++at;
        } else if (const Sequence sequence = sequenceAt(at, text.end()); sequence.valid) {
            at += sequence.length;
        } else {
            copyUpToHere();
            out.write(replacement_character);
            copied = at += sequence.length;
        }
    }
    copyUpToHere();
    out.put('"');
}

} // namespace vorta::View
