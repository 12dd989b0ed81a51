#include "data_services/digital_io/pins.h"

#include "axis_structure.h"
#include "parameter_ids.h"

namespace motion_library
{

namespace
{

struct Range
{
    uint8_t first, last;

    bool contains(uint8_t number) const { return number >= first && number <= last; }
};

struct PinsOfDrive
{
    Range slots;
    Range numbers[3];     ///< by `PinUse`
    uint8_t encoder_pins; ///< so many of the first pins belong to the connector of encoder 1
    bool has_directions;  ///< a pair of pins is either inputs or outputs
};

constexpr PinsOfDrive on_encoder_connector = {{1, 1}, {{7, 8}, {1, 8}, {1, 8}}, 4, true};
constexpr PinsOfDrive built_in = {{1, 1}, {{1, 10}, {1, 10}, {1, 10}}, 0, false};
constexpr PinsOfDrive on_cards = {{2, 4}, {{1, 8}, {1, 8}, {1, 10}}, 0, true};

/// The type of encoder 1 that leaves its pins to the outputs.
constexpr uint32_t encoder_pins_as_outputs = 2;

const PinsOfDrive& pins_of(const DRX40AXIS_typ& axis)
{
    switch (axis.hw_info.drive_type) {
    case 5:
    case 6:
    case 9: return on_encoder_connector;
    case 12: return built_in;
    default: return on_cards;
    }
}

} // namespace

bool has_pin(const DRX40AXIS_typ& axis, Pin pin, PinUse use)
{
    const PinsOfDrive& pins = pins_of(axis);
    return pins.slots.contains(pin.slot) && pins.numbers[static_cast<int>(use)].contains(pin.number);
}

void make_output(ParameterList& list, const DRX40AXIS_typ& axis, Pin pin)
{
    const PinsOfDrive& pins = pins_of(axis);
    if (pin.number <= pins.encoder_pins)
        list.set(parid::encoder1_type, encoder_pins_as_outputs);
    if (pins.has_directions) {
        const uint32_t pair = 0b11U << (pin.number - 1) / 2 * 2;
        list.set(pin.parameter(parid::fb_dio_command_set_output_configuration), pair);
    }
}

void route_to_output(ParameterList& list, Pin pin, uint16_t source)
{
    constexpr int step = parid::fb_dio_parid_output_2 - parid::fb_dio_parid_output_1;
    list.set(pin.parameter(parid::fb_dio_parid_output_1 + step * (pin.number - 1)), source);
}

} // namespace motion_library
