// Days in the life of axes that keep their positions in permanent memory. They move and are homed, restored and disturbed in
// that, and the power fails in any cycle, also between two bytes of a record. Whenever that was, the axis has to know its place
// the next day.
//
// For a longer search:
//     POWER_SEEDS="100 500" system_tests --gtest_filter='PowerFailures*'

#include "endless_machine.h"
#include "search_settings.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

namespace endless_positions
{
namespace
{

constexpr Axis axes[] = {{.period = 3600},
                         {.period = 3600, .units = 2999, .revolutions = 3, .inverted = true},
                         {.inverted = true},
                         {.units = 2999, .revolutions = 3},
                         {.period = 3600, .units = 2999, .revolutions = 3},
                         {.period = 50'000}, // more than the encoder's range
                         {}};
constexpr uint16_t permanent_variable_invalid = 29297;

/// What there is in one cycle.
struct Moment
{
    EndlessPosition_typ record;
    double increments;
    double offset; ///< NaN while the axis moves, or its position does not count
};

/// What the power may find when it fails, and what the axis may say the next day.
struct Failure
{
    EndlessPosition_typ record;
    double increments;
    Axis axis;
    std::vector<double> offsets;
    bool may_refuse;
    std::string story;
};

class Day : public EndlessMachine
{
public:
    Day(const Axis& kind, EndlessPosition_typ& record, double increments, std::mt19937& random)
        : EndlessMachine(kind, record, increments), kind_(kind), record_(record), random_(random)
    {
        network.Axis = reset.Axis = check_record.Axis = &axis;
        plc.program(2, [this] {
            plc.call(network);
            plc.call(reset);
            plc.call(check_record);
            if (check_record.Done)
                has_position_ = check_record.DataValid;
            moments_.push_back({record_, motor.increments(), offset()});
        });
    }

    /// Returns the position that the axis shows, less the way of its motor: a homing changes that, a movement does not.
    double offset() const
    {
        const bool counts =
            actual.Valid && axis.homing.homed == 1 && axis.status.speed == 0 && power_is_there_;
        return counts ? offset_of(actual.Position) : std::nan("");
    }
    bool is_same(double one, double other) const
    {
        constexpr double rounding = 4; // in the axis, its encoder and its motor
        const double difference = one - other;
        return std::abs(kind_.period != 0 ? std::remainder(difference, kind_.period) : difference) < rounding;
    }

    void home_directly() { ASSERT_EQ(home_axis(home_mode::direct, place()), 0) << story; }

    void do_something(std::vector<Failure>& failures)
    {
        moments_.erase(moments_.begin(), moments_.end() - 2);
        commanded_ = std::nan("");
        bool may_refuse = false;
        const uint32_t period = kind_.period; // the record follows a new one in the next cycle
        switch (random_() % 8) {
        case 0:
        case 1: move_somewhere(); break;
        case 2: register_again(); break;
        case 3: set_position(); break;
        case 4: change_period(); break;
        case 5: lose_contact(); break;
        default: may_refuse = home_somehow(); break;
        }
        execute(check_record);
        if (std::isnan(offset()) || !has_position_) {
            story += ", homed again";
            home_directly();
            may_refuse = true;
        }
        failures.push_back(failure(may_refuse || period != kind_.period));
    }

    /// The modules lose it before the controller does.
    Failure lose_power()
    {
        moments_.erase(moments_.begin(), moments_.end() - 2);
        plc.program(
            1,
            [this] {
                motor.encoder = {};
                motor.drive = {};
                motor.inputs = {};
            },
            true);
        power_is_there_ = false;
        plc.run(10ms);
        return failure(false);
    }

    const Axis& kind() const { return kind_; }

    std::string story;

private:
    double offset_of(float position) const
    {
        return position - (kind_.inverted ? -1 : 1) * motor.increments() * kind_.units / kind_.revolutions /
                              increments_per_revolution;
    }
    float place()
    {
        return kind_.period != 0 ? float(random_() % kind_.period) : float(int(random_() % 60'000) - 20'000);
    }
    void tell(const std::string& deed) { story += (story.empty() ? "" : ", ") + deed; }

    void move_somewhere()
    {
        tell("moves");
        go_to(place(), kind_.period != 0 ? random_() % 2 * move_direction::shortest_way : 0);
    }
    void register_again()
    {
        tell("registered again");
        register_record();
    }
    void set_position()
    {
        tell("set");
        if (kind_.period != 0) {
            EXPECT_EQ(home_axis(home_mode::set_position, place()), 0);
        }
    }
    void change_period()
    {
        constexpr uint32_t periods[] = {1000, 2500, 3600, 50'000};
        if (kind_.period == 0)
            return;
        kind_.period = periods[random_() % std::size(periods)];
        tell("period " + std::to_string(kind_.period));
        set_period(kind_.period);
    }
    /// The controller loses the drive for a moment, which does not restart.
    void lose_contact()
    {
        tell("contact lost");
        const double before = offset();
        switch_on(false);
        EXPECT_EQ(execute(network), 0);
        put_in_order();
        EXPECT_TRUE(is_same(offset(), before)) << story << ": " << offset() << " instead of " << before;
    }
    void put_in_order()
    {
        power.Enable = actual.Enable = false;
        plc.run(500ms);
        EXPECT_EQ(execute(reset), 0) << story;
        actual.Enable = true;
        plc.run(20ms);
    }

    /// Returns whether the record may have been given up.
    bool home_somehow()
    {
        constexpr uint8_t modes[] = {home_mode::direct, home_mode::absolute_encoder, home_mode::as_it_is,
                                     home_mode::restore, home_mode::restore};
        home.HomingMode = modes[random_() % std::size(modes)];
        const float position = home.Position = place();
        commanded_ = offset_of(position);
        home.Execute = true;
        const int moment = 1 + int(random_() % 60);
        tell("mode " + std::to_string(home.HomingMode));
        plc.cycles(moment);
        const bool disturbed = disturb(moment);
        EXPECT_TRUE(plc.run_until([&] { return !home.Busy && !network.Busy && !stop.Busy; }, 60s)) << story;
        home.Execute = network.Execute = stop.Execute = false;
        if (disturbed)
            put_in_order();
        plc.run(20ms);
        if (home.HomingMode == home_mode::absolute_encoder) // the position is one of the encoder's
            commanded_ = offset() + position - home.Position;
        return disturbed && home.HomingMode != home_mode::restore;
    }
    bool disturb(int moment)
    {
        const auto disturbed_by = [&](const char* what, bool& trigger, bool value) {
            story += std::string(", after ") + std::to_string(moment) + " cycles " + what;
            trigger = value;
            plc.cycles(1);
            return true;
        };
        switch (random_() % 5) {
        case 0: return disturbed_by("stopped", stop.Execute, true);
        case 1: return disturbed_by("switched off", power.Enable, false);
        case 2: return disturbed_by("contact lost", network.Execute, true);
        case 3:
            home.Position = place();
            disturbed_by("homed again", home.Execute, false);
            home.Execute = true;
            plc.cycles(1);
            return true;
        default: return false;
        }
    }

    /// The power fails between any two cycles since the last deed.
    Failure failure(bool may_refuse)
    {
        const size_t at = 1 + random_() % (moments_.size() - 1);
        Failure result{
            moments_[at - 1].record, moments_[at].increments, kind_, {commanded_}, may_refuse, story};
        // The library writes from the first byte to the last.
        std::memcpy(&result.record, &moments_[at].record, random_() % (sizeof(EndlessPosition_typ) + 1));
        for (const Moment& moment : moments_)
            if (!std::isnan(moment.offset) && std::ranges::count(result.offsets, moment.offset) == 0)
                result.offsets.push_back(moment.offset);
        return result;
    }

    Axis kind_;
    EndlessPosition_typ& record_;
    std::mt19937& random_;
    MC_KQ_NetworkInit_typ network{.Command = network_command::start};
    MC_Reset_typ reset{};
    MC_KQ_CheckEndlessPosition_typ check_record{};
    bool has_position_ = false;
    std::vector<Moment> moments_;
    /// Of the last homing: the next one may follow so soon that no cycle shows it.
    double commanded_ = std::nan("");
    bool power_is_there_ = true;
};

/// It is the next day.
void check(Failure failure, std::mt19937& random)
{
    Day day(failure.axis, failure.record, failure.increments, random);
    if (const uint16_t error = day.home_axis(home_mode::restore)) {
        EXPECT_EQ(error, permanent_variable_invalid) << failure.story;
        EXPECT_TRUE(failure.may_refuse) << failure.story;
        return;
    }
    const double now = day.offset();
    EXPECT_TRUE(std::ranges::any_of(failure.offsets, [&](double offset) { return day.is_same(offset, now); }))
        << failure.story << ": " << now << " instead of " << testing::PrintToString(failure.offsets);
}

void live(uint32_t seed, int days)
{
    std::mt19937 random(seed);
    Axis axis = axes[seed % std::size(axes)];
    EndlessPosition_typ record = {};
    double increments = random() % 60'000;
    for (int i = 0; i < days; ++i) {
        std::vector<Failure> failures;
        {
            Day day(axis, record, increments, random);
            if (i == 0)
                day.home_directly();
            else
                ASSERT_EQ(day.home_axis(home_mode::restore), 0);
            for (int deed = 0; deed < 8; ++deed)
                day.do_something(failures);
            axis = day.kind();
            increments = day.motor.increments();
            failures.push_back(day.lose_power());
        }
        for (const Failure& failure : failures)
            check(failure, random);
        increments += (int(random() % 5) - 2) * 4000.0; // turned by hand
    }
}

TEST(PowerFailures, LeaveAnAxisItsPlace)
{
    const int last = search_setting("POWER_SEEDS", 3, 1);
    for (int seed = search_setting("POWER_SEEDS", 1); seed <= last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        live(uint32_t(seed), 2);
    }
}

} // namespace
} // namespace endless_positions
