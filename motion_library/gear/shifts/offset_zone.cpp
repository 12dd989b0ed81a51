// MC_KQ_OffsetZone: the offset that moves only inside a zone of each master interval.

#include "gear/shifts/target_shift.h"

#include <optional>

namespace motion_library::shift
{

namespace
{

/// In drive units of the generator's master.
struct Zone
{
    int32_t origin; ///< where one of the intervals begins
    int32_t interval;
    float start;
    float end; ///< above `start`, also beyond the interval
};

// Converts the zone to the master's units and checks it. The conditions are worded so that a NaN
// in either bound fails them, and `add_limits` turns an empty result into an input error.
std::optional<Zone> zone_of(const MC_KQ_OffsetZone_typ& block, const GeneratorMaster& master)
{
    const ModuloRecord& units = *master.units;
    Zone zone = {.origin = position_of(units).base,
                 .interval = static_cast<int32_t>(units.period),
                 .start = block.ZoneStart * static_cast<float>(units.units),
                 .end = block.ZoneEnd * static_cast<float>(units.units)};
    // With a `MasterInterval` of 0 the interval stays the master's period, set above.
    if (block.MasterInterval != 0 && !to_drive_distance(units, block.MasterInterval, zone.interval))
        return std::nullopt;
    const auto interval = static_cast<float>(zone.interval);
    if (!(zone.interval > 0 && zone.start <= interval && zone.end - zone.start <= interval))
        return std::nullopt;
    // A zone may run across the end of the interval: with an interval of 3600, start 3000 and end
    // 600 become 3000 to 4200. Equal bounds give the whole interval.
    if (zone.start >= zone.end)
        zone.end += interval;
    // An end that lies a full interval or more below the start is still not above it: 3000 and
    // -700 give 2900, which is refused.
    return zone.start < zone.end ? std::optional(zone) : std::nullopt;
}

struct OffsetZone : TargetShift<MC_KQ_OffsetZone_typ, OffsetZone>
{
    static constexpr ShiftOf shift = ShiftOf::offset;
    static constexpr uint16_t id = fb_id::MC_KQ_OffsetZone;

    static uint16_t generator_mode(const Block&) { return in_master_zone; }

    static void notice(Block& block, bool listens) { note_start_edge(block, listens); }
    static void sent(Block& block, Request request) { take_target(block, request); }
    static Request watch(Block& block)
    {
        // Lost zones go before a waiting start. The start is not forgotten, because `take_target`
        // clears its edge only for `Request::start`, and a running generator keeps its target
        // through the new initialisation.
        return zones_are_lost(block) ? Request::initialise : start_or_watch_rest(block);
    }

    /// The intervals begin with the master's period. A slave that is coupled keeps its own periods.
    static bool zones_are_lost(const Block& block)
    {
        const MasterLink link = published_master(block.AxisLatch);
        return block.ModeLatch == shift_mode::by_coupling_master && link.is_axis() &&
               !is_current(block.ZoneMark, object_of(link.master));
    }

    /// The other offset blocks write the same generator, so nothing is known of it at `Enable`.
    static uint16_t take_inputs(Block& block)
    {
        void_shadow(block.Shadow);
        if (block.Mode != shift_mode::by_slave && block.Mode != shift_mode::by_coupling_master)
            return error::input_parameter_invalid;
        return take_common_inputs(block);
    }

    static uint16_t add_limits(Block& block, const DriveBlocks& blocks, ParameterList& list, Request request,
                               const ModuloRecord& units, uint16_t& master_source)
    {
        // The mark is taken before `zone_of` reads the master's base, so that a change in between
        // leaves the mark outdated instead of going unnoticed.
        const PeriodMark mark = present_mark(object_of(published_master(block.AxisLatch).master));
        GeneratorMaster master = {};
        if (const uint16_t error = find_generator_master(block.AxisLatch, block.ModeLatch, units,
                                                         block.MasterMaxVelocity, master))
            return error;
        const std::optional<Zone> zone = zone_of(block, master);
        if (!zone)
            return error::input_parameter_invalid;
        master_source = master.source;
        // Only this request writes the origin to the drive. A mark renewed by a mere start would
        // hide that the origin there is an old one.
        if (request == Request::initialise)
            block.ZoneMark = mark;

        namespace mpgen = dfx::mpgen;
        auto& shadow = block.Shadow;
        list.set_changed(blocks(mpgen::max_master_speed), master.max_speed, shadow.masterSpeed);
        // Speed and acceleration belong to the shift and use `units`; the zone is already in the
        // master's units.
        list.set_changed(blocks(mpgen::max_acceleration), to_drive_speed(units, block.Acceleration),
                         shadow.acceleration);
        list.set_changed(blocks(mpgen::max_speed), to_drive_speed(units, std::abs(block.Velocity)),
                         shadow.speed);
        list.set_changed(blocks(mpgen::master_start_position_interval), zone->start, shadow.zoneStart);
        list.set_changed(blocks(mpgen::master_end_position_interval), zone->end, shadow.zoneEnd);
        if (request == Request::initialise) { // the generator takes it only while it is off
            // A running generator must be off before the origin is written. `add_parameters`
            // appends the mode that switches it on again after this function returns, so the
            // origin has to stay between the two.
            if (block.GeneratorPhase > parked)
                blocks.set(list, mpgen::mode, generator_off);
            blocks.set(list, mpgen::master_start_position, zone->origin);
        }
        list.set_changed(blocks(mpgen::master_interval), zone->interval, shadow.interval);
        // The list that parks the generator may have detached its output, so it is wired again
        // here.
        add_output(block, blocks, list);
        return 0;
    }
};

} // namespace
} // namespace motion_library::shift

void MC_KQ_OffsetZone(MC_KQ_OffsetZone_typ* block)
{
    motion_library::shift::OffsetZone::run_and_show(*block, 0);
}
