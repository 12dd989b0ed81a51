/// The names of the fields of a status word: bits 31 and 30 tell how severe it is, bits 27 to 16 whose it is.
#pragma once

namespace vorta
{

class Status
{
public:
    explicit constexpr Status(unsigned long word) : word_(word) {}

    const char* facilityByName() const;
    const char* severityByName() const;

    constexpr unsigned long severity() const { return word_ >> 30; }
    constexpr unsigned long facility() const { return word_ >> 16 & 0xFFF; }
    constexpr unsigned long code() const { return word_ & 0xFFFF; }

private:
    unsigned long word_;
};

} // namespace vorta
