/// Everything that the manager's parts share: its state and the records that make it up.
#pragma once

#include "core/state/configuration_records.h"
#include "core/state/global_block.h"
#include "core/state/network_records.h"
#include "core/state/node_records.h"
#include "core/state/node_state.h"
