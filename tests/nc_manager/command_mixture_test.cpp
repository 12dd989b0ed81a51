// Commands of a channel in any order, while the drive refuses, falls silent and is started again. Whatever happens, nothing
// begins to move after a stop, every command ends, and everybody who waits for one is told how.

#include "core/channels/net_phase.h"
#include "core/commands/command_reset.h"
#include "core/state/idle_task.h"
#include "kernel.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

#include <random>

namespace nc_manager
{
namespace
{

struct Action
{
    uint16_t subject;
    uint16_t action;
};

// Drawn with equal chance, so the entry that stands twice, the stop of a movement, comes up in 2
// of 25 draws.
constexpr Action actions[] = {
    {ncMOVE, ncSTOP},
    {ncMOVE, ncSTOP},
    {ncBASIS_MOVE, ncHALT},
    {ncSETUP, ncSTOP},
    {ncABS_MOVE, ncSTART},
    {ncREL_MOVE, ncINIT_AND_START},
    {ncPOS_MOVE + subject_flag::also_init, ncSTART},
    {ncHOMING, ncSTART},
    {ncHOMING, ncINIT_AND_START},
    {ncSETUP, ncSTART},
    {ncSETUP + setup_kind::phasing, ncSTART},
    {ncSETUP + setup_kind::controller, ncSTART},
    {ncPAR_LIST, ncINIT},
    {ncPAR_LIST, ncREAD},
    {ncPAR_SEQUENCE, ncINIT},
    {ncNET_COUPLING, ncSEND},
    {ncSERVICE, ncREAD},
    {ncSERVICE, ncWRITE},
    {ncGLOBAL, ncINIT},
    {ncGLOBAL, ncSAVE},
    {ncLIMITS, ncINIT},
    {ncCONTROLLER, ncINIT_AND_SWITCH_ON},
    {ncCONTROLLER, ncSWITCH_OFF},
    {ncSIMULATION, ncINIT},
    {ncMESSAGE, ncACKNOWLEDGE},
};

// make_trouble() draws for each of these anew in every round whether the drive refuses it, with a
// chance of one in four.
constexpr uint16_t refusable[] = {
    parid::start_absolute_move,    parid::stop_movement, parid::start_homing,   parid::max_speed_negative,
    parid::identification_command, parid::homing_offset, parid::general_status, parid::sequence_init};

constexpr uint32_t changing_bits[] = {
    drive_status::MOVING,    drive_status::HOMED,      drive_status::ERROR,     drive_status::WARNING,
    drive_status::VAX_ERROR, drive_status::VAX_MOVING, drive_status::EVENT_STOP};

/// One of the two axes, with what its requests point to. At the beginning all have been answered.
struct Commanded
{
    Commanded(nc_object& object, uint16_t start) : object(object)
    {
        // The third entry starts a movement of this axis. It is sent only when act() makes the
        // list three entries long.
        entry[2].par_id = start;
        axis.service.par_id = axis.service.answer = parid::jolt_time;
        axis.setup_phasing.mode = 1;
        axis.setup_controller.mode = 1;
    }

    nc_object& object;
    // Built from object, which therefore has to be declared before it.
    DRX40AXIS_typ& axis = axis_structure(object);
    float value = 1;
    par_entry_value entry[3] = {{.par_id = parid::max_speed_positive}, {.par_id = parid::max_speed_negative}};
    McObjParArray list{.done = 1, .entries = entry, .mode = par_list_mode::value};
    ParDataObjRequest sequence{.init_done = 1, .index = 1};
    NetCouplingRequest coupling{.done = 1, .par_id = 428, .send_channel = 1};

    // What the drive may be told to begin, and the last request that was out when it was stopped.
    bool may_move = false;
    bool may_set_up = false;
    uint8_t sent_before_stop = 0;
};

struct CommandMixture : testing::Test
{
    ManagedDrive drive;
    // Both refer to objects inside drive, so drive must stay declared above them.
    Commanded real{drive.axis_object, parid::start_absolute_move};
    Commanded virtual_axis{drive.virtual_axis_object, parid::vax_start_absolute_move};
    std::mt19937 random{7};

    CommandMixture()
    {
        drive.on_request = [this](const Request& request) { receive(request); };
        drive.set_value(parid::identification_quality, 1.0f);
    }

    unsigned below(unsigned limit) { return static_cast<unsigned>(random() % limit); }

    // Sees each request that reaches the drive. Asking for an error record clears the status bits
    // that belong to it, and a start is checked against what the axis may do at this moment.
    void receive(const Request& request)
    {
        switch (request.par_id) {
        case parid::drive_error_record:
            drive.status_word &= ~(drive_status::ERROR | drive_status::WARNING);
            break;
        case parid::vax_error_record: drive.status_word &= ~drive_status::VAX_ERROR; break;
        case parid::start_absolute_move:
        case parid::start_relative_move:
        case parid::start_positive_move:
        case parid::start_homing: expect_allowed(real, real.may_move); break;
        case parid::vax_start_absolute_move:
        case parid::vax_start_relative_move:
        case parid::vax_start_positive_move:
        case parid::vax_start_homing: expect_allowed(virtual_axis, virtual_axis.may_move); break;
        case parid::identification_command:
            // Only the value ncSTART begins an identification. Other values, such as a stop, may
            // come at any time.
            expect_allowed(real, real.may_set_up || request.value<uint16_t>() != ncSTART);
            break;
        }
    }

    // A start is also accepted when it carries the sequence number that was out when the stop
    // came: that request had already been sent and could not be taken back. A new start has
    // another number and fails.
    void expect_allowed(const Commanded& target, bool allowed)
    {
        const cyc_par_chan& request = drive.node.slot[0].output.request;
        EXPECT_TRUE(allowed || request.sequence == target.sent_before_stop) << request.par_id;
    }

    void act(Commanded& target, const Action& action)
    {
        nc_service_req& service = target.axis.service;
        service.data_address = &target.value;
        switch (action.subject) {
        case ncPAR_LIST: {
            if (target.object.command_lock)
                return; // the list that is under way must not change
            // Only ncINIT can move, and then in half of the cases: three entries with the start at
            // the end and the movement flag set. Otherwise two entries go out and flagWord is 0,
            // on which remember() relies.
            const bool moves = action.action == ncINIT && below(2);
            target.list.flagWord = moves ? par_list_flag::movement : 0;
            target.list.length = (moves ? 3 : 2) * sizeof target.entry[0];
            service.data_address = &target.list;
            break;
        }
        case ncPAR_SEQUENCE: service.data_address = &target.sequence; break;
        case ncNET_COUPLING: service.data_address = &target.coupling; break;
        case ncMOVE:
            if (!target.object.hprio_lock)
                target.object.axis_record->stop_lock = 1; // as the library does when it describes a stop
            break;
        }
        const uint16_t task = below(2) ? caller::in_nc_class : caller::outside_nc_class;
        // A command that was refused or found the axis busy must not change what is allowed, so
        // only accepted ones are remembered.
        if (ncaction_hw_execute(&target.object, action.subject, action.action, task) ==
            action_status::accepted)
            remember(target, action);
    }

    void remember(Commanded& target, const Action& action)
    {
        const bool sets_up = action.subject >= ncSETUP;
        if (action.action == ncSTOP || action.action == ncHALT) {
            target.may_set_up = false;
            // A stop with a subject below ncSETUP withdraws the permission to move. One from
            // ncSETUP upwards leaves may_move as it was and withdraws only the permission to set
            // up.
            target.may_move &= sets_up;
            target.sent_before_stop = drive.node.slot[0].output.request.sequence;
        } else if (sets_up) {
            target.may_set_up = true;
        } else if (action.action == ncSTART || action.action == ncINIT_AND_START ||
                   (target.list.flagWord && action.subject == ncPAR_LIST)) {
            target.may_move = true;
        }
    }

    /// What the idle task does for these commands.
    void run_idle_task()
    {
        nc_idle_msg message{};
        while (RtkReadFifo(drive.manager.message_fifo, &message, sizeof message, 0) == 0) {
            // The object whose command waits is in a for setup_parameter_table and in b for the
            // other jobs. Nothing is carried out; the step is just set so that the command goes
            // on.
            const idle_argument object =
                message.code == idle_job::setup_parameter_table ? message.a : message.b;
            object.as<nc_object>()->command_step = 2;
        }
    }

    void cycle()
    {
        if (below(8) == 0)
            drive.status_word ^= changing_bits[below(std::size(changing_bits))];
        drive.cycle();
        // The idle task comes after about every third cycle, so its messages often have to wait
        // and several may be read at once.
        if (below(3) == 0)
            run_idle_task();
    }

    void restart()
    {
        ResetCommandNcMod(drive.manager, drive.node);
        ASSERT_FALSE(TestCommandNcMod(drive.manager, drive.node));
        // Messages of the old commands have to be read before these are forgotten. Later they
        // would set command_step for a command that did not send them.
        run_idle_task();
        forget_commands(drive.manager, drive.node);
        set_net_phase(drive.node, 1);
        // The drive must answer again before the phases are run through, even if it was silent
        // when the restart was drawn.
        drive.silent = false;
        drive.cycle();
        set_net_phase(drive.node, 90);
    }

    void make_trouble()
    {
        drive.refusals.clear();
        for (const uint16_t par_id : refusable)
            if (below(4) == 0)
                drive.refusals[par_id] = {0, static_cast<uint16_t>(below(2) ? 40 : 0x8001), 0};
        drive.node.library_present = below(2);
        for (int i = 0; i < 40; ++i) {
            // Two of three commands go to the real axis, one to the virtual axis.
            if (below(3) == 0)
                act(below(3) ? real : virtual_axis, actions[below(std::size(actions))]);
            drive.silent = below(10) == 0;
            // With 40 cycles a round this restarts the drive in about one round of three.
            if (below(100) == 0)
                restart();
            cycle();
        }
        drive.silent = below(4) == 0; // sometimes for longer than a drive may take for its answer
        for (int i = 0; i < 60; ++i)
            cycle();
    }

    void calm_down()
    {
        drive.silent = false;
        drive.refusals.clear();
        // Assigned, not combined, so that errors, warnings and movements left by cycle() disappear
        // and only readiness and finished sequences remain.
        drive.status_word =
            drive_status::DRIVE_READY | drive_status::SEQUENCE_DONE | drive_status::VAX_SEQUENCE_DONE;
        for (int i = 0; i < 400; ++i) {
            // Calls the drive directly, because cycle() of the fixture would go on flipping status
            // bits and nothing would come to rest.
            drive.cycle();
            run_idle_task();
        }
    }

    void expect_rest(const Commanded& target)
    {
        const nc_axis_record& record = *target.object.axis_record;
        EXPECT_EQ(target.object.command_lock + target.object.hprio_lock, 0);
        EXPECT_EQ(record.stop_lock + record.stop_busy, 0);
        EXPECT_EQ(record.identification_running + record.sequence_busy + record.sequence_starting, 0);
        EXPECT_EQ(target.axis.setup.active, 0);
        EXPECT_EQ(target.axis.movement.subject, movement::none);

        EXPECT_NE(target.axis.service.answer, service_answer::pending);
        // Exactly one outcome has to be set: 0 would leave the user waiting, and 2 would tell him
        // two different things.
        EXPECT_EQ(target.list.done + target.list.error + target.list.refused, 1);
        EXPECT_EQ(target.sequence.init_done + target.sequence.error, 1);
        EXPECT_EQ(target.coupling.done + target.coupling.error, 1);
    }

    void expect_rest()
    {
        const channel_record& channel = drive.node.channel_state[0];
        EXPECT_EQ(channel.normal.pending + channel.hprio.pending + channel.running, 0);
        EXPECT_EQ(drive.node.slot[0].busy, 0);
        const nc_status_block& status = drive.node.status[0];
        EXPECT_EQ(status.active | status.started | status.stop_requested | status.start_pending, 0);
        EXPECT_EQ(status.identification_stop | status.setup_active, 0);
        expect_rest(real);
        expect_rest(virtual_axis);
    }
};

TEST_F(CommandMixture, AlwaysComesToRest)
{
    // All rounds use the same drive, so whatever one leaves behind burdens the next. The loop ends
    // at the first failure, and the trace names its round.
    for (int round = 0; round < 150 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        make_trouble();
        calm_down();
        expect_rest();
    }
}

} // namespace
} // namespace nc_manager
