/// What a drive on the bus has, as its requests tell, and which block has written it.
#pragma once

#include "powerlink/drive_request.h"

#include <map>
#include <string>
#include <vector>

namespace behind_others
{

class DriveSettings
{
public:
    /// Requests since the last call are those of the block. Returns the present values of all parameters that it has ever written.
    std::map<uint16_t, uint32_t> written_by(const std::string& block,
                                            const std::vector<platform::powerlink::Request>& requests);

private:
    size_t seen_ = 0; ///< requests
    std::map<uint16_t, uint32_t> values_;
    std::map<std::string, std::map<uint16_t, uint32_t>> by_block_;
};

} // namespace behind_others
