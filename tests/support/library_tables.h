/// The tables in which a component module describes itself, from plain texts.
#pragma once

#include "life_cycle/library_info.h"

#include <cstring>
#include <string>
#include <utility>
#include <vector>

class LibraryTables
{
public:
    LibraryTables(const std::string& package, const std::string& package_version, const std::string& name,
                  const std::string& version,
                  const std::vector<std::pair<std::string, std::string>>& properties,
                  unsigned long revision = 200)
    {
        std::vector<std::string> texts = {package, package_version, name, version};
        data_ = {revision, 0, 1, 2, 3, static_cast<unsigned long>(properties.size()), first_pair, 0, 0};
        for (const auto& [key, value] : properties)
            for (const std::string* text : {&key, &value}) {
                data_.push_back(texts.size());
                texts.push_back(*text);
            }
        data_.push_back(0);
        write_strings(texts);
    }

    const vorta::Internal::StringArrayData* strings() const
    {
        return reinterpret_cast<const vorta::Internal::StringArrayData*>(strings_.data());
    }
    const unsigned long* data() const { return data_.data(); }

private:
    static constexpr unsigned long first_pair = 9;

    /// All entries, then the texts, each with its NUL.
    void write_strings(const std::vector<std::string>& texts)
    {
        constexpr size_t entry_size = sizeof(vorta::Internal::StringArrayData);
        strings_.resize(texts.size() * entry_size);
        for (size_t i = 0; i < texts.size(); ++i) {
            const vorta::Internal::StringArrayData entry{uint32_t(strings_.size() - i * entry_size),
                                                         uint32_t(texts[i].size())};
            std::memcpy(&strings_[i * entry_size], &entry, entry_size);
            strings_.append(texts[i].c_str(), texts[i].size() + 1);
        }
    }

    std::string strings_;
    std::vector<unsigned long> data_;
};
