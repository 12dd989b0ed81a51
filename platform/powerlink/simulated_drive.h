/// A drive on the simulated POWERLINK bus, as the controller sees it: its way into the network, its boot states, its
/// software with identification and download, its cyclic frames, and a store of parameters. Its status word follows the
/// commands, but it controls no motor: a test fills its values, scripts them or lets it refuse. A restart forgets values,
/// cyclic lists, function blocks and status, and keeps what the test has set.
///
///     auto& drive = plc.bus("IF1", 2ms).drive(3);
///     drive.set<uint32_t>(parid::trace_max_length, 4096);
///     drive.refuse(parid::general_status, 7);
///     drive.faults.silent = true;
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "drive_frames.h"
#include "powerlink/block_transfer.h"
#include "powerlink/cyclic_exchange.h"
#include "powerlink/drive_request.h"
#include "powerlink/drive_software.h"
#include "powerlink/drive_values.h"
#include "powerlink/frame_layout.h"
#include "powerlink/simulated_axis.h"
#include "runtime/clock.h"
#include "status_numbers.h"

namespace platform::powerlink
{

/// States of a node in the network.
namespace node_state
{
inline constexpr uint32_t absent = 0;
inline constexpr uint32_t starting = 2;
inline constexpr uint32_t identified = 3;
inline constexpr uint32_t acyclic = 4;
inline constexpr uint32_t cyclic = 5;
inline constexpr uint32_t fatal_error = 15;

/// Parameter requests reach the node.
constexpr bool is_reachable(uint32_t state)
{
    return state == acyclic || state == cyclic || state == 7 || state == 8;
}
} // namespace node_state

/// What the drive, or a card in one of its slots, says of itself.
struct HardwareUnit
{
    uint32_t product_type = 0;
    uint32_t product_code = 0;
    uint32_t serial_number = 0;
    uint16_t revision = 0;
    uint32_t status = 3; ///< 3 = complete
};

class SimulatedDrive
{
public:
    explicit SimulatedDrive(uint16_t node) : node_(node) { power_on(); }

    // What it is.
    uint8_t type = 8; ///< 1, 4 to 9, 12 or 18
    uint8_t hardware_revision = 1;
    uint8_t power_stages = 2;
    std::map<uint32_t, HardwareUnit> hardware = {
        {0, {1, 12345, 42, 0x4130}}}; ///< 0 = the drive, 2 on = its slots
    uint8_t slots = 0;
    std::string order_text = "DRAXIS SAMPLE DRIVE 1";
    std::string motor_text = std::string(48, '\0'); ///< 16 characters serial number, 32 order number
    DriveSoftware software;
    bool has_identification = true; ///< old drives tell their software module by module
    uint32_t station_flags = 0;     ///< 0x20 = multiplexed
    uint32_t station_value = 5000;  ///< 0 or 4553 = no system data over the cyclic channel
    FrameLayout layout;
    std::vector<std::string> plugged_entries; ///< in the hardware tree, as texts

    uint16_t node() const { return node_; }
    /// By its type.
    uint8_t channels() const { return type < 5 ? 1 : type < 12 ? 2 : 3; }

    // How long things take, in µs.
    uint32_t start_time = 50'000;  ///< from power or reset until it is reachable
    uint32_t system_time = 20'000; ///< from the command until its operating system runs
    uint32_t ready_time = 20'000;  ///< from then until its parameters are enabled
    MovementTimes movement_times;

    // Its life.
    void power_on(uint16_t state_after_start = boot_state::operating_system);
    void power_off();
    uint32_t state() const { return forced_state_ != no_state ? forced_state_ : state_; }
    /// Keeps the network state, whatever the drive does, until it is released.
    void force_state(uint32_t state) { forced_state_ = state; }
    void release_state() { forced_state_ = no_state; }

    // Parameters.
    template <class T>
    void set(uint16_t par_id, T value, uint8_t channel = 0)
    {
        values_.preset(channel, par_id, bytes_of(value));
    }
    template <class T>
    T get(uint16_t par_id, uint8_t channel = 0)
    {
        const std::string* value = values_.find(channel, par_id);
        return Request{.data = value != nullptr ? *value : std::string()}.value<T>();
    }
    /// Returns a data block that the controller may read, or that it has written. `index` for those that have several.
    std::string& block(uint16_t par_id, uint16_t index = 0, uint8_t channel = 0)
    {
        return blocks_[{channel, par_id, index}];
    }
    /// The next `times` requests for the parameter are refused.
    void refuse(uint16_t par_id, uint16_t error, uint32_t info = 0, int times = 1'000'000'000)
    {
        refusals_[par_id] = {error, info, times};
    }
    /// Answers in place of the drive; `false` leaves the request to the drive.
    using Script = std::function<bool(const Request&, Answer&)>;
    void script(uint16_t par_id, Script script) { scripts_[par_id] = std::move(script); }
    /// Returns all requests that have reached the drive, in order.
    const std::vector<Request>& requests() const { return requests_; }
    int written(uint16_t par_id) const;

    /// Enters an error or a warning into the list that the controller reads. An error ends the axis's movement.
    void raise_error(uint16_t number, uint32_t info = 0, uint8_t channel = 0,
                     SimulatedAxis::Kind axis = SimulatedAxis::real_axis)
    {
        behaviour_[channel].axis[axis].raise_error(input_[channel], number, info,
                                                   now_ + movement_times.to_rest);
    }

    // Cyclic data of a channel: what the drive sends, and what has come.
    input_image& input(uint8_t channel = 0) { return input_[channel]; }
    const output_image& output(uint8_t channel = 0) const { return output_[channel]; }
    uint32_t network_time() const { return network_time_; }

    struct Faults
    {
        bool silent = false;         ///< answers no request
        bool stale_sequence = false; ///< answers carry the number of the request before
        int answer_cycles = 2;       ///< until an acyclic answer is there
        int lost_frames = 0;         ///< so many input frames don't arrive
    } faults;

    // For the bus and its driver.
    void run_cycle(uint64_t now, uint32_t cycle);
    Status send(const void* frame, uint32_t length);
    /// A frame to all drives gets no answer.
    void receive_broadcast(const void* frame, uint32_t length);
    Status receive(void* buffer, uint32_t size, uint32_t& length);
    std::vector<uint8_t>& output_frame() { return output_frame_; }
    std::vector<uint8_t>& input_frame() { return input_frame_; }
    uint8_t* network_time_word() { return reinterpret_cast<uint8_t*>(&network_time_); }

private:
    friend struct DriveServices;
    static constexpr uint32_t no_state = UINT32_MAX;
    static constexpr size_t most_requests = 3;

    struct Refusal
    {
        uint16_t error;
        uint32_t info;
        int times;
    };
    struct PendingAnswer
    {
        int cycles;
        std::string frame;
    };

    struct ChannelBehaviour
    {
        SimulatedAxis axis[2] = {SimulatedAxis(SimulatedAxis::real_axis),
                                 SimulatedAxis(SimulatedAxis::virtual_axis)};
        CyclicExchange cyclic;
    };

    Answer serve(const Request& request);
    Answer serve_by_itself(const Request& request);
    Answer write(const Request& request);
    void process_channel(uint8_t channel);
    std::string answer_frame(const std::string& frame);
    void answer_cyclic_request(uint8_t channel);
    void move_on(uint64_t now);
    void restart(uint16_t state_after_start);
    void start_operating_system();
    uint32_t general_status() const;
    bool is_ready() const { return now_ >= ready_at_; }

    const uint16_t node_;
    uint32_t state_ = node_state::absent;
    uint32_t forced_state_ = no_state;
    uint16_t boot_state_ = boot_state::boot_loader;
    uint16_t next_boot_state_ = boot_state::boot_loader;
    bool restarting_ = false;
    uint64_t now_ = 0;
    uint64_t reachable_at_ = 0;
    uint64_t system_at_ = UINT64_MAX;
    uint64_t ready_at_ = 0;

    DriveValues values_;
    std::map<std::tuple<uint8_t, uint16_t, uint16_t>, std::string> blocks_;
    std::map<uint16_t, Refusal> refusals_;
    std::map<uint16_t, Script> scripts_;
    std::vector<Request> requests_;
    std::array<BlockTransfer, 3> transfer_;
    SoftwareKind selected_module_ = SoftwareKind::operating_system;
    uint32_t selected_unit_ = 0;

    std::array<ChannelBehaviour, 3> behaviour_;
    std::array<input_image, 3> input_{};
    std::array<output_image, 3> output_{};
    std::vector<uint8_t> output_frame_ = std::vector<uint8_t>(largest_frame);
    std::vector<uint8_t> input_frame_ = std::vector<uint8_t>(largest_frame);
    uint32_t network_time_ = io_time_base;

    std::vector<PendingAnswer> pending_;
    std::string last_request_;
    std::string last_answer_;
};

} // namespace platform::powerlink
