// Objects of the machine: which there are, how they stand and what errors they have.

#include "core/runtime/platform_functions.h"
#include "core/state/object_parts.h"
#include "core/xml/counted_text.h"
#include "entrances/web/error_answers.h"
#include "entrances/web/web_actions.h"
#include "error_numbers.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace nc_manager
{
namespace
{

bool is_listed(const nc_depl_rec& record)
{
    return record.owner == nc_object_kind::nc && record.object != nullptr &&
           (record.object_type == ncAXIS || record.object_type == ncV_AXIS);
}

struct number_name
{
    uint16_t number;
    const char* name;
};

constexpr number_name interface_types[] = {{interface_type::powerlink, "POWERLINK"},
                                           {interface_type::can, "CAN"},
                                           {interface_type::emulated, "PXC"}};
constexpr number_name object_types[] = {
    {ncAXIS, "ncAXIS"}, {2, "ncCNCSYS"}, {ncMODULE, "ncMODULE"}, {ncV_AXIS, "ncV_AXIS"}};
constexpr number_name owners[] = {{nc_object_kind::nc, "DRX40"}};

template <size_t Count>
void add_name(XmlText& xml, const char* attribute, const number_name (&names)[Count], uint16_t number)
{
    const auto* const found = std::find_if(std::begin(names), std::end(names),
                                           [&](const number_name& known) { return known.number == number; });
    if (found != std::end(names))
        xml.format(" %s=\"%s\"", attribute, found->name);
    else
        xml.format(" %s=\"(UINT)%u\"", attribute, number);
}

/// What the drive calls itself.
void HvcMotion_GetDriveName(XmlText& xml, const nc_object& object)
{
    const drive_node& node = node_of(object);
    const auto& order_number = node.hardware.drive.order_number;
    switch (node.virtual_kind) {
    case virtual_drive::simulated: xml.add("DRAXIS Simulation"); break;
    case virtual_drive::emulated: xml.add("DRAXIS PXC"); break;
    default:
        if (order_number[0] != '\0')
            xml.add_value({order_number, strnlen(order_number, sizeof order_number)});
        else
            xml.add("-");
    }
}

void HvcMotion_CreateNcConfig(XmlText& xml, const web_call& call)
{
    char version[7];
    nc_version_to_string(call.manager.manager_version, version);
    xml.format("NcSwId=\"DRX40\" NcSwVersionString=\"%s\" NcObjNum=\"%lu\" NcObjErrorListLen=\"%u\"", version,
               static_cast<unsigned long>(call.web.object_count),
               static_cast<unsigned>(std::size(nc_error_fifo{}.entry)));
}

void HvcMotion_CreateXmlNcObject_NcObjList(XmlText& xml, const listed_object& listed)
{
    const nc_depl_rec& record = *listed.deployed;
    xml.add("<NcObject Name=\"");
    xml.add(record.name);
    xml.add("\" InterfaceName=\"");
    xml.add(record.interface_name);
    xml.add("\"");
    add_name(xml, "InterfaceType", interface_types, record.interface_type);
    add_name(xml, "Type", object_types, record.object_type);
    xml.format(" NodeNumber=\"%u\" Channel=\"%u\"", record.node, record.channel + 1);
    add_name(xml, "NcSwId", owners, record.owner);
    xml.format(" Ident=\"0x%08lX\" HwNameDrive=\"", static_cast<unsigned long>(ident_of(listed)));
    HvcMotion_GetDriveName(xml, *record.object);
    xml.add("\" />");
}

void HvcMotion_CreateXmlAxisInfo(XmlText& xml, const listed_object& listed)
{
    const nc_object& object = *listed.deployed->object;
    const DRX40AXIS_typ& axis = axis_structure(object);
    // The structure keeps what a drive has told last, also when it is lost in the middle of a movement.
    const bool is_there = axis.network.initialised != 0;
    xml.add("<HVC_Motion_AxisInfo Name=\"");
    xml.add(listed.deployed->name);
    xml.add("\" Drive=\"");
    HvcMotion_GetDriveName(xml, object);
    xml.format("\"> <Status HomingOK=\"%u\" ControllerON=\"%u\" SimulationON=\"%u\" MovementActive=\"%u\" "
               "Position=\"%ld\" Speed=\"%.8g\" ",
               is_there && axis.homing.homed != 0, is_there && axis.controller.on != 0, axis.simulation.on,
               is_there && axis.movement.subject != 0, static_cast<long>(axis.status.position),
               is_there ? static_cast<double>(axis.status.speed) : 0);
    const axis_digital_inputs& input = axis.digital_inputs;
    xml.format("DigInEnable=\"%u\" DigInTrigger1=\"%u\" DigInTrigger2=\"%u\" DigInPosHwLimit=\"%u\" "
               "DigInNegHwLimit=\"%u\" DigInRefSwitch=\"%u\" Alarm=\"%u\" /> </HVC_Motion_AxisInfo>",
               input.enable, input.trigger1, input.trigger2, input.positive_limit, input.negative_limit,
               input.reference_switch, axis.message.shown.number != 0);
}

/// The object that was asked for, or all.
template <typename Action>
void for_objects_of(const web_call& call, Action action)
{
    if (call.object != nullptr) {
        action(*call.object);
        return;
    }
    std::for_each(call.web.object, call.web.object + call.web.object_count, action);
}

} // namespace

Failed build_object_list(web_call& call)
{
    const global_block& manager = call.manager;
    web_state& web = call.web;
    // The deployment never changes while the manager runs: the objects keep their idents.
    if (web.object != nullptr)
        return false;
    void* memory = nullptr;
    if (nc_mem_alloc_and_clear(manager.deployment_count * sizeof(listed_object), &memory) != 0) {
        call.refuse(error::web_memory_failed);
        return true;
    }
    web.object = static_cast<listed_object*>(memory);
    web.object_count = 0;
    for (uint32_t i = 0; i < manager.deployment_count; ++i)
        if (is_listed(manager.deployment[i]))
            web.object[web.object_count++].deployed = &manager.deployment[i];
    return false;
}

void HvcMotionAction_CreateNcObjList(web_call& call, XmlText& answer)
{
    answer.add("<HVC_Motion_NcObjList ");
    HvcMotion_CreateNcConfig(answer, call);
    answer.add(">");
    for_objects_of(
        call, [&](const listed_object& listed) { HvcMotion_CreateXmlNcObject_NcObjList(answer, listed); });
    answer.add("</HVC_Motion_NcObjList>");
}

void HvcMotionAction_CreateAxisInfo(web_call& call, XmlText& answer)
{
    for_objects_of(call, [&](const listed_object& listed) { HvcMotion_CreateXmlAxisInfo(answer, listed); });
}

void HvcMotionAction_CreateErrorInfo(web_call& call, XmlText& answer)
{
    for_objects_of(call, [&](const listed_object& listed) {
        HvcMotion_CreateXmlErrorList(answer, call.manager, *listed.deployed);
    });
}

void HvcMotionAction_GetBasicInfo(web_call& call, XmlText& answer)
{
    unsigned long in_error = 0;
    for_objects_of(call, [&](const listed_object& listed) {
        in_error += axis_structure(*listed.deployed->object).message.shown.number != 0;
    });
    answer.format("<HVC_Motion_BasicInfo ParTraceStatus=\"%u\" ParTraceKqModName=\"",
                  static_cast<unsigned>(HvcMotion_ParTraceStatus(call.manager)));
    answer.add_value(trace_module_name(call.web));
    answer.format("\" AxesConfigured=\"%lu\" AxesInError=\"%lu\" />",
                  static_cast<unsigned long>(call.web.object_count), in_error);
}

} // namespace nc_manager
