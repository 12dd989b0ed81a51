// MC_GearInPos. Its automat waits for the master's start point; from there a compensation leads the slave to its sync
// position, which it reaches at the gear's speed when the master is at its own.

#include "gears.h"

#include "gear/gear_hooks.h"

#include "function_block_ids.h"

#include <cstdlib>

namespace motion_library
{

namespace
{

/// Returns the way to a position of a periodic slave. `difference` is the way that stays in the present period.
int64_t way_in_period(int64_t difference, int64_t period, uint8_t mode)
{
    // One period is added or taken off at most. With a period of 3600 and a difference of 3000,
    // shortest_way gives -600, positive gives 3000 and negative gives -600; a difference of 0
    // stays 0 in each mode.
    int64_t way = difference;
    switch (mode) {
    case sync_mode::shortest_way:
        for (const int64_t other : {difference + period, difference - period}) {
            // The strict comparison keeps the way inside the present period on a tie: with a
            // period of 3600, a difference of 1800 stays 1800 and does not become -1800.
            if (std::abs(other) < std::abs(way))
                way = other;
        }
        return way;
    case sync_mode::positive: return way < 0 ? way + period : way;
    case sync_mode::negative: return way > 0 ? way - period : way;
    default: return way;
    }
}

struct GearInPos : GearHooks<MC_GearInPos_typ>
{
    // slave_distance() reads the slave's position while the program is built, and that distance
    // only holds if the slave does not move before its start point.
    static constexpr uint16_t start_states[] = {state_standstill};
    // The master's value has to come before the program, so that a master that is already too far
    // ends the block before an automat is sent.
    static constexpr Stage stages[] = {Stage::claim, Stage::link, Stage::reads, Stage::master_value,
                                       Stage::program};
    static constexpr CouplingKind kind = {
        .fb_id = fb_id::MC_GearInPos,
        .axis_state = state_gear_coupling,
        .start_states = start_states,
        .stages = stages,
        .automat_states = 3,
        .errors = {.error_stop_before = error::discrete_movement_not_possible,
                   .error_stop_at_answer = error::drive_error,
                   .start_at_rest = error::input_parameter_invalid}};

    // ---- Where the master is. A periodic master is never late: its start point comes again.

    static int32_t start_point(const Block& block)
    {
        // With the sync position at 5000 and a start distance of 2000, the slave begins to catch
        // up when the master is at 3000.
        return block.DriveMasterSync - block.DriveStartDistance;
    }

    static bool is_past_start(const Block& block, int32_t position)
    {
        return master_of(block).units().period == 0 && position - start_point(block) > 0;
    }

    static uint16_t check_not_past_sync(const Block& block, int32_t position)
    {
        constexpr uint32_t farthest = 1U << 30;
        // The cast folds two tests into one. With the sync position at 5000, a master at 5200
        // gives 200 and is past it; one at 4800 gives -200, which wraps to 4294967096 and is not.
        // Exactly at the sync position counts as past.
        const bool past_sync = static_cast<uint32_t>(position - block.DriveMasterSync) < farthest;
        return is_past_start(block, position) && past_sync ? error::master_sync_position_unreachable : 0;
    }

    // ---- Inputs

    static bool take_positions(Block& block)
    {
        const MasterLink link = master_of(block);
        const ModuloRecord& slave = object_of(link.slave).modulo;
        // The program is built in a later stage and must use the mode that was checked here, even
        // if the input changes meanwhile.
        block.SyncModeLatch = block.SyncMode;
        if (!link.to_distance(block.MasterStartDistance, block.DriveStartDistance) ||
            !link.to_position(block.MasterSyncPosition, block.DriveMasterSync) ||
            !to_drive_distance(slave, block.SlaveSyncPosition, block.DriveSlaveSync))
            return false;

        // The period itself is accepted as a position. The 64-bit parameter keeps the comparison
        // signed, so a negative position is not turned into a huge one.
        const auto fits = [](int64_t position, uint32_t period) { return period == 0 || position <= period; };
        const bool known_mode =
            block.SyncMode >= sync_mode::shortest_way && block.SyncMode <= sync_mode::same_period;
        // The mode matters only to way_in_period(), which is not used for a slave without a
        // period; an unknown mode is therefore accepted there.
        return block.DriveStartDistance >= 0 && (known_mode || slave.period == 0) &&
               fits(block.DriveSlaveSync, slave.period) && fits(block.DriveMasterSync, link.units().period);
    }

    static bool take_limits(Block& block)
    {
        const ModuloRecord& slave = object_of(block.SlaveLatch).modulo;
        MovementValues values = {.speedPos = to_drive_speed(slave, block.Velocity),
                                 .accelPos = to_drive_speed(slave, block.Acceleration)};
        // DriveMasterSpeed is only checked here, not computed. Numbers that are not finite have to
        // be refused before the small values are replaced and compared.
        if (!all_finite(values.speedPos, values.accelPos, block.DriveMasterSpeed))
            return false;
        // This may change both values, so they are copied to the block and compared with the least
        // ones afterwards.
        replace_small_values(*block.SlaveLatch, values, true);
        block.DriveVelocity = values.speedPos;
        block.DriveAcceleration = values.accelPos;
        return static_cast<double>(values.speedPos) > least_speed &&
               static_cast<double>(values.accelPos) > least_acceleration;
    }

    static uint16_t take_inputs(Block& block)
    {
        // These belong to the previous coupling; a latch left set would show InSync before the
        // slave has caught up again.
        block.StartSyncLatch = false;
        block.InSyncLatch = false;
        block.InSyncShown = false;
        if (const uint16_t error = take_standard_ratio(block))
            return error;
        if (!take_limits(block) || !take_positions(block))
            return error::input_parameter_invalid;
        // The position of an axis is known at once. That of a `MasterParID` is checked in
        // master_value(), when the drive has answered.
        return master_of(block).is_axis() ? check_not_past_sync(block, block.MasterLatch->status.position)
                                          : 0;
    }

    /// Only the value of a `MasterParID` has to be asked for.
    static bool needs(const Block& block, Stage stage)
    {
        return stage != Stage::master_value || !master_of(block).is_axis();
    }

    static uint16_t master_value(Block& block, int32_t position)
    {
        // Kept for taken(), which has no newer position for a master that is a parameter.
        block.MasterValue = position;
        return check_not_past_sync(block, position);
    }

    // ---- The program

    static int32_t slave_distance(const Block& block)
    {
        const ModuloRecord& slave = object_of(block.SlaveLatch).modulo;
        if (slave.period == 0)
            return block.DriveSlaveSync - block.SlaveLatch->status.position;
        // With a period of 3600, a sync position of 300 and the slave at 3500, the difference is
        // -3200: shortest_way and positive go 400 forwards, negative and same_period go 3200 back.
        // 64 bits leave room for adding a period.
        const int64_t difference = int64_t{block.DriveSlaveSync} - position_of(slave).inside;
        return static_cast<int32_t>(way_in_period(difference, slave.period, block.SyncModeLatch));
    }

    static bool awaits_start(const Block& block) { return actual_state(block) == waiting; }
    static void place_start(const Block& block, AutomatList& automat)
    {
        const MasterLink link = master_of(block);
        // Reaching this master position raises the event that ends `waiting`.
        add_start_position(automat, link, start_point(block));
        automat.set(aut::start_interval, link.start_interval());
    }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        using namespace automat_event;
        using namespace event_attribute;
        const MasterLink link = master_of(block);

        automat.master(link.source());
        place_start(block, automat);
        add_master_speed(block, automat);
        automat.state(waiting).events({{start_position, at_once, catching_up}});

        // While the master covers the start distance, the slave covers its own distance within the
        // given limits. The end of this state is therefore the master's sync position, and the
        // gear takes over there.
        add_factors(block, automat.state(catching_up).set(aut::cam, cam_index::point))
            .set(aut::compensation, compensation_mode::distances)
            .set(aut::master_distance, block.DriveStartDistance)
            .set(aut::slave_distance, slave_distance(block))
            .set(aut::max_slave_speed, block.DriveVelocity)
            .set(aut::max_acceleration_1, block.DriveAcceleration)
            .set(aut::max_acceleration_2, block.DriveAcceleration)
            .events({{state_end, at_state_end, in_gear}});

        // The event leads back into the same state, so the automat remains in gear and watch()
        // goes on seeing in_gear.
        add_factors(block, automat.state(in_gear).set(aut::cam, cam_index::line))
            .events({{before_state, at_once, in_gear}});
        automat.command(ncSTART);
        return 0;
    }

    /// An automat that starts behind its start point catches up from there, and would be in gear at the wrong place.
    static Wish taken(Block& block, uint8_t)
    {
        // An axis gives its present position, a `MasterParID` only the value that was read before
        // the program.
        const int32_t position =
            master_of(block).is_axis() ? block.MasterLatch->status.position : block.MasterValue;
        // This is stricter than check_not_past_sync(). With the start point at 3000 and the sync
        // position at 5000, a master without a period at 4000 passes that check, but is stopped
        // here.
        if (!is_past_start(block, position))
            return {};
        return {.what = Wish::For::stop, .error = error::master_sync_position_unreachable};
    }

    static float stop_deceleration(const Block& block)
    {
        const MovementValues limits = limits_by_type(*block.SlaveLatch);
        const float wanted = block.DriveAcceleration;
        // The block has no input for a deceleration, so its acceleration serves if the axis allows
        // it in both directions; otherwise the axis limit is taken.
        return wanted <= limits.decelPos && wanted <= limits.decelNeg ? wanted : limits.decelPos;
    }

    // ---- While coupled

    static Wish watch(Block& block)
    {
        const uint8_t state = actual_state(block);
        // The latch keeps what was seen. If the automat passes through catching_up between two
        // calls, it stays false and StartSync is never shown.
        block.StartSyncLatch |= state == catching_up;
        if (state == in_gear && !block.InSyncLatch) {
            // Set once per start, so that the ratio is noted only on the first call in gear.
            block.InSyncLatch = true;
            note_ratio_in_force(block.SlaveLatch);
        }
        return {};
    }

    // No new edge of Execute is taken until the slave has been in gear.
    static bool takes_edge(const Block& block) { return block.InSyncLatch; }

    static void show(Block& block, Phase phase)
    {
        const bool coupled = phase == Phase::coupled;
        block.StartSync = coupled && block.StartSyncLatch && !block.InSyncLatch;
        // shows_reached() stands first so that it runs in each phase, not only while coupled.
        block.InSync = shows_reached(block.InSyncLatch, block.Execute, block.InSyncShown) && coupled;
    }
};

} // namespace
} // namespace motion_library

void MC_GearInPos(MC_GearInPos_typ* block)
{
    motion_library::run_coupling<motion_library::GearInPos>(*block);
}
