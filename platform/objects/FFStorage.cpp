#include "platform/objects/FFStorage.h"

#include "platform/base/LateLibrary.h"
#include "platform/objects/File.h"
#include "platform/objects/FileHead.h"
#include "platform/objects/RawData.h"

#define G_DISABLE_CAST_CHECKS
#include <gsf/gsf.h>

#include <algorithm>
#include <map>
#include <mutex>

// All that is asked of libgsf
namespace compound {
namespace {

constexpr LateLibrary gsf("libgsf-1.so.114"); // finds GLib's functions too
TOVIX_LATE(gsf, g_log_set_handler)
TOVIX_LATE(gsf, g_object_ref)
TOVIX_LATE(gsf, g_object_unref)
TOVIX_LATE(gsf, gsf_infile_msole_new)
TOVIX_LATE(gsf, gsf_infile_num_children)
TOVIX_LATE(gsf, gsf_init)
TOVIX_LATE(gsf, gsf_input_memory_new)
TOVIX_LATE(gsf, gsf_input_read)
TOVIX_LATE(gsf, gsf_input_size)
TOVIX_LATE(gsf, gsf_outfile_msole_new)
TOVIX_LATE(gsf, gsf_outfile_msole_set_class_id)
TOVIX_LATE(gsf, gsf_outfile_new_child)
TOVIX_LATE(gsf, gsf_output_close)
TOVIX_LATE(gsf, gsf_output_memory_get_bytes)
TOVIX_LATE(gsf, gsf_output_memory_new)
TOVIX_LATE(gsf, gsf_output_size)
TOVIX_LATE(gsf, gsf_output_write)

struct Unref {
    void operator()(void* object) const { g_object_unref(object); }
};

template <class T>
using Held = std::unique_ptr<T, Unref>;

using Contents = std::map<std::string, std::vector<BYTE>, std::less<>>;
using Classes  = std::map<std::string, GUID>; // by the prefix of the storage's streams

// The library would report damage on the host's console; we report it by our answers.
void StartLibrary() {
    static std::once_flag once;
    std::call_once(once, [] {
        const GLogFunc quiet = [](const gchar*, GLogLevelFlags, const gchar*, gpointer) {};
        for (const char* domain : {"libgsf", "libgsf:msole"})
            g_log_set_handler(domain, G_LOG_LEVEL_MASK, quiet, nullptr);
        gsf_init();
    });
}

// The library's public call would print its failure, under no domain that could be silenced.
GsfInput* OpenChild(GsfInfile* folder, const std::string& name) {
    const auto* kind = G_TYPE_INSTANCE_GET_CLASS(folder, GSF_INFILE_TYPE, GsfInfileClass);
    return kind->child_by_name(folder, name.c_str(), nullptr);
}

// The streams whose names begin with the prefix. They stand side by side, since the map is sorted.
bool WriteFolder(GsfOutfile* folder, const Contents& contents, const Classes& classes,
                 const std::string& prefix) {
    if (const auto own = classes.find(prefix); own != classes.end())
        gsf_outfile_msole_set_class_id(GSF_OUTFILE_MSOLE(folder),
                                       reinterpret_cast<const BYTE*>(&own->second));

    auto at = contents.lower_bound(prefix);
    while (at != contents.end() && at->first.starts_with(prefix)) {
        const size_t      slash = at->first.find('/', prefix.size());
        const bool        inner = slash != std::string::npos;
        const std::string path  = at->first.substr(0, slash);

        const Held<GsfOutput> child(gsf_outfile_new_child(folder, path.c_str() + prefix.size(), inner));
        const bool            written =
            child && (inner ? WriteFolder(GSF_OUTFILE(child.get()), contents, classes, path + '/')
                            : at->second.empty() ||
                                  gsf_output_write(child.get(), at->second.size(), at->second.data()));
        if (!written || !gsf_output_close(child.get()))
            return false;
        at = inner ? contents.lower_bound(path + char('/' + 1)) : std::next(at);
    }
    return true;
}

std::vector<BYTE> Write(const Contents& contents, const Classes& classes) {
    const Held<GsfOutput>  memory(gsf_output_memory_new());
    const Held<GsfOutfile> root(gsf_outfile_msole_new(memory.get()));
    if (!root || !WriteFolder(root.get(), contents, classes, "") || !gsf_output_close(GSF_OUTPUT(root.get())))
        return {};
    const BYTE* const bytes = gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(memory.get()));
    return {bytes, bytes + gsf_output_size(memory.get())};
}

// Reads from the bytes while it lives
Held<GsfInfile> Open(std::span<const BYTE> bytes) {
    const Held<GsfInput> input(gsf_input_memory_new(bytes.data(), gsf_off_t(bytes.size()), false));
    return Held<GsfInfile>(input ? gsf_infile_msole_new(input.get(), nullptr) : nullptr);
}

std::optional<std::vector<BYTE>> ReadStream(GsfInfile* root, const char* name, size_t longest) {
    Held<GsfInput> stream(GSF_INPUT(g_object_ref(root)));
    for (const CString& part : Tokenize(FromUtf8(name), u"/"))
        if (stream)
            stream.reset(OpenChild(GSF_INFILE(stream.get()), ToUtf8(part)));
    if (!stream || gsf_infile_num_children(GSF_INFILE(stream.get())) >= 0 ||
        uint64_t(gsf_input_size(stream.get())) > longest)
        return {};
    std::vector<BYTE> bytes(gsf_input_size(stream.get()));
    if (!bytes.empty() && !gsf_input_read(stream.get(), bytes.size(), bytes.data()))
        return {};
    return bytes;
}

} // namespace
} // namespace compound

namespace {

constexpr BYTE   signature[] = {0xD0, 0xCF, 0x11, 0xE0, 0xA1, 0xB1, 0x1A, 0xE1};
constexpr size_t longestName = 31;

bool IsValidName(const char* name) {
    const CString text = FromUtf8(name ? name : "");
    return !text.empty() && !text.starts_with(u'/') && !text.ends_with(u'/') &&
           text.find(u"//") == text.npos &&
           std::ranges::all_of(Tokenize(text, u"/"),
                               [](const CString& part) { return part.size() <= longestName; });
}

} // namespace

struct TCFFStorage::Streams {
    Kernel::CPtr<Kernel::RefRawData> file; // outlives the root, which reads from it
    compound::Held<GsfInfile>        root;

    CString            path;
    compound::Contents written;
    compound::Classes  classes;

    bool Read(Kernel::CPtr<Kernel::RefRawData> bytes) {
        file = std::move(bytes);
        if (!file || file->GetSize() < sizeof signature)
            return false;
        root = compound::Open(file->GetBytes());
        return root != nullptr;
    }
};

TCFFStorage::TCFFStorage() { compound::StartLibrary(); }
TCFFStorage::~TCFFStorage() = default;

bool TCFFStorage::IsStorage(std::span<const BYTE> head) {
    return head.size() >= sizeof signature && std::ranges::equal(head.first(sizeof signature), signature);
}

bool TCFFStorage::IsStorageFile(const CString& path) {
    return IsStorage(ReadFileHead(path, sizeof signature));
}

bool TCFFStorage::Open(const CString& path, int mode) {
    streams = std::make_unique<Streams>();
    if (mode != modeRead)
        streams->path = path;
    if (mode == modeRead ? !IsStorageFile(path) || !streams->Read(Kernel::RefRawData::Load(path))
                         : path.empty())
        Close();
    return streams != nullptr;
}

bool TCFFStorage::Open(std::span<const BYTE> bytes) {
    streams = std::make_unique<Streams>();
    if (!streams->Read(Kernel::MakePtr<Kernel::RefRawData>(std::vector(bytes.begin(), bytes.end()))))
        Close();
    return streams != nullptr;
}

void TCFFStorage::Create() { streams = std::make_unique<Streams>(); }

void TCFFStorage::Close() { streams.reset(); }

std::optional<std::vector<BYTE>> TCFFStorage::ReadStream(const char* name) {
    if (!streams || !IsValidName(name))
        return {};
    if (!streams->root) {
        const auto found = streams->written.find(name);
        return found == streams->written.end() ? std::nullopt : std::optional(found->second);
    }

    return compound::ReadStream(streams->root.get(), name, streams->file->GetSize());
}

bool TCFFStorage::WriteStream(const char* name, std::span<const BYTE> bytes) {
    if (!streams || streams->root || !IsValidName(name))
        return false;
    streams->written[name].assign(bytes.begin(), bytes.end());
    return true;
}

void TCFFStorage::SetClass(const std::string& storage, const GUID& id) {
    if (streams)
        streams->classes[storage.empty() ? storage : storage + '/'] = id;
}

std::vector<BYTE> TCFFStorage::ToBytes() const {
    return !streams || streams->root ? std::vector<BYTE>()
                                     : compound::Write(streams->written, streams->classes);
}

bool TCFFStorage::Commit() {
    const std::vector<BYTE> bytes = ToBytes();
    return !bytes.empty() && TCFileName(streams->path).Save(bytes.data(), bytes.size());
}
