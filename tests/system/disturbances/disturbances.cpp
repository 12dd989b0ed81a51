#include "disturbances.h"

#include "cyclic_data.h"
#include "held_locks.h"
#include "homing.h"
#include "moves.h"
#include "parameter_ids.h"
#include "parid_access.h"
#include "parid_transfer.h"
#include "polling_display.h"
#include "power_and_status.h"
#include "search_settings.h"

#include "error_numbers.h"
#include "nc_object.h"

#include <deque>
#include <set>
#include <vector>

namespace disturbances
{

namespace
{

using namespace std::chrono_literals;
namespace powerlink = platform::powerlink;

/// A block whose state has not changed for so many calls has finished its start.
constexpr int quiet_calls = 16;
constexpr int most_calls = 3000;
constexpr int longest_gap = 10; ///< calls that are left out while the blocks wait for an untimely moment
constexpr float slow = 1000;
constexpr float steep = 500'000;
constexpr uint16_t value_refused = 1002;

/// These blocks need the locks of an axis and its channel, and leave nothing behind.
class AskingBlocks
{
public:
    explicit AskingBlocks(DRX40AXIS_typ& axis)
        : parameter_{.Axis = &axis,
                     .ParID = parid::general_status,
                     .DataAddress = &value_,
                     .DataType = any_data_type,
                     .Execute = true},
          channels_{.Axis = &axis, .Execute = true}, cyclic_data_{.Axis = &axis, .Enable = true}
    {}

    void call(bench::Controller& plc)
    {
        plc.call(parameter_);
        plc.call(channels_);
        if (!cyclic_data_.Valid)
            plc.call(cyclic_data_);
    }
    bool all_served() const { return parameter_.Done && channels_.Done && cyclic_data_.Valid; }

private:
    int32_t value_ = 0;
    MC_KQ_ReadParID_typ parameter_;
    MC_KQ_GetParIDTransferInfo_typ channels_;
    MC_KQ_CyclicReadDataInfo_typ cyclic_data_;
};

/// One controller with the block under test, and the blocks that bring its axis back after each trial.
class Trials
{
public:
    Trials(const Conditions& conditions, const std::function<Subject()>& new_instance, bool simulated)
        : conditions_(conditions), new_instance_(new_instance), subject_(new_instance()),
          simulated_(simulated)
    {
        build_machine();
    }
    ~Trials() { plc_.stop(); }

    void run()
    {
        ASSERT_NO_FATAL_FAILURE(bring_up());
        ASSERT_NO_FATAL_FAILURE(run_undisturbed());
        ASSERT_NO_FATAL_FAILURE(run_beside_a_display());
        for (const Disturbance& disturbance : disturbances()) {
            for (const int calls : moments_) {
                if (calls == 0 && !disturbance.also_before_first_call)
                    continue;
                SCOPED_TRACE(testing::Message() << disturbance.name << " after " << calls << " calls, on the "
                                                << (simulated_ ? "simulated" : "emulated") << " drive");
                trial(disturbance, calls);
                if (testing::Test::HasFailure())
                    return;
            }
        }
    }

private:
    struct Disturbance
    {
        const char* name;
        std::function<void()> begin;
        bool other_block_commands = false;
        bench::SimulatedDrive* lost_drive = nullptr;
        bool also_before_first_call = false;
    };

    std::vector<Disturbance> disturbances()
    {
        std::vector<Disturbance> list;
        if (!simulated_ || conditions_.drives == Drives::simulated) {
            list.push_back({"axis changed", [this] { subject_.set_axis(virtual_axis_); }});
            if (subject_.has_master)
                list.push_back({"master changed", [this] { subject_.set_master(axis_); }});
            if (subject_.change_input)
                list.push_back({"input changed", [this] { change_input(true); }});
            list.push_back({"trigger falls", [this] { subject_.set_trigger(false); }});
            if (subject_.has_enable && !conditions_.resumes)
                list.push_back({"Enable falls for one call", [this] { lower_enable_for_a_call(); }});
            list.push_back({"stopped", [this] { stop_.Execute = true; }, true});
            list.push_back({"stopped between two calls", [this] { stop_unseen(); }, true, nullptr, true});
            list.push_back({"taken over", [this] { rival_.Execute = true; }, true});
        }
        list.push_back({"left until others get its locks", [this] { leave(); }});
        if (!conditions_.outlives_program)
            list.push_back({"loaded anew", [this] { load_anew(); }});
        if (simulated_) {
            list.push_back({"request refused", [this] { refuse_next_request_ = true; }});
            list.push_back({"answers come too late", [this] { answer_too_late(); }});
            list.push_back({"drive silent", [this] { fall_silent(); }});
            list.push_back({"drive lost", [this] { drive_->power_off(); }, false, drive_});
            if (master_drive_ != nullptr)
                list.push_back({"master lost", [this] { master_drive_->power_off(); }, false, master_drive_});
        }
        return list;
    }

    /// A user program does so to make a block take new inputs.
    void lower_enable_for_a_call()
    {
        subject_.set_trigger(false);
        next_call();
        subject_.set_trigger(true);
        EXPECT_TRUE(until([&] { return !subject_.outputs().busy || subject_.outputs().state == 0; }))
            << "the block has not noticed";
    }

    /// The block is kept waiting by another one's request, and is then not called for as long as a stop lasts, as it may
    /// happen in a slow task class. Whatever it was about to start must not start afterwards. A set-up function that the drive has
    /// begun goes on: only its own command stops it.
    void stop_unseen()
    {
        int32_t value = 0;
        MC_KQ_ReadParID_typ request = {.Axis = axis_,
                                       .ParID = parid::general_status,
                                       .DataAddress = &value,
                                       .DataType = any_data_type,
                                       .Execute = true};
        plc_.in_cycle(conditions_.task_class, [&] { plc_.call(request); });
        next_call();
        next_call();

        paused_ = stop_.Execute = true;
        until([&] { return stop_.Done || stop_.Error || stop_.CommandAborted; });
        const bool stopped = stop_.Done;
        const auto begun_setups = [&] {
            return simulated_ ? drive_->written(parid::identification_command) : 0;
        };
        const auto starts = [&, goes_on = axis_->setup.active != 0, before = begun_setups()] {
            return is_commanded() && (!goes_on || begun_setups() != before);
        };
        stop_.Execute = request.Execute = false;
        until([&] { return !stop_.Done; });
        paused_ = in_trial_ = false; // its inputs stay as they are

        bool started = false;
        for (int call = 0; call < most_calls && (request.Busy || call < quiet_calls); ++call) {
            plc_.in_cycle(conditions_.task_class, [&] { plc_.call(request); });
            started |= starts();
        }
        settle([&] { started |= starts(); });
        EXPECT_FALSE(stopped && (started || starts())) << "the block starts after the stop";
    }

    /// The axis must not run on when a halt or a stop falls into that time.
    void fall_silent()
    {
        drive_->faults.silent = true;
        plc_.run(100ms);
        drive_->faults.silent = false;
    }

    /// The drive carries out what it is asked, but the manager has given that up when the answer comes.
    void answer_too_late()
    {
        drive_->faults.stale_sequence = true;
        plc_.run(50ms);
        drive_->faults.stale_sequence = false;
    }

    /// The block is not called for so long that others get the locks that it holds. It then goes on with its trigger set.
    void leave()
    {
        paused_ = true;
        AskingBlocks others[] = {AskingBlocks(*axis_), AskingBlocks(*master_)};
        const int program = plc_.program(1, [&] {
            for (AskingBlocks& other : others)
                other.call(plc_);
        });
        for (const DRX40AXIS_typ* axis : {axis_, master_})
            forget_calls(*axis);
        EXPECT_TRUE(
            plc_.run_until([&] { return std::ranges::all_of(others, &AskingBlocks::all_served); }, 5s))
            << "the others wait for ever";
        plc_.end_program(program);
        paused_ = false;
    }

    /// Nobody calls the old instance any more, and a new one begins. It gets the locks of the old one after some seconds. What the
    /// old one has begun goes on in the drive. A new one that needs an axis at rest is refused then, until the axis has been
    /// switched off.
    void load_anew()
    {
        const auto gets_as_far = [&] { return subject_.outputs() == settled_; };
        const auto is_refused = [&] {
            const uint16_t error = subject_.outputs().error;
            return error == error::movement_not_allowed || error == error::axis_state_not_allowed ||
                   error == error::block_already_active;
        };
        in_trial_ = false;
        subject_ = new_instance_();
        for (const DRX40AXIS_typ* axis : {axis_, master_})
            forget_calls(*axis);
        begin_block();
        plc_.run_until([&] { return gets_as_far() || is_refused(); }, 5s);
        if (is_refused()) {
            in_trial_ = false;
            subject_.set_trigger(false);
            plc_.run(1500ms);
            if (is_commanded()) {
                power_.Enable = false;
                until([&] { return !power_.Busy; });
                ASSERT_NO_FATAL_FAILURE(switch_on());
            }
            begin_block();
        }
        EXPECT_TRUE(plc_.run_until(gets_as_far, 5s))
            << "the new instance stays in state " << subject_.outputs().state << ", error "
            << subject_.outputs().error << " instead of state " << settled_.state;
    }

    // ---- The machine

    DRX40AXIS_typ& add_axis(const char* name, uint16_t node, bench::AxisOptions options)
    {
        if (!simulated_) {
            options.node = node;
            return bench::emulated_axis(plc_, name, options);
        }
        options.simulation = "OFF";
        return bench::powerlink_axis(plc_, name, *bus_, node, options);
    }

    bench::SimulatedDrive* quick_drive(uint16_t node)
    {
        if (!simulated_)
            return nullptr;
        bench::SimulatedDrive& drive = bus_->drive(node);
        drive.start_time = drive.system_time = drive.ready_time = 2000;
        drive.movement_times.to_target = 10'000;
        return &drive;
    }

    void build_machine()
    {
        if (simulated_)
            bus_ = &plc_.bus("IF1", 1ms);
        drive_ = quick_drive(1);
        axis_ = &add_axis("gAxis", 1, conditions_.axis);
        master_ = virtual_axis_ = &add_axis("gVirtual", 1, {.type = ncV_AXIS});
        if (conditions_.master == MasterAxis::on_other_drive) {
            master_drive_ = quick_drive(2);
            other_axis_ = &add_axis("gOther", 2, {});
            master_ = &add_axis("gMaster", 2, {.type = ncV_AXIS});
        }
        power_.Axis = stop_.Axis = rival_.Axis = lead_in_.Axis = axis_;
        master_move_.Axis = master_;
        plc_.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc_.start();
        plc_.program(conditions_.task_class, [this] { program(); });
    }

    /// Other blocks come first, so that they can act between two calls of the one under test.
    void program()
    {
        if (comes_untimely_ && !manager_works() && ++calls_left_out_ < longest_gap)
            return;
        calls_left_out_ = 0;
        ++program_calls_;
        plc_.call(power_);
        plc_.call(stop_);
        plc_.call(rival_);
        plc_.call(lead_in_);
        plc_.call(master_move_);
        if (paused_)
            return;
        if (in_trial_ && subject_.each_call)
            subject_.each_call(calls_);
        subject_.call(plc_);
        ++calls_;
    }

    Machine machine() { return {plc_, *axis_, *master_, drive_}; }
    void next_call()
    {
        const int before = program_calls_;
        do
            plc_.cycles(1, conditions_.task_class);
        while (program_calls_ == before);
    }
    /// Returns whether the manager would refuse a command to either of the block's axes.
    bool manager_works() const
    {
        return axis_->head.nc_object->command_lock != 0 && master_->head.nc_object->command_lock != 0;
    }
    bool moves() const { return axis_->movement.subject != movement::none; }
    bool is_commanded() const
    {
        const auto state = axis_->plcopen_state;
        return state == plcopen_state::homing || state >= plcopen_state::discrete_motion;
    }

    template <class Condition>
    bool until(Condition condition)
    {
        for (int call = 0; call < most_calls && !condition(); ++call)
            next_call();
        return condition();
    }

    /// Runs until the block is no longer Busy or stays in one state; `state_changed` is called after each change.
    void settle(const std::function<void()>& state_changed = [] {})
    {
        int state = subject_.outputs().state;
        for (int call = 0, quiet = 0; call < most_calls && quiet < quiet_calls; ++call, ++quiet) {
            next_call();
            if (std::exchange(state, subject_.outputs().state) != subject_.outputs().state) {
                quiet = 0;
                state_changed();
            }
            if (list_on_its_way(*axis_)) // a long one takes many calls
                quiet = 0;
            if (!subject_.outputs().busy)
                return;
        }
    }

    void reset(DRX40AXIS_typ* axis)
    {
        if (axis != nullptr && (axis->plcopen_state == plcopen_state::error_stop ||
                                axis->message.errors != 0 || axis->message.fb_errors != 0))
            machine().execute(MC_Reset_typ{.Axis = axis});
    }

    void switch_on()
    {
        if (power_.Error) {
            power_.Enable = false;
            ASSERT_TRUE(until([&] { return !power_.Error && !power_.Busy; }));
        }
        for (DRX40AXIS_typ* axis : {axis_, virtual_axis_, other_axis_, master_})
            reset(axis);
        power_.Enable = true;
        ASSERT_TRUE(until([&] { return power_.Status; })) << "MC_Power: error " << power_.ErrorID;
        if (axis_->homing.homed == 0)
            machine().execute(MC_Home_typ{.Axis = axis_, .HomingMode = home_mode::direct});
    }

    void bring_up()
    {
        ASSERT_TRUE(
            plc_.run_until([&] { return axis_->network.initialised && master_->network.initialised; }, 60s));
        ASSERT_NO_FATAL_FAILURE(switch_on());
        Machine parts = machine();
        if (conditions_.set_up)
            conditions_.set_up(parts);
    }

    void run_at_speed(MC_MoveVelocity_typ& move)
    {
        move.Execute = false;
        next_call();
        move.Execute = true;
        ASSERT_TRUE(until([&] { return move.Axis->plcopen_state == plcopen_state::continuous_motion; }))
            << "MC_MoveVelocity: error " << move.ErrorID;
    }

    void change_input(bool changed)
    {
        if (std::exchange(input_changed_, changed) != changed)
            subject_.change_input(changed);
    }

    // ---- One trial

    void start_block()
    {
        if (subject_.has_master && !master_move_.Busy) {
            ASSERT_NO_FATAL_FAILURE(run_at_speed(master_move_));
        }
        if (conditions_.moving) {
            ASSERT_NO_FATAL_FAILURE(run_at_speed(lead_in_));
        }
        if (conditions_.switched_off) {
            power_.Enable = false;
            ASSERT_TRUE(until([&] { return !power_.Busy; }));
        }
        begin_block();
    }

    void begin_block()
    {
        subject_.set_axis(axis_);
        subject_.set_master(master_);
        Machine parts = machine();
        if (subject_.prepare)
            subject_.prepare(parts);
        next_call();
        subject_.set_trigger(true);
        in_trial_ = true;
        calls_ = 0;
    }

    /// The moments for disturbances are the calls just before and just after each change of state.
    void run_undisturbed()
    {
        SCOPED_TRACE(simulated_ ? "undisturbed on the simulated drive" : "undisturbed on the emulated drive");
        ASSERT_NO_FATAL_FAILURE(start_block());
        const size_t earlier_requests = simulated_ ? drive_->requests().size() : 0;
        settle([&] { moments_.insert({calls_ - 1, calls_}); });
        for (int calls = 0; calls < search_setting("DISTURBED_CALLS", 0); ++calls)
            moments_.insert(calls);
        if (!simulated_ || !conditions_.may_fail) {
            ASSERT_EQ(subject_.outputs().error, 0);
        }
        settled_ = subject_.outputs();
        if (simulated_)
            prepare_refusals(earlier_requests);
        clean_up(nullptr);
    }

    /// Two task classes may be locked to each other for as long as the machine runs, so that the blocks always come while the
    /// manager works on a question of the display. They get their turn all the same, and so does the display.
    void run_beside_a_display()
    {
        SCOPED_TRACE(simulated_ ? "beside a display, on the simulated drive"
                                : "beside a display, on the emulated drive");
        const Subject::Outputs expected = settled_;
        for (DRX40AXIS_typ* axis : {axis_, master_})
            displays_.emplace_back(plc_, axis, 3, 1);
        comes_untimely_ = conditions_.task_class != 1;
        ASSERT_NO_FATAL_FAILURE(start_block());
        EXPECT_TRUE(plc_.run_until([&] { return subject_.outputs() == expected; }, 5s))
            << "the block stays in state " << subject_.outputs().state << ", error "
            << subject_.outputs().error;
        clean_up(nullptr);
    }

    /// All readers have gone on meanwhile.
    void end_displays()
    {
        for (PollingDisplay& display : displays_) {
            EXPECT_TRUE(display.pause());
            EXPECT_GT(*std::ranges::min_element(display.answers), 0);
        }
        displays_.clear();
        if (std::exchange(comes_untimely_, false))
            next_call(); // the blocks see their inputs
    }

    /// The drive can refuse each parameter that the block has used.
    void prepare_refusals(size_t first_request)
    {
        for (size_t i = first_request; i < drive_->requests().size(); ++i) {
            drive_->script(drive_->requests()[i].par_id, [this](const auto&, powerlink::Answer& answer) {
                if (refuse_next_request_)
                    answer = powerlink::Answer::refused(value_refused);
                return std::exchange(refuse_next_request_, false);
            });
        }
    }

    void trial(const Disturbance& disturbance, int calls)
    {
        if (simulated_ && conditions_.fresh_drive && disturbance.lost_drive == nullptr) {
            drive_->power_off();
            until([&] { return axis_->network.initialised == 0; });
            ASSERT_NO_FATAL_FAILURE(bring_back(*drive_));
        }
        ASSERT_NO_FATAL_FAILURE(start_block());
        until([&] { return calls_ >= calls; });
        disturbance.begin();
        if (disturbance.lost_drive != nullptr) {
            const DRX40AXIS_typ& lost = disturbance.lost_drive == drive_ ? *axis_ : *master_;
            ASSERT_TRUE(until([&] { return lost.network.initialised == 0; }));
        }
        settle();
        refuse_next_request_ = false;
        if (disturbance.lost_drive == drive_ && simulated_) {
            EXPECT_FALSE(subject_.outputs().busy) << "in state " << subject_.outputs().state;
        } else {
            check_axis(disturbance);
        }
        clean_up(disturbance.lost_drive);
    }

    void check_axis(const Disturbance& disturbance)
    {
        const uint16_t error = subject_.outputs().error;
        const auto holds_soon = [&](auto condition) {
            for (int call = 0; call < quiet_calls && !condition(); ++call)
                next_call();
            return condition();
        };
        plc_.cycles(2, 2); // the axis structure shows the state a little later
        EXPECT_TRUE(holds_soon([&] { return !moves() || axis_->plcopen_state != plcopen_state::standstill; }))
            << "the axis moves in StandStill; error " << error;
        // A movement that the block has not taken over yet is none of its business.
        if (error != 0 && conditions_.after_error == AfterError::stands &&
            !disturbance.other_block_commands && !lead_in_.Busy) {
            EXPECT_TRUE(holds_soon([&] { return !moves(); })) << "the axis moves on after error " << error;
        }
        if (!subject_.outputs().busy && !rival_.Busy && !lead_in_.Busy) {
            EXPECT_FALSE(is_claimed(*axis_)) << "a claim has come to nothing; error " << error;
        }
    }

    void bring_back(bench::SimulatedDrive& drive)
    {
        next_call();
        drive.power_on(powerlink::boot_state::boot_loader); // only so the controller learns of the restart
        master_move_.Execute = false;
        bring_up();
    }

    void clean_up(bench::SimulatedDrive* lost_drive)
    {
        in_trial_ = false;
        subject_.set_trigger(false);
        settle();
        if (lost_drive != nullptr) {
            ASSERT_NO_FATAL_FAILURE(bring_back(*lost_drive));
        }
        stop_.Execute = true;
        ASSERT_TRUE(until([&] { return stop_.Done || stop_.Error || stop_.CommandAborted; }))
            << "MC_Stop hangs";
        stop_.Execute = rival_.Execute = lead_in_.Execute = false;
        ASSERT_TRUE(until([&] { return !subject_.outputs().busy && subject_.outputs().state == 0; }))
            << "the block stays in state " << subject_.outputs().state;
        next_call();
        change_input(false);
        ASSERT_NO_FATAL_FAILURE(switch_on());

        until([&] { return !rival_.Busy && !lead_in_.Busy; });
        end_displays();
        for (const DRX40AXIS_typ* axis : {axis_, virtual_axis_, master_})
            EXPECT_EQ(held_locks(*axis), "") << "locks are held";
        machine().execute(MC_MoveAbsolute_typ{.Axis = axis_,
                                              .Position = static_cast<float>(++moves_ % 2),
                                              .Velocity = 50'000,
                                              .Acceleration = steep,
                                              .Deceleration = steep,
                                              .Direction = move_direction::shortest_way});
    }

    const Conditions& conditions_;
    const std::function<Subject()>& new_instance_;
    Subject subject_;
    const bool simulated_;

    bench::Controller plc_;
    bench::PlkBus* bus_ = nullptr;
    bench::SimulatedDrive* drive_ = nullptr;
    bench::SimulatedDrive* master_drive_ = nullptr;
    DRX40AXIS_typ* axis_ = nullptr;
    DRX40AXIS_typ* virtual_axis_ = nullptr;
    DRX40AXIS_typ* other_axis_ = nullptr; ///< the real one of the master's drive
    DRX40AXIS_typ* master_ = nullptr;

    MC_Power_typ power_{};
    MC_Stop_typ stop_{};
    MC_MoveVelocity_typ rival_{.Velocity = slow, .Acceleration = steep, .Deceleration = steep};
    MC_MoveVelocity_typ lead_in_ = rival_;
    MC_MoveVelocity_typ master_move_ = rival_;

    std::set<int> moments_ = {0};
    int calls_ = 0;
    int moves_ = 0;
    bool in_trial_ = false;
    bool paused_ = false; ///< the block under test is not called
    bool input_changed_ = false;
    bool refuse_next_request_ = false;

    std::deque<PollingDisplay> displays_; ///< of the axis and its master
    Subject::Outputs settled_ = {};       ///< of the undisturbed block
    bool comes_untimely_ = false; ///< the blocks are called while the manager works, or after `longest_gap`
    int calls_left_out_ = 0;
    int program_calls_ = 0;
};

} // namespace

void run_trials(const Conditions& conditions, const std::function<Subject()>& new_instance)
{
    if (conditions.drives != Drives::simulated)
        Trials(conditions, new_instance, false).run();
    if (conditions.drives != Drives::emulated && !testing::Test::HasFailure())
        Trials(conditions, new_instance, true).run();
}

} // namespace disturbances
