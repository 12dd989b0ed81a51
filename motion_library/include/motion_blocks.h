/// All function blocks of the motion library.
#pragma once

#include "cam_calculation.h"
#include "cam_download.h"
#include "cam_dwell.h"
#include "cam_transition.h"
#include "cyclic_data.h"
#include "extended_cam_in.h"
#include "gears.h"
#include "homing.h"
#include "jog.h"
#include "moves.h"
#include "parameter_lists.h"
#include "parid_access.h"
#include "parid_transfer.h"
#include "position_compensation.h"
#include "position_records.h"
#include "power_and_status.h"
