/// A JSON writer whose text can be read at once. A NUL is shown as '~'.
#pragma once

#include "json/json_writer.h"

#include <algorithm>
#include <string>

namespace test_support
{

struct JsonOutput
{
    vorta::View::SendBuffer buffer{10}; ///< small, so that texts have to go on in further chunks
    vorta::View::DisplayRef display{vorta::instance_name::display};
    vorta::View::JsonWriter writer{buffer, {0, "en"}, display};

    std::string text()
    {
        const vorta::View::BufferRef all = buffer.data();
        std::string text(all.data, all.length);
        std::replace(text.begin(), text.end(), '\0', '~');
        return text;
    }
};

} // namespace test_support
