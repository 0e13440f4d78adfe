#include "platform/objects/CompressionArchive.h"

#include "platform/base/Freeing.h"
#include "platform/base/LargePages.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/objects/FileHead.h"

#include <zip.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <set>
#include <sys/stat.h>

using Kernel::CPtr;
using Kernel::RefRawData;

namespace {

// What a file may hold unpacked. One that holds more has its members stored as they are, and so is as long.
constexpr uint64_t largestPacked = 4ull << 30, mostTimesItsLength = 8;

constexpr uint64_t mostWaitingInMemory = 16 << 20;

// Its forks are trees, whose elements take many times their bytes in memory, so they have a limit of their
// own.
constexpr uint64_t largestPackedForks = 64ull << 20, forksMostTimesItsLength = 64;

uint64_t MostUnpacked(uint64_t length, bool forks) {
    return forks ? std::max(largestPackedForks, forksMostTimesItsLength * length)
                 : std::max(largestPacked, mostTimesItsLength * length);
}

using Zip    = std::unique_ptr<zip_t, Freeing<zip_discard>>;
using Source = std::unique_ptr<zip_source_t, Freeing<zip_source_free>>;
using Member = std::unique_ptr<zip_file_t, Freeing<zip_fclose>>;

Zip OpenZip(const Source& source, int flags) {
    Zip zip(source ? zip_open_from_source(source.get(), flags, nullptr) : nullptr);
    if (zip)
        zip_source_keep(source.get()); // both let go of it
    return zip;
}

// A file, from where it stands, as the zip library reads or writes it. No exception passes through that.
class FileSource {
public:
    FileSource(CFile& used, bool forWriting) : file(used), start(used.GetPosition()), writing(forWriting) {
        zip_error_init(&error);
    }

    Zip Open() {
        return OpenZip(Source(zip_source_function_create(Call, this, nullptr)),
                       writing ? ZIP_TRUNCATE : ZIP_RDONLY);
    }

private:
    static zip_int64_t Call(void* source, void* data, zip_uint64_t length, zip_source_cmd_t command) {
        auto& self = *static_cast<FileSource*>(source);
        try {
            return self.Do(data, length, command);
        } catch (const std::exception& error) {
            if (self.writing)
                TellUnsaved(error);
            zip_error_set(&self.error, self.writing ? ZIP_ER_WRITE : ZIP_ER_READ, EIO);
            return -1;
        }
    }

    zip_int64_t Do(void* data, zip_uint64_t length, zip_source_cmd_t command) {
        switch (command) {
        case ZIP_SOURCE_SUPPORTS:
            return writing ? ZIP_SOURCE_SUPPORTS_WRITABLE : ZIP_SOURCE_SUPPORTS_SEEKABLE;
        case ZIP_SOURCE_STAT: {
            auto& status = *static_cast<zip_stat_t*>(data);
            status.size  = writing ? 0 : file.GetLength() - start;
            status.valid |= ZIP_STAT_SIZE;
            return sizeof status;
        }
        case ZIP_SOURCE_READ:
            return writing ? 0 : file.Read(data, length);
        case ZIP_SOURCE_WRITE:
            file.Write(data, length);
            return length;
        case ZIP_SOURCE_SEEK:
        case ZIP_SOURCE_SEEK_WRITE: {
            const zip_int64_t to = zip_source_seek_compute_offset(
                file.GetPosition() - start, file.GetLength() - start, data, length, &error);
            return to < 0 ? -1 : (file.Seek(start + to, SEEK_SET), 0);
        }
        case ZIP_SOURCE_TELL:
        case ZIP_SOURCE_TELL_WRITE:
            return file.GetPosition() - start;
        case ZIP_SOURCE_ERROR:
            return zip_error_to_data(&error, data, length);
        default: // opening, closing and committing are the owner's
            return 0;
        }
    }

    CFile&      file;
    uint64_t    start;
    bool        writing;
    zip_error_t error;
};

// A member's bytes, as the zip library reads them
class BlockSource {
public:
    static zip_source_t* Create(zip_t* zip, const RefRawData& block) {
        auto                source = std::make_unique<BlockSource>(block);
        zip_source_t* const made   = zip_source_function(zip, Call, source.get());
        if (made)
            source.release();
        return made;
    }

    explicit BlockSource(const RefRawData& read) : block(read) {}

private:
    static zip_int64_t Call(void* source, void* data, zip_uint64_t length, zip_source_cmd_t command) {
        auto& self = *static_cast<BlockSource*>(source);
        switch (command) {
        case ZIP_SOURCE_SUPPORTS:
            return ZIP_SOURCE_SUPPORTS_READABLE;
        case ZIP_SOURCE_STAT: {
            auto& status = *static_cast<zip_stat_t*>(data);
            status.size  = self.block.GetSize();
            status.valid |= ZIP_STAT_SIZE;
            return sizeof status;
        }
        case ZIP_SOURCE_OPEN:
            self.rest = self.block.GetBytes();
            return 0;
        case ZIP_SOURCE_READ: {
            const auto piece = self.rest.first(std::min<size_t>(length, self.rest.size()));
            std::ranges::copy(piece, static_cast<BYTE*>(data));
            self.rest = self.rest.subspan(piece.size());
            return piece.size();
        }
        case ZIP_SOURCE_CLOSE:
            self.block.ReleasePages();
            return 0;
        case ZIP_SOURCE_FREE:
            delete &self;
            return 0;
        default:
            return 0;
        }
    }

    const RefRawData&     block;
    std::span<const BYTE> rest;
};

bool CanSeek(const CFile& file) try {
    file.GetPosition();
    return true;
} catch (const CFileException&) {
    return false;
}

// Forks first, then their blocks of bytes, then the rest
int GetRank(const std::string& name) {
    return TCCompressionArchive::IsForkName(name) ? 0 : name.starts_with("data/") ? 1 : 2;
}

bool TellUnopened(const CString& name, const std::string& cause, bool isArchive) {
    LogFailure(name, "A document", "is not opened",
               !cause.empty() ? cause
               : isArchive    ? "it is damaged or cut short"
                              : "it is no archive");
    return false;
}

bool IsCompressedAlready(const std::string& name) {
    const CString                 extension = MakeLower(TCFileName(FromUtf8(name)).GetExt());
    constexpr std::u16string_view packed[]  = {u"png", u"jpg", u"jpeg", u"gif", u"wdp", u"hdp", u"jp2"};
    return std::ranges::count(packed, extension);
}

// Equal content gives equal bytes: every member is dated 1980-01-01.
bool AddMember(zip_t* zip, const std::string& name, const RefRawData& content, bool pack) {
    constexpr zip_uint16_t firstDay = 1 << 5 | 1;
    constexpr zip_uint32_t level    = 6;

    Source            source(BlockSource::Create(zip, content));
    const zip_int64_t index = source ? zip_file_add(zip, name.c_str(), source.get(), ZIP_FL_ENC_GUESS) : -1;
    if (index < 0)
        return false;
    source.release();
    pack = pack && !IsCompressedAlready(name);
    return zip_set_file_compression(zip, index, pack ? ZIP_CM_DEFLATE : ZIP_CM_STORE, level) == 0 &&
           zip_file_set_dostime(zip, index, 0, firstDay, 0) == 0 &&
           zip_file_set_external_attributes(zip, index, 0, ZIP_OPSYS_UNIX, (S_IFREG | 0644u) << 16) == 0;
}

} // namespace

struct TCCompressionArchive::Members {
    std::unique_ptr<CFile>    opened;
    std::optional<FileSource> source;
    Zip                       zip;
    uint64_t                  length = 0, unpacked[2] = {}; // of blocks, of forks
    bool                      hasDamage = false;
    std::set<zip_uint64_t>
        known; // members that were handed out: they count once, however often they are asked for

    std::vector<std::string>                             names;
    std::map<std::string, CPtr<RefRawData>, std::less<>> added;
    std::vector<CPtr<RefRawData>>                        inMemory; // the large ones among them
    uint64_t                                             unswept = 0;
    CFile*                                               target  = nullptr;

    static std::unique_ptr<Members> Open(std::unique_ptr<CFile>); // null: it is no zip file

    CPtr<RefRawData> Get(const char* name, bool* damaged);
    bool             Add(const std::string& name, CPtr<RefRawData>); // true: none had the name
    bool             Gather(); // all that was opened, so that its file may be replaced
    bool             WriteTo(CFile&);
    bool             WriteTo(CFile&, bool packBlocks, bool packForks);
};

auto TCCompressionArchive::Members::Open(std::unique_ptr<CFile> file) -> std::unique_ptr<Members> {
    auto read    = std::make_unique<Members>();
    read->opened = std::move(file);
    read->length = read->opened->GetLength();
    read->zip    = read->source.emplace(*read->opened, false).Open();
    if (!read->zip)
        return nullptr;
    for (zip_int64_t i = 0; i < zip_get_num_entries(read->zip.get(), 0); ++i)
        if (const char* name = zip_get_name(read->zip.get(), i, 0);
            name && zip_name_locate(read->zip.get(), name, 0) == i)
            read->names.emplace_back(name);
    return read;
}

// Beyond what the file could hold unpacked, the size that a member claims is only believed as its bytes come.
CPtr<RefRawData> TCCompressionArchive::Members::Get(const char* name, bool* damaged) {
    if (const auto found = added.find(name); found != added.end())
        return found->second;
    zip_stat_t status;
    if (!zip || zip_stat(zip.get(), name, 0, &status) != 0 || status.size > largestMember)
        return nullptr;
    const bool     counts = !known.contains(status.index), isFork = IsForkName(name);
    const uint64_t most  = MostUnpacked(length, isFork);
    uint64_t&      spent = unpacked[isFork];
    if (counts && status.size > most - spent)
        return nullptr;
    const Member member(zip_fopen_index(zip.get(), status.index, 0));
    if (!member)
        return nullptr;

    const uint64_t    believed = std::max<uint64_t>(std::min(status.comp_size, length) + 1, 1 << 16);
    std::vector<BYTE> bytes;
    uint64_t          done = 0;
    while (done <= status.size) {
        const uint64_t room = std::min(status.size + 1, std::max(2 * done, believed));
        ReserveToFill(bytes, room);
        bytes.resize(room);
        const zip_int64_t count = zip_fread(member.get(), bytes.data() + done, bytes.size() - done);
        if (count == 0 && done == status.size) { // the end, where the checksum was compared
            bytes.resize(done);
            known.insert(status.index);
            return Kernel::MakePtr<RefRawData>(std::move(bytes));
        }
        if (count <= 0)
            break;
        done += count;
        if (counts)
            spent = std::min(spent + count, most);
    }
    if (zip_error_code_zip(zip_file_get_error(member.get())) == ZIP_ER_MEMORY)
        throw std::bad_alloc();
    if (!damaged || done == 0)
        return nullptr;
    *damaged = true;
    known.insert(status.index);
    bytes.resize(done);
    return Kernel::MakePtr<RefRawData>(std::move(bytes));
}

// What nobody else holds any more waits on the disk until it is written. Where that is full, it stays.
bool TCCompressionArchive::Members::Add(const std::string& name, CPtr<RefRawData> block) {
    if (block->CanDispose()) {
        if ((unswept += block->GetSize()) > mostWaitingInMemory) {
            unswept              = 0;
            const CString folder = TCFileName::GetTempPathName(true);
            bool          isFull = false;
            std::erase_if(inMemory, [&](const CPtr<RefRawData>& waiting) {
                const int holders = waiting->GetRefCount(); // 1: another block has its name
                if (holders == 2 && !isFull)
                    isFull = !waiting->FlushToDisk(folder);
                return holders == 1 || waiting->IsFlushed();
            });
        }
        inMemory.push_back(block);
    }
    return added.insert_or_assign(name, std::move(block)).second;
}

bool TCCompressionArchive::Members::Gather() {
    return std::ranges::all_of(names, [&](const std::string& name) {
        bool                   damaged = false; // a block of bytes stays all the same; a tree could mislead
        const CPtr<RefRawData> content = Get(name.c_str(), IsForkName(name) ? nullptr : &damaged);
        if (content && !added.contains(name))
            Add(name, content);
        return content != nullptr;
    });
}

bool TCCompressionArchive::Members::WriteTo(CFile& file) {
    if (names.empty()) {
        constexpr BYTE endRecordAlone[22] = {'P', 'K', 5, 6};
        file.Write(endRecordAlone, sizeof endRecordAlone);
        return true;
    }
    if (!CanSeek(file)) { // a member's header is written again once its size is known
        CMemFile whole;
        if (!WriteTo(whole))
            return false;
        const std::vector<BYTE> bytes = whole.Detach();
        file.Write(bytes.data(), bytes.size());
        return true;
    }
    uint64_t sizes[2] = {}; // of blocks, of forks
    for (const auto& [name, content] : added)
        sizes[IsForkName(name)] += content->GetSize();

    const uint64_t start      = file.GetPosition();
    const bool     packBlocks = sizes[false] <= largestPacked;
    if (!WriteTo(file, packBlocks, true))
        return false;
    if (sizes[true] <= MostUnpacked(file.GetLength() - start, true))
        return true;
    file.Seek(int64_t(start), SEEK_SET); // what is longer follows
    return WriteTo(file, packBlocks, false);
}

bool TCCompressionArchive::Members::WriteTo(CFile& file, bool packBlocks, bool packForks) {
    std::vector<std::string> ordered = names;
    std::ranges::stable_sort(ordered, {}, GetRank);

    FileSource packed(file, true);
    Zip        out = packed.Open();
    for (const std::string& name : ordered)
        if (!out || !AddMember(out.get(), name, *added.at(name), IsForkName(name) ? packForks : packBlocks))
            return false;
    if (zip_close(out.get()) != 0)
        return false;
    out.release();
    return true;
}

TCCompressionArchive::TCCompressionArchive()  = default;
TCCompressionArchive::~TCCompressionArchive() = default;

bool TCCompressionArchive::NewArchive(CFile* target) {
    members         = std::make_unique<Members>();
    members->target = target;
    return true;
}

bool TCCompressionArchive::OpenArchive(const CString& path) {
    return OpenIfArchive(path) || TellUnopened(path, WhyUnreadable(path), IsArchiveFile(path));
}

bool TCCompressionArchive::OpenArchive(CFile* file) {
    const bool isArchive = IsArchiveFile(file);
    return OpenIfArchive(file) || TellUnopened(file ? file->GetFilePath() : CString(), {}, isArchive);
}

bool TCCompressionArchive::OpenIfArchive(const CString& path) try {
    auto file = std::make_unique<CFile>(path, CFile::modeRead);
    auto read = IsArchiveFile(file.get()) ? Members::Open(std::move(file)) : nullptr;
    return read && (members = std::move(read));
} catch (const CFileException&) {
    return false;
}

bool TCCompressionArchive::OpenIfArchive(CFile* file) try {
    if (!IsArchiveFile(file))
        return false;
    auto              copy = std::make_unique<CMemFile>();
    std::vector<BYTE> piece(1 << 16);
    copy->SetLength(file->GetLength() - file->GetPosition());
    while (const size_t count = file->Read(piece.data(), piece.size()))
        copy->Write(piece.data(), count);
    copy->Seek(0, SEEK_SET);
    auto read = Members::Open(std::move(copy));
    return read && (members = std::move(read));
} catch (const CFileException&) {
    return false;
}

bool TCCompressionArchive::SaveArchive(const CString& path) try {
    if (!members || !members->Gather())
        return false;
    CFile file(path, CFile::modeWrite | CFile::modeCreate);
    if (!members->WriteTo(file)) {
        file.Abort();
        return false;
    }
    file.Close();
    return true;
} catch (const CFileException& error) {
    return TellUnsaved(error);
}

bool TCCompressionArchive::CloseArchive() try {
    const std::unique_ptr<Members> closing = std::move(members);
    return !closing || !closing->target || closing->WriteTo(*closing->target);
} catch (const CFileException&) {
    return false;
}

bool TCCompressionArchive::AddFile(const char* name, const void* data, size_t size) {
    return size <= largestMember && AddFile(name, *Kernel::MakePtr<RefRawData>(data, size));
}

bool TCCompressionArchive::AddFile(const char* name, const RefRawData& block) {
    if (!members || !name || !*name || block.GetSize() > largestMember)
        return false;
    const CPtr<RefRawData> held =
        block.GetRefCount() > 0 ? const_cast<RefRawData*>(&block) : new RefRawData(block);
    if (members->Add(name, held) && !(members->zip && zip_name_locate(members->zip.get(), name, 0) >= 0))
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

CPtr<RefRawData> TCCompressionArchive::Extract(const char* name, bool* damaged) {
    if (!members || !name)
        return nullptr;
    const CPtr<RefRawData> block = members->Get(name, damaged);
    if (damaged && (*damaged || !block))
        NoteDamage();
    return block;
}

bool TCCompressionArchive::HasDamage() const { return members && members->hasDamage; }

void TCCompressionArchive::NoteDamage() {
    if (members)
        members->hasDamage = true;
}

CPtr<RefRawData> TCCompressionArchive::ExtractHead(const char* name, size_t most) {
    if (!members || !name)
        return nullptr;
    if (const auto found = members->added.find(name); found != members->added.end())
        return Kernel::MakePtr<RefRawData>(found->second->GetData(),
                                           std::min(found->second->GetSize(), most));
    const Member member(members->zip ? zip_fopen(members->zip.get(), name, 0) : nullptr);
    if (!member)
        return nullptr;
    constexpr size_t  piece = 1 << 16;
    std::vector<BYTE> bytes;
    for (zip_int64_t count = 1; count > 0 && bytes.size() < most;) {
        const size_t done = bytes.size();
        bytes.resize(std::min(most, done + piece));
        count = std::max<zip_int64_t>(zip_fread(member.get(), bytes.data() + done, bytes.size() - done), 0);
        bytes.resize(done + count);
    }
    return Kernel::MakePtr<RefRawData>(std::move(bytes));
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
