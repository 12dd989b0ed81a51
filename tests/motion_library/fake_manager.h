/// An NC manager that does nothing by itself: it keeps what the library asks of it, and each command is done in the next
/// cycle unless a test wants something else. With it, the library runs alone.
///
///     FakeManager manager;
///     manager.start_library();
///     manager.power_up();
///     MC_MoveAbsolute(&move);
///     EXPECT_EQ(manager.list.back().par_ids(), ...);
#pragma once

#include "bench/controller.h"
#include "state/library_records.h"
#include "state/library_state.h"

#include <cstdint>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

struct SentEntry
{
    uint16_t par_id;
    std::vector<uint8_t> value;

    template <class T>
    T as() const
    {
        T result;
        std::memcpy(&result, value.data(), sizeof(T));
        return result;
    }
};

struct SentList
{
    DRX40AXIS_typ* axis;
    uint16_t action;
    uint16_t fb_id;
    uint16_t flag;
    uint16_t mode;
    std::vector<SentEntry> entries;

    std::vector<uint16_t> par_ids() const;
    /// Returns the value of the first entry for the parameter.
    template <class T>
    T value(uint16_t par_id) const
    {
        for (const SentEntry& entry : entries) {
            if (entry.par_id == par_id)
                return entry.as<T>();
        }
        throw std::runtime_error("not in the list: " + std::to_string(par_id));
    }
};

struct SentCommand
{
    DRX40AXIS_typ* axis;
    uint16_t subject;
    uint16_t action;
    uint16_t fb_id;
};

struct BlockEvent
{
    uint16_t code;
    uint16_t fb_id;
    uint16_t info;
    bool operator==(const BlockEvent&) const = default;
};

struct FakeNode
{
    uint8_t channels = 1;
    uint16_t interface = interface_type::emulated;
};

class FakeManager
{
public:
    using Handler = std::function<void(const SentCommand&)>;
    static constexpr uint16_t any_action = 0; ///< stands for the actions of a subject that have no handler

    explicit FakeManager(std::vector<FakeNode> nodes = {{}});
    ~FakeManager();

    DRX40AXIS_typ& axis(int channel = 0) { return channels_[channel].axis[0]; }
    DRX40AXIS_typ& virtual_axis(int channel = 0) { return channels_[channel].axis[1]; }
    nc_object& object(const DRX40AXIS_typ& axis) { return *axis.head.nc_object; }
    motion_library::McObj& library_object(const DRX40AXIS_typ& axis)
    {
        return motion_library::object_of(&axis);
    }
    nc_module& node(int index = 0) { return nodes_[index]; }

    void start_library();
    void stop_library();
    /// NC cycles: answers to the commands, then the library's begin hook.
    void cycle(int count = 1);
    /// Brings all drives up; the axes are usable, homed and switched on as `MC_Power` leaves them.
    void power_up();

    // What the library did.
    std::vector<SentList> lists;
    std::vector<SentCommand> commands;
    std::vector<SentEntry> written; ///< single parameters
    std::vector<BlockEvent> events;
    std::vector<nc_err_rec> errors;

    // What a test wants to happen.
    std::optional<uint16_t> next_result; ///< answer to the next command instead of "accepted"
    enum class ListEnd
    {
        done,
        error,
        refused,
        none
    } list_end = ListEnd::done;
    /// What the drive answers to single reads, read lists and in its cyclic data; cyclic writes arrive here too.
    std::map<uint16_t, int32_t> parameters;
    /// By subject and action, what happens when a command is accepted. A test adds its own or replaces one.
    std::map<std::pair<uint16_t, uint16_t>, Handler> handlers;
    /// For handlers: the answer comes in the next cycle.
    void next_cycle(std::function<void()> answer) { answers_.push_back(std::move(answer)); }
    /// The type code and the length of parameters. Any other one has type 7 and the length of the table.
    std::map<uint16_t, std::pair<uint16_t, uint16_t>> types;
    motion_library::EncoderData position_data = {};     ///< of the encoder that is asked for
    std::function<void(DRX40AXIS_typ&)> home = nullptr; ///< what the drive does in a homing
    uint16_t list_status = 0;                           ///< answer of `ncalloc` for the manager's own record

    bench::Controller controller;
    MC_NC_LIST nc_list = {};
    ncNET_GLOBAL net_global = {};
    MultiAxTrace trace = {};

private:
    struct Channel
    {
        nc_object object[2] = {};
        nc_axis_record record[2] = {};
        DRX40AXIS_typ axis[2] = {};
        nc_status_block status = {};
        uint8_t to_drive[32] = {};
        uint8_t from_drive[40] = {};
        uint8_t monitor[16] = {};
    };

    static uint16_t allocate(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, void** out);
    static uint16_t act(nc_object* object, uint16_t subject, uint16_t action, uint16_t fb_id);
    void add_handlers();
    void read_into(void* destination, uint16_t par_id);
    void exchange_cyclic_data(Channel& channel);
    std::pair<uint16_t, uint16_t> type_of(uint16_t par_id) const;
    void take_list(DRX40AXIS_typ& axis, uint16_t action, uint16_t fb_id);
    void take_read_list(DRX40AXIS_typ& axis, uint16_t action, uint16_t fb_id);
    void add_channel(nc_module& node, Channel& channel, uint16_t index, const FakeNode& description);

    std::deque<Channel> channels_;
    std::deque<nc_module> nodes_;
    nc_list_ele element_ = {};
    std::vector<std::function<void()>> answers_;
};
