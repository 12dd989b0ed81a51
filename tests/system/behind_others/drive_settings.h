/// What a drive on the bus has, as its requests tell, and who has written it.
#pragma once

#include "powerlink/drive_request.h"

#include <map>
#include <set>
#include <string>
#include <vector>

namespace behind_others
{

class DriveSettings
{
public:
    /// Requests since the last call are those of this writer. Returns the present values of all parameters that it has ever written.
    std::map<uint16_t, uint32_t> written_by(const std::string& writer,
                                            const std::vector<platform::powerlink::Request>& requests);

private:
    size_t seen_ = 0; ///< requests
    std::map<uint16_t, uint32_t> values_;
    std::map<std::string, std::set<uint16_t>> by_writer_;
};

} // namespace behind_others
