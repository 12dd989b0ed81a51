/// The acyclic parameter channel of a drive node: one request at a time, with up to 252 data bytes. It carries the
/// start-up, long values and whatever the idle task does. The requester writes the data into `node.acyclic.request` and
/// reads the answer from `node.acyclic.response`.
#pragma once

#include "core/channels/cyclic_parameter_slot.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// With this status a read has found nothing: the answer is still on its way.
inline constexpr uint32_t no_frame_yet = 20917;

/// Data bytes of a frame, and its head before them.
inline constexpr uint16_t acyclic_data_size = 252;
inline constexpr uint16_t acyclic_head_size = 4;

/// Sends a request; `handle` is the node's own channel or the broadcast channel of its interface. The caller holds the
/// node's request lock. Returns true when it fails.
Failed acyc_requ(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
                 uint16_t data_length, uint32_t handle, uint8_t value, uint8_t channel);

/// Waits for the answer and sends the request again up to `retries` times. Returns true when it fails. Frees the
/// request lock.
Failed acyc_wait_resp(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
                      uint16_t response_length, uint8_t channel, uint8_t retries);

/// Does the whole transaction, with the request lock. It waits, so it is only for the idle task and the start-up.
/// Returns true when it fails.
Failed acyc_requ_wait_resp(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
                           uint16_t data_length, uint16_t response_length, uint8_t value, uint8_t channel,
                           uint8_t retries);

/// Does the whole transaction with its data. They are copied while the request lock is held, so that no other requester can
/// change them. A frame that is longer than its data ends with zeros. Waits like the one above. Returns true when it
/// fails.
Failed acyc_write_data(drive_node& node, nc_err_rec& error, uint16_t par_id, const void* data,
                       uint16_t length, uint16_t frame_length, uint8_t value, uint8_t channel,
                       uint8_t retries);
Failed acyc_read_data(drive_node& node, nc_err_rec& error, uint16_t par_id, void* data, uint16_t length,
                      uint8_t value, uint8_t channel, uint8_t retries);

/// A service that is dropped waits for no answer any more: the channel is free for others.
void drop_service_request(drive_node& node, const nc_object& object);

/// Looks for the answer once. Returns true while it still waits. When it returns false, the request lock is free again.
bool acyc_resp(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
               uint16_t response_length, uint8_t channel);

/// These carry one frame, and return 0 or a status of the POWERLINK driver.
uint32_t nc_net_AcycWrite(drive_node& node, uint32_t handle, uint8_t value, uint8_t channel);
uint32_t nc_net_AcycRead(drive_node& node, uint8_t channel);

/// Sends a write that runs beside those of the node's other channels, as cam profiles do. The caller has filled the
/// parameter and the data of the channel's own frame. Returns true when it fails.
Failed nc_net_AcycMultiRequ(drive_node& node, nc_err_rec& error, request_type type, uint16_t data_length,
                            uint8_t value, uint8_t channel);

/// Returns true while it still waits.
bool nc_net_AcycMultiResp(drive_node& node, nc_err_rec& error, request_type type, uint8_t channel);

/// Takes at most one answer from the network, whichever channel it belongs to.
void nc_net_AcycMultiRead(drive_node& node, uint8_t channel);

} // namespace nc_manager
