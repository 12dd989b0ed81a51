/*
 * Turns names into buses, idents and data points, and moves cyclic data between the memory of
 * modules and the frames. A name is taken apart by sscanf forms, what it means is put into
 * targets_, and its place there becomes the ident for later calls. Data points hold plain pointers
 * to both sides, so copying needs no further lookup. All of this state belongs to one instance,
 * which can be replaced as a whole.
 */
#include "powerlink/driver.h"

#include <algorithm>
#include <cstring>

#include "runtime/clock.h"

namespace platform::powerlink
{
namespace
{

constexpr const char* system_time_point = "%ID.SYSTIME";
constexpr unsigned all_nodes = 255;
constexpr unsigned message_node = 252;
constexpr unsigned request_channel = 253;
constexpr unsigned message_channel = 252;

/// Returns true when the whole text has the form.
template <class... Numbers>
bool scan(const std::string& text, const char* form, Numbers*... numbers)
{
    // Stays -1 when the text breaks off before the end of the form, since %n is then not reached.
    // %n itself is not counted in the result of sscanf. "PL1/3" fails for "PL%u": one number is
    // read, but the end is 3 and the size 5.
    int end = -1;
    const std::string whole_form = std::string(form) + "%n";
    return std::sscanf(text.c_str(), whole_form.c_str(), numbers..., &end) ==
               static_cast<int>(sizeof...(numbers)) &&
           end == static_cast<int>(text.size());
}

std::unique_ptr<Driver>& current()
{
    static std::unique_ptr<Driver> instance = std::make_unique<Driver>();
    return instance;
}

} // namespace

PlkBus& Driver::add_bus(const std::string& interface_name, uint32_t cycle_time)
{
    // A second call for the same name keeps the first cycle time.
    if (PlkBus* existing = find_bus(interface_name))
        return *existing;
    // Each bus has its own allocation, because targets keep pointers to it while the list grows.
    // Its number is its index + 1.
    buses_.push_back(
        std::make_unique<PlkBus>(interface_name, static_cast<uint32_t>(buses_.size() + 1), cycle_time));
    return *buses_.back();
}

PlkBus* Driver::find_bus(const std::string& interface_name)
{
    const auto found = std::find_if(buses_.begin(), buses_.end(),
                                    [&](const auto& bus) { return bus->interface_name == interface_name; });
    return found != buses_.end() ? found->get() : nullptr;
}

PlkBus* Driver::find_bus(uint32_t number)
{
    // Number 0 wraps around to the largest value and so finds nothing.
    return number - 1 < buses_.size() ? buses_[number - 1].get() : nullptr;
}

// ---- Names

uint32_t Driver::ident_of(const Target& target)
{
    // The same target gets the same ident again. Entries are never removed, which keeps the idents
    // that were given out valid.
    const auto found = std::find_if(targets_.begin(), targets_.end(), [&](const Target& known) {
        return known.kind == target.kind && known.bus == target.bus && known.drive == target.drive;
    });
    if (found != targets_.end())
        return static_cast<uint32_t>(found - targets_.begin() + 1);
    targets_.push_back(target);
    return static_cast<uint32_t>(targets_.size());
}

uint32_t Driver::ident_of(const std::string& name)
{
    unsigned number = 0, node = 0;
    if (scan(name, "PL%u", &number) && find_bus(number) != nullptr)
        return ident_of({TargetKind::interface, find_bus(number), nullptr});
    if (scan(name, "PL%u/%u", &number, &node)) {
        PlkBus* bus = find_bus(number);
        SimulatedDrive* drive = bus != nullptr ? bus->find(static_cast<uint16_t>(node)) : nullptr;
        return drive != nullptr ? ident_of({TargetKind::node, bus, drive}) : 0;
    }
    // Searches from the end, as the interface name may have dots of its own: "SL1.IF1.ST3" is
    // station 3 of "SL1.IF1".
    const size_t station = name.rfind(".ST");
    if (station == std::string::npos || !scan(name.substr(station), ".ST%u", &node))
        return 0;
    PlkBus* bus = find_bus(name.substr(0, station));
    SimulatedDrive* drive = bus != nullptr ? bus->find(static_cast<uint16_t>(node)) : nullptr;
    return drive != nullptr ? ident_of({TargetKind::tree_node, bus, drive}) : 0;
}

uint32_t Driver::open_channel(const std::string& name)
{
    unsigned number = 0, node = 0, channel = 0;
    if (!scan(name, "PL%u/%u/%u", &number, &node, &channel))
        return 0;
    PlkBus* bus = find_bus(number);
    if (bus == nullptr)
        return 0;
    // Must come before the test for the request channel, which turns all other channels away.
    if (channel == message_channel && (node == all_nodes || node == message_node))
        return ident_of({TargetKind::messages, bus, nullptr});
    if (channel != request_channel)
        return 0;
    if (node == all_nodes)
        return bus->has_broadcast_requests ? ident_of({TargetKind::broadcast_requests, bus, nullptr}) : 0;
    SimulatedDrive* drive = bus->find(static_cast<uint16_t>(node));
    return drive != nullptr ? ident_of({TargetKind::node_requests, bus, drive}) : 0;
}

const Target* Driver::find(uint32_t ident) const
{
    // Ident 0 wraps around and gives NULL. The pointer holds only until a new target is added,
    // since the vector may move.
    return ident - 1 < targets_.size() ? &targets_[ident - 1] : nullptr;
}

// ---- Data points

Status Driver::create_data_point(const std::string& name, void* memory, uint32_t task_class, uint32_t& handle)
{
    // As it stands here, the point is the system time: an input of four bytes without a frame.
    // find_place() changes it for the other names.
    DataPoint point{name, static_cast<uint8_t*>(memory), task_class, nullptr, sizeof(uint32_t), false};
    if (name != system_time_point)
        if (const Status failed = find_place(name, point))
            return failed;
    data_points_.push_back(std::move(point));
    // Counts on after end_data_points(), so an old handle is not given out twice.
    handle = ++last_handle_;
    return status::done;
}

Status Driver::find_place(const std::string& name, DataPoint& point)
{
    unsigned number = 0, node = 0, offset = 0, length = 0;
    char letter = 0;
    const bool network_time = scan(name, "%%IDPL%u.%u.NETTIME", &number, &node);
    // "%IBPL1.3.8:SINT[4]" gives letter I, bus 1, node 3, offset 8 and length 4.
    if (!network_time && !scan(name, "%%%cBPL%u.%u.%u:SINT[%u]", &letter, &number, &node, &offset, &length))
        return status::powerlink_name_unknown;
    PlkBus* bus = find_bus(number);
    // Node 255 is no drive but stands for the broadcast frame of the bus.
    SimulatedDrive* drive =
        bus != nullptr && node != all_nodes ? bus->find(static_cast<uint16_t>(node)) : nullptr;
    if (bus == nullptr || (node != all_nodes && drive == nullptr))
        return status::powerlink_name_unknown;
    if (network_time) {
        if (drive == nullptr)
            return status::powerlink_name_unknown;
        point.frame = drive->network_time_word();
        return status::done;
    }
    if (std::strchr("QIR", letter) == nullptr)
        return status::powerlink_name_unknown;
    // The offset is tested first so that the subtraction cannot wrap around. At offset 1488 two
    // bytes are left.
    if (length == 0 || offset >= largest_frame || length > largest_frame - offset)
        return status::offset_outside_frame;
    // Q and R both mean the output frame, but only Q writes to it; R is copied with the inputs.
    // The point keeps an address inside the vector, which must therefore not be resized while the
    // point exists.
    std::vector<uint8_t>& frame = drive == nullptr ? bus->broadcast_frame
                                  : letter == 'I'  ? drive->input_frame()
                                                   : drive->output_frame();
    point.frame = &frame[offset];
    point.length = length;
    point.output = letter == 'Q';
    return status::done;
}

void Driver::copy_inputs(uint32_t task_class, uint64_t cycle_start)
{
    // Keeps the low 32 bits, so the time wraps around after about 71 minutes. All points of this
    // call get the same value.
    const uint32_t time = static_cast<uint32_t>(io_time_base + cycle_start);
    for (const DataPoint& point : data_points_)
        if (point.task_class == task_class && !point.output)
            std::memcpy(point.memory, point.frame != nullptr ? static_cast<const void*>(point.frame) : &time,
                        point.length);
}

void Driver::copy_outputs(uint32_t task_class)
{
    for (const DataPoint& point : data_points_)
        if (point.task_class == task_class && point.output)
            std::memcpy(point.frame, point.memory, point.length);
}

// ---- Cycles

uint64_t Driver::next_bus_cycle() const
{
    uint64_t next = UINT64_MAX;
    for (const auto& bus : buses_)
        next = std::min(next, bus->next_cycle());
    return next;
}

void Driver::run_bus_cycle(uint64_t now)
{
    // A cycle whose time has already passed is due as well.
    for (const auto& bus : buses_)
        if (bus->next_cycle() <= now)
            bus->run_cycle(now);
}

Driver& driver() { return *current(); }

// Destroys the old driver with its buses and targets: references from driver() and idents from
// before must not be used any more.
void renew_driver() { current() = std::make_unique<Driver>(); }

} // namespace platform::powerlink
