/*
 * Loads XML documents from the file devices into a tree and saves them back. A document owns its
 * tree and one cursor through which callers read and change it. Both directions finish the risky
 * part first: loading parses the whole text before the tree is replaced, and saving writes a
 * second file before the old one is replaced.
 */
#include "framework/documents.h"

#include "framework/framework_status.h"
#include "runtime/stores.h"

#include <fstream>

namespace platform
{
namespace
{

namespace fs = std::filesystem;

/// No user can give this name: a backslash in a file name parts folders.
constexpr char temporary_name[] = "\\saving";

/// Returns a status of the file devices as a status word.
long file_error(Status failure) { return framework_status::error(0xC0000000 | failure); }

// A status other than done is a failure. Folders count as missing files.
Status read_file(const char* file, const char* device, std::string& content)
{
    fs::path path;
    if (const Status failure = stores().files.path(device, file, path))
        return failure;
    std::error_code error;
    if (!fs::is_regular_file(path, error))
        return status::file_missing;
    const uintmax_t size = fs::file_size(path, error);
    // The size is checked before memory is taken for the content.
    if (error || size > largest_xml_text)
        return status::host_error;
    content.resize(size_t(size));
    // If the file has shrunk since its size was asked, the read comes up short, which makes the
    // stream fail and gives host_error.
    return std::ifstream(path, std::ios::binary).read(content.data(), std::streamsize(size))
               ? status::done
               : status::host_error;
}

Status replace_file(const char* file, const char* device, const std::string& content)
{
    fs::path path;
    if (const Status failure = stores().files.path(device, file, path))
        return failure;
    std::error_code error;
    // A path without a file name, or one that names a folder, can't be replaced. A file that
    // doesn't exist yet is fine.
    if (!path.has_filename() || (fs::exists(path, error) && !fs::is_regular_file(path, error)))
        return status::file_missing;
    if (stores().files.find(device)->is_full())
        return status::host_error;

    // The temporary file lies in the same folder, so the rename stays within one file system and
    // swaps the file in a single step.
    const fs::path temporary = path.parent_path() / temporary_name;
    std::ofstream stream(temporary, std::ios::binary);
    stream.write(content.data(), std::streamsize(content.size()));
    stream.close();
    // The stream is tested after close(), since buffered bytes may fail to reach the disk until
    // then.
    if (stream)
        fs::rename(temporary, path, error);
    if (stream && !error)
        return status::done;
    fs::remove(temporary, error);
    return status::host_error;
}

class Document final : public vorta::IDataDocument
{
public:
    explicit Document(const char* root_name) : root_{root_name} {}

    // There is no count of references: the first release ends the document, and its cursor with
    // it.
    long release() override
    {
        delete this;
        return 0;
    }

    // Keeps the name of the present root, which after a load is the one from the file, and drops
    // all below it.
    long reset() override
    {
        replace_root({root_.name});
        return 0;
    }

    long load(const char* file, const char* device) override
    {
        std::string content;
        if (const Status failure = read_file(file, device, content))
            return file_error(failure);
        std::optional<XmlNode> root = parse_xml(content);
        if (!root)
            return framework_status::not_xml;
        replace_root(std::move(*root));
        return 0;
    }

    long save(const char* file, const char* device) override { return save_xml(root_, file, device); }
    vorta::IDataNode& root(unsigned long) override { return cursor_; }

private:
    void replace_root(XmlNode root)
    {
        root_ = std::move(root);
        // The cursor may stand on a node of the old tree, which is gone now.
        cursor_.back_to_root();
    }

    XmlNode root_;
    // Declared after root_, which it is built on.
    DataCursor cursor_{root_};
};

} // namespace

long save_xml(const XmlNode& root, const char* file, const char* device)
{
    const std::string content = xml_file(root);
    // The text is parsed back before the device is touched, so a tree that can't be read again
    // leaves the old file alone.
    if (!parse_xml(content))
        return framework_status::not_xml;
    const Status failure = replace_file(file, device, content);
    return failure ? file_error(failure) : 0;
}

vorta::IDataDocument* DocumentService::createDocument(const char* root) { return new Document(root); }

} // namespace platform
