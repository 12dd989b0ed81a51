#pragma once

// Subjects and actions of the NC actions, and the statuses that they return. An NC action is the one call
// that commands an object: the subject says what of it is meant, the action what is to be done.

#include <cstdint>

// Subjects
inline constexpr uint16_t ncMESSAGE = 1;
inline constexpr uint16_t ncLIMITS = 2;
inline constexpr uint16_t ncMOVE = 3;
inline constexpr uint16_t ncGLOBAL = 4;
inline constexpr uint16_t ncDIG_IN = 102;
inline constexpr uint16_t ncENCODER_IF = 103;
inline constexpr uint16_t ncCONTROLLER = 105;
inline constexpr uint16_t ncHOMING = 106;
inline constexpr uint16_t ncBASIS_MOVE = 130;
inline constexpr uint16_t ncREL_MOVE = 131; ///< 131 to 134 also name the kind of a running movement
inline constexpr uint16_t ncABS_MOVE = 132;
inline constexpr uint16_t ncNEG_MOVE = 133;
inline constexpr uint16_t ncPOS_MOVE = 134;
inline constexpr uint16_t ncTRIGGER_STOP = 137;
inline constexpr uint16_t ncSIMULATION = 150;
inline constexpr uint16_t ncDATA_BLOCK = 162;
inline constexpr uint16_t ncSERVICE = 165;
inline constexpr uint16_t ncMOVE_STOP = 261;
inline constexpr uint16_t ncCAM_DATA = 282;
inline constexpr uint16_t ncTRACE = 304;
inline constexpr uint16_t ncTRACE_CONFIG = 305;
inline constexpr uint16_t ncNETWORK = 403;
inline constexpr uint16_t ncNET_TRACE = 404;
inline constexpr uint16_t ncDATA_MODULE = 466;
inline constexpr uint16_t ncPAR_TABLE_FILE = 563; ///< parameter table, described in the axis structure
inline constexpr uint16_t ncPAR_SEQUENCE = 565;
inline constexpr uint16_t ncPAR_TABLE = 566; ///< parameter table, described by a ParDataObjRequest
inline constexpr uint16_t ncPAR_LIST = 567;
inline constexpr uint16_t ncNET_COUPLING = 568;
inline constexpr uint16_t ncSETUP = 0x4000; ///< + setup_kind
inline constexpr uint16_t ncNC_SYS_RESTART = 33171;

// Actions
inline constexpr uint16_t ncHALT = 219;
inline constexpr uint16_t ncACKNOWLEDGE = 257;
inline constexpr uint16_t ncSWITCH_ON = 258;
inline constexpr uint16_t ncSWITCH_OFF = 259;
inline constexpr uint16_t ncSTART = 260;
inline constexpr uint16_t ncSTOP = 261;
inline constexpr uint16_t ncWRITE = 264;
inline constexpr uint16_t ncREAD = 265;
inline constexpr uint16_t ncINFO = 268;
inline constexpr uint16_t ncLOAD = 276;
inline constexpr uint16_t ncRESET = 320;
inline constexpr uint16_t ncUPLOAD = 338;
inline constexpr uint16_t ncDOWNLOAD = 339;
inline constexpr uint16_t ncSAVE = 341;
inline constexpr uint16_t ncINIT = 512;

/// Bits that change what an action does.
namespace action_flag
{
inline constexpr uint16_t also_init = 0x200; ///< the parameters of the subject are written first
inline constexpr uint16_t as_text = 0x400;   ///< ncSERVICE: the value stands as text in the axis structure
inline constexpr uint16_t library = 0x800;   ///< parameters reserved for the library are allowed
inline constexpr uint16_t without_trace = 0x8000; ///< ncSERVICE, ncREAD: no entry in the network trace
} // namespace action_flag

/// Bits that change a movement subject (ncREL_MOVE to ncPOS_MOVE).
namespace subject_flag
{
inline constexpr uint16_t also_init = 0x2000; ///< the movement parameters are written first
} // namespace subject_flag

// Actions of single subjects
inline constexpr uint16_t ncMESSAGE_TEXT = 271;       ///< ncMESSAGE: compose the text of an error
inline constexpr uint16_t ncERROR_REACTION = 281;     ///< ncMESSAGE: write the error reaction to the drive
inline constexpr uint16_t ncERROR_READING_ON = 523;   ///< ncMESSAGE
inline constexpr uint16_t ncERROR_READING_OFF = 524;  ///< ncMESSAGE
inline constexpr uint16_t ncCONTROLLER_SPECIAL = 279; ///< ncCONTROLLER: passed on to the drive as it is
/// With the subject ncSETUP + controller, this ends a set-up that runs with the controller on.
inline constexpr uint16_t ncCONTROLLER_SETUP_STOP = 282;
inline constexpr uint16_t ncFORCE = 288;              ///< ncDIG_IN: force inputs
inline constexpr uint16_t ncREAD_HW_INFO = 322;       ///< ncNETWORK, ncSERVICE
inline constexpr uint16_t ncCLEAR_COMMAND_LOCK = 335; ///< ncNETWORK
inline constexpr uint16_t ncSEND = 352;               ///< ncNET_COUPLING: send a parameter
inline constexpr uint16_t ncRECEIVE = 353;            ///< ncNET_COUPLING: receive it in another drive
inline constexpr uint16_t ncBROADCAST = 354;          ///< ncNET_COUPLING: receive a value of the controller
inline constexpr uint16_t ncSTART_AND_SAVE = 601; ///< ncTRACE of a multi-axis trace: save when it has ended
inline constexpr uint16_t ncSAVE_RECORDING = 679; ///< ncTRACE of a multi-axis trace
inline constexpr uint16_t ncINIT_AND_SWITCH_ON = 770;  ///< ncCONTROLLER, ncSIMULATION
inline constexpr uint16_t ncINIT_AND_START = 772;      ///< ncHOMING, movements
inline constexpr uint16_t ncSIMULATION_SPECIAL = 1282; ///< ncSIMULATION: passed on to the drive as it is
inline constexpr uint16_t ncFIRST_INIT = 682;          ///< ncNETWORK: start-up, unless there was one
/// With the subject ncGLOBAL, this loads the parameters and writes them to the drive.
inline constexpr uint16_t ncINIT_FROM_MODULE = 788;
inline constexpr uint16_t ncSINGLE_INIT = 773; ///< ncNETWORK: start-up of a node that the common one left out
inline constexpr uint16_t ncINIT_WITHOUT_DOWNLOAD = 832; ///< ncNETWORK: start-up without system modules
inline constexpr uint16_t ncDOWNLOAD_AND_INIT = 851;     ///< ncPAR_SEQUENCE
inline constexpr uint16_t ncINTERFACE_NAME = 1457;       ///< ncNETWORK: into the text of the service request
inline constexpr uint16_t ncPAR_TRACE_ON = 2306;   ///< ncNETWORK: trace the entries of parameter sequences
inline constexpr uint16_t ncPAR_TRACE_OFF = 2307;  ///< ncNETWORK
inline constexpr uint16_t ncTRACE_KEEP_OFF = 4416; ///< ncNET_TRACE
inline constexpr uint16_t ncTRACE_KEEP_ON = 4437;  ///< ncNET_TRACE: keep all entries from now on
inline constexpr uint16_t ncBUS_NUMBER = 0xFFFE;   ///< ncNETWORK: gives the bus number, 0xFFFF if emulated
inline constexpr uint16_t ncTASK_CLASS = 0xFFFF;   ///< ncNETWORK: gives the task class of the drive data

// Subjects of `McNcaction_pParStruct`
inline constexpr uint16_t ncPAR_INFO = 16;               ///< ncINFO with an mc_par_info_req
inline constexpr uint16_t ncDATA_MODULE_SERVICE = 301;   ///< ncSAVE with an nc_data_module_req
inline constexpr uint16_t ncTASK_CLASS_SERVICE = 0xFFFF; ///< see task_class_action

/// The actions of the subject ncTASK_CLASS_SERVICE.
namespace task_class_action
{
inline constexpr uint16_t of_caller = 1;
inline constexpr uint16_t install_cyclic_data = 2;
} // namespace task_class_action

/// The statuses that NC actions and the manager's other calls return.
namespace action_status
{
inline constexpr uint16_t accepted = 0;
inline constexpr uint16_t busy = 1; ///< try again in the next cycle
inline constexpr uint16_t init_error = 10600;
inline constexpr uint16_t no_manager = 10690;
inline constexpr uint16_t nothing_matches = 10703;
inline constexpr uint16_t task_class_invalid = 10704;
inline constexpr uint16_t length_invalid = 10709;
inline constexpr uint16_t node_not_initialised = 10710;
inline constexpr uint16_t used_by_library = 10711;
inline constexpr uint16_t channel_missing = 10712;
inline constexpr uint16_t other_parameters = 10713; ///< the cyclic channel exists with other parameters
inline constexpr uint16_t no_action_function = 10720;
inline constexpr uint16_t object_invalid = 10721;
inline constexpr uint16_t subject_invalid = 10722;
inline constexpr uint16_t action_invalid = 10723;
inline constexpr uint16_t object_type_invalid = 10724;
inline constexpr uint16_t not_ready = 10726;
inline constexpr uint16_t version_invalid = 10728;
inline constexpr uint16_t address_missing = 10729;
inline constexpr uint16_t value_missing = 10730;
inline constexpr uint16_t structure_unused = 10731; ///< word 0 of the axis structure is 0
inline constexpr uint16_t size_invalid = 10732;
inline constexpr uint16_t refused = 10733; ///< the reason is in the object's error list
inline constexpr uint16_t not_powerlink = 10734;
inline constexpr uint16_t safety_block_invalid = 10735; ///< wrong length or kind
inline constexpr uint16_t safety_block_of_other_request = 10736;
inline constexpr uint16_t setup_mode_invalid = 10737;
inline constexpr uint16_t object_kind_invalid = 10743;
} // namespace action_status
