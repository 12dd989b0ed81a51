#include "runtime/status.h"

namespace vorta
{
namespace
{

struct Facility
{
    unsigned long number;
    const char* name;
};
constexpr Facility facilities[] = {
    {0, "HXCORE"},
    {1, "SAFETY1"},
    {2, "SAFETY2"},
    {96, "TMK1"},
    {97, "TMK2"},
    {144, "VORTA_INTERNAL"},
    {145, "VORTA_CORE"},
    {146, "VORTA_INFRASTRUCTURE"},
    {147, "VORTA_MECHATRONIC"},
    {148, "VORTA_INDUSTRY"},
};

} // namespace

const char* Status::facilityByName() const
{
    for (const Facility& known : facilities)
        if (known.number == facility())
            return known.name;
    return "UNKNOWN";
}

const char* Status::severityByName() const
{
    static constexpr const char* names[] = {"Success", "Information", "Warning", "Error"};
    return names[severity()];
}

} // namespace vorta
