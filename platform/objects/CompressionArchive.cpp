#include "platform/objects/CompressionArchive.h"

#include "platform/base/Freeing.h"

#include <zip.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <set>
#include <sys/stat.h>

using Kernel::CPtr;
using Kernel::RefRawData;

namespace {

constexpr uint64_t largestMember = 2ull << 30, largestWhole = 4ull << 30;

using Zip    = std::unique_ptr<zip_t, Freeing<zip_discard>>;
using Source = std::unique_ptr<zip_source_t, Freeing<zip_source_free>>;
using Member = std::unique_ptr<zip_file_t, Freeing<zip_fclose>>;

Zip OpenZip(const Source& source, int flags) {
    Zip zip(source ? zip_open_from_source(source.get(), flags, nullptr) : nullptr);
    if (zip)
        zip_source_keep(source.get()); // both let go of it
    return zip;
}

// Forks first, then their blocks of bytes, then the rest
int GetRank(const std::string& name) {
    return TCCompressionArchive::IsForkName(name) ? 0 : name.starts_with("data/") ? 1 : 2;
}

bool IsCompressedAlready(const std::string& name) {
    const CString extension = MakeLower(TCFileName(FromUtf8(name)).GetExt());
    return extension == u"png" || extension == u"jpg" || extension == u"gif" || extension == u"wdp";
}

// Equal content gives equal bytes: every member is dated 1980-01-01.
bool AddMember(zip_t* zip, const std::string& name, const RefRawData& content) {
    constexpr zip_uint16_t firstDay = 1 << 5 | 1;
    constexpr zip_uint32_t level    = 6;

    Source            source(zip_source_buffer(zip, content.GetData(), content.GetSize(), 0));
    const zip_int64_t index = source ? zip_file_add(zip, name.c_str(), source.get(), ZIP_FL_ENC_GUESS) : -1;
    if (index < 0)
        return false;
    source.release();
    return zip_set_file_compression(zip, index, IsCompressedAlready(name) ? ZIP_CM_STORE : ZIP_CM_DEFLATE,
                                    level) == 0 &&
           zip_file_set_dostime(zip, index, 0, firstDay, 0) == 0 &&
           zip_file_set_external_attributes(zip, index, 0, ZIP_OPSYS_UNIX, (S_IFREG | 0644u) << 16) == 0;
}

} // namespace

struct TCCompressionArchive::Members {
    std::vector<BYTE> opened; // the file, as it came
    Zip               zip;
    uint64_t          unpacked = 0;
    std::set<zip_uint64_t>
        sound; // members that came out whole: they count once, however often they are asked for

    std::vector<std::string>                             names;
    std::map<std::string, CPtr<RefRawData>, std::less<>> added;
    CFile*                                               target = nullptr;

    CPtr<RefRawData> Get(const char* name);
    bool             WriteTo(CFile&);
};

// The size that a member claims is only believed as its bytes come.
CPtr<RefRawData> TCCompressionArchive::Members::Get(const char* name) {
    if (const auto found = added.find(name); found != added.end())
        return found->second;
    zip_stat_t status;
    if (!zip || zip_stat(zip.get(), name, 0, &status) != 0 || status.size > largestMember)
        return nullptr;
    const bool counts = !sound.contains(status.index);
    if (counts && status.size > largestWhole - unpacked)
        return nullptr;
    const Member member(zip_fopen_index(zip.get(), status.index, 0));
    if (!member)
        return nullptr;

    std::vector<BYTE> bytes;
    for (uint64_t done = 0; done <= status.size;) {
        bytes.resize(std::min(status.size + 1, std::max<uint64_t>(2 * done, 1 << 16)));
        const zip_int64_t count = zip_fread(member.get(), bytes.data() + done, bytes.size() - done);
        if (count == 0 && done == status.size) { // the end, where the checksum was compared
            bytes.resize(done);
            sound.insert(status.index);
            return Kernel::MakePtr<RefRawData>(std::move(bytes));
        }
        if (count <= 0)
            break;
        done += count;
        if (counts)
            unpacked = std::min(unpacked + count, largestWhole);
    }
    return nullptr;
}

bool TCCompressionArchive::Members::WriteTo(CFile& file) {
    if (names.empty()) {
        constexpr BYTE endRecordAlone[22] = {'P', 'K', 5, 6};
        file.Write(endRecordAlone, sizeof endRecordAlone);
        return true;
    }
    std::vector<std::string> ordered = names;
    std::ranges::stable_sort(ordered, {}, GetRank);

    std::vector<CPtr<RefRawData>> contents;
    const Source                  packed(zip_source_buffer_create(nullptr, 0, 0, nullptr));
    Zip                           out = OpenZip(packed, ZIP_TRUNCATE);
    for (const std::string& name : ordered)
        if (!out || !contents.emplace_back(Get(name.c_str())) ||
            !AddMember(out.get(), name, *contents.back()))
            return false;
    if (zip_close(out.get()) != 0)
        return false;
    out.release();

    std::vector<BYTE> piece(1 << 16);
    zip_int64_t       count = zip_source_open(packed.get());
    while (count >= 0 && (count = zip_source_read(packed.get(), piece.data(), piece.size())) > 0)
        file.Write(piece.data(), count);
    return count == 0;
}

TCCompressionArchive::TCCompressionArchive()  = default;
TCCompressionArchive::~TCCompressionArchive() = default;

bool TCCompressionArchive::NewArchive(CFile* target) {
    members         = std::make_unique<Members>();
    members->target = target;
    return true;
}

bool TCCompressionArchive::OpenArchive(const CString& path) {
    CFile file;
    return file.Open(path, CFile::modeRead) && OpenArchive(&file);
}

bool TCCompressionArchive::OpenArchive(CFile* file) try {
    if (!IsArchiveFile(file))
        return false;
    auto               read  = std::make_unique<Members>();
    std::vector<BYTE>& bytes = read->opened;
    bytes.resize(file->GetLength() - file->GetPosition());
    bytes.resize(file->Read(bytes.data(), bytes.size()));

    read->zip = OpenZip(Source(zip_source_buffer_create(bytes.data(), bytes.size(), 0, nullptr)), ZIP_RDONLY);
    if (!read->zip)
        return false;
    for (zip_int64_t i = 0; i < zip_get_num_entries(read->zip.get(), 0); ++i)
        if (const char* name = zip_get_name(read->zip.get(), i, 0);
            name && zip_name_locate(read->zip.get(), name, 0) == i)
            read->names.emplace_back(name);
    members = std::move(read);
    return true;
} catch (const CFileException&) {
    return false;
}

bool TCCompressionArchive::SaveArchive(const CString& path) try {
    if (!members)
        return false;
    CFile file(path, CFile::modeWrite | CFile::modeCreate);
    if (!members->WriteTo(file)) {
        file.Abort();
        return false;
    }
    file.Close();
    return true;
} catch (const CFileException&) {
    return false;
}

bool TCCompressionArchive::CloseArchive() try {
    const std::unique_ptr<Members> closing = std::move(members);
    return !closing || !closing->target || closing->WriteTo(*closing->target);
} catch (const CFileException&) {
    return false;
}

bool TCCompressionArchive::AddFile(const char* name, const void* data, size_t size) {
    if (!members || !name || !*name || size > largestMember)
        return false;
    const bool isNew = members->added.insert_or_assign(name, Kernel::MakePtr<RefRawData>(data, size)).second;
    if (isNew && !(members->zip && zip_name_locate(members->zip.get(), name, 0) >= 0))
        members->names.emplace_back(name);
    return true;
}

uint64_t TCCompressionArchive::GetFileSize(const char* name) const {
    if (!members || !name)
        return 0;
    if (const auto found = members->added.find(name); found != members->added.end())
        return found->second->GetSize();
    zip_stat_t status;
    return members->zip && zip_stat(members->zip.get(), name, 0, &status) == 0 ? status.size : 0;
}

CPtr<RefRawData> TCCompressionArchive::Extract(const char* name) {
    return members && name ? members->Get(name) : nullptr;
}

std::vector<std::string> TCCompressionArchive::GetFileNames() const {
    return members ? members->names : std::vector<std::string>();
}

bool TCCompressionArchive::IsForkName(std::string_view name) { return name.find_first_of("./") == name.npos; }

bool TCCompressionArchive::IsArchiveFile(const CString& path) {
    CFile file;
    return file.Open(path, CFile::modeRead) && IsArchiveFile(&file);
}

bool TCCompressionArchive::IsArchiveFile(CFile* file) try {
    char head[4] = {};
    if (file)
        file->Seek(-int64_t(file->Read(head, sizeof head)), SEEK_CUR);
    return !std::memcmp(head, "PK\3\4", 4) || !std::memcmp(head, "PK\5\6", 4);
} catch (const CFileException&) {
    return false;
}
