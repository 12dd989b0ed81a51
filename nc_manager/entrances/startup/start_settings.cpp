/*
 * Turns the start settings of the network into flags and reads the manager's own attributes from
 * the deployment. The flags come from a fixed default, the configuration header or a NetworkInit
 * text, and each of these replaces the whole structure. read_depl_nc_man_attr goes through the
 * manager records and stops at the first contradiction or invalid text, whose number it leaves in
 * init_error.
 */
#include "entrances/startup/start_settings.h"

#include "entrances/startup/object_binding.h"
#include "error_numbers.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <string_view>

namespace nc_manager
{
namespace
{

/// Texts of `NetworkInit`; a setting that a text doesn't name keeps its default.
struct network_init_text
{
    std::string_view text;
    uint8_t startup_excluded;
    uint8_t automatic_startup_off;
};

// The comparison is exact, so a space, other capitals or the reversed order of the two parts make
// a text invalid.
constexpr network_init_text network_init_texts[] = {
    {"BasisInitOff", 1, 1},
    {"BasisInitOn", 0, 1},
    {"AutomaticInitOff", 0, 1},
    {"AutomaticInitOn", 0, 0},
    {"BasisInitOff,AutomaticInitOff", 1, 1},
    {"BasisInitOff,AutomaticInitOn", 1, 0},
    {"BasisInitOn,AutomaticInitOff", 0, 1},
    {"BasisInitOn,AutomaticInitOn", 0, 0},
};

// The prefix 0x is optional: 1F and 0x1F both give 31. Reading stops at the first character that
// is no hexadecimal digit, and a text without digits gives 0.
uint32_t hexadecimal(const nc_xml_txt& text)
{
    char digits[32];
    copy_nc_xml_text_to_string(text, digits, sizeof digits);
    return std::strtoul(digits, nullptr, 16);
}

/// Takes an attribute over; a second record may repeat it, but not change it.
template <typename Value>
bool repeated_differently(bool& given, Value& known, const Value& value)
{
    // Compared before the old value is overwritten. The first value cannot differ, as nothing was
    // given yet: 5, 5, 7 yields false, false, true.
    const bool differs = given && !(known == value);
    given = true;
    known = value;
    return differs;
}

} // namespace

void setDefaultNetworkInitPar(network_settings& settings) { settings = {.automatic_startup_off = 1}; }

void setConfiguredNetworkInitPar(network_settings& settings, const nc_cfg_header& header)
{
    // The header says what is on and the settings say what is off, so an automatic_startup of 0
    // becomes 1 here.
    settings = {.startup_excluded = header.network_startup == network_startup_mode::off,
                .automatic_startup_off = header.automatic_startup == 0};
}

// The default is laid down first, so after an error the settings hold the default and not a
// mixture.
uint16_t read_NetworkInit(network_settings& settings, const nc_depl_rec& record)
{
    setDefaultNetworkInitPar(settings);
    const auto* found =
        std::find_if(std::begin(network_init_texts), std::end(network_init_texts),
                     [&](const network_init_text& known) { return known.text == record.network_init; });
    // Other object types are refused even if their text is a known one.
    if (record.object_type != ncAXIS && record.object_type != ncMANAGER)
        return error::global_network_init_text_invalid;
    if (found == std::end(network_init_texts))
        return record.object_type == ncAXIS ? error::network_init_text_invalid
                                            : error::global_network_init_text_invalid;
    settings.startup_excluded = found->startup_excluded;
    settings.automatic_startup_off = found->automatic_startup_off;
    return 0;
}

Failed read_depl_nc_man_attr(global_block& manager)
{
    const auto refuse = [&](uint16_t number) {
        manager.init_error = {.number = number};
        return true;
    };

    bool control_given = false;
    bool init_given = false;
    std::string_view init_text;
    uint16_t position = 0;
    nc_depl_rec* record = nullptr;
    // The search returns false as long as it finds a record, and position carries its place from
    // one call to the next.
    while (!search_next_ncobj_typ_depl_rec(manager, ncMANAGER, position, record)) {
        if (record->control_or_modulo.length != 0 &&
            repeated_differently(control_given, manager.manager_control,
                                 hexadecimal(record->control_or_modulo)))
            return refuse(error::deployment_man_ctrl_repeated);
        if (record->network_init.length == 0)
            continue;
        if (repeated_differently(init_given, init_text, std::string_view(record->network_init)))
            return refuse(error::deployment_network_init_repeated);
        if (const uint16_t number = read_NetworkInit(manager.settings, *record))
            return refuse(number);
        // Has to follow read_NetworkInit, which resets the whole structure and would wipe out the
        // source.
        manager.settings.source = startup_setting::from_manager;
    }
    return false;
}

} // namespace nc_manager
