#include "core/texts/message_text.h"

namespace nc_manager
{

void message_text(global_block&, nc_msg_text_req& request)
{
    request.status = text_status::no_buffer;
    request.lines = 0;
}

void message_text_export(MC_NC_LIST* manager, nc_msg_text_req* request, uint16_t)
{
    message_text(*static_cast<global_block*>(manager), *request);
}

} // namespace nc_manager
