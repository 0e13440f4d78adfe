#include "platform/objects/Archive.h"

#include "platform/base/Verify.h"
#include "platform/objects/Persist.h"
#include "platform/objects/SavedClass.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

namespace {

// What stands before an object. Classes and objects share one numbering from 1.
constexpr WORD  nullTag = 0, longTag = 0x7FFF, classTag = 0x8000, newClassTag = 0xFFFF;
constexpr DWORD longClassTag = 0x80000000;

constexpr WORD   wideTextMark  = 0xFFFE;
constexpr int    deepestObject = 128;
constexpr size_t longestName   = 255;

} // namespace

struct CArchive::Objects {
    struct Entry {
        const CRuntimeClass* record  = nullptr;
        bool                 isClass = false;
        CObject*             object  = nullptr; // null while it is being read, and when it has its one owner
        bool                 counted = false;
        int                  height  = 0;
    };

    std::vector<Entry> read{1};
    Nesting            nesting{deepestObject};

    struct Written {
        DWORD number = 0;
        int   height = 0;
    };

    std::unordered_map<const void*, Written> written;
    DWORD                                    lastNumber = 0;

    std::vector<Kernel::CPtr<const Kernel::CRefCount>>
        held; // so that no address comes to mean another object

    Persist::CPtrMap pointers{nesting};
};

CArchive::CArchive(CFile* target, unsigned mode, int bufferSize, void*)
    : file(target), loading(mode & load), buffer(std::clamp(bufferSize, 128, 1 << 20)),
      objects(std::make_unique<Objects>()) {}

CArchive::~CArchive() {
    try {
        try {
            Close();
        } catch (const std::exception& error) { // its file may have been closed before it
            if (!loading)
                TCTraceError(FormatA("The end of an archive was not written: %s", error.what()));
        }
    } catch (...) { // no memory, or the host's log fails
    }
}

void CArchive::RequireDirection(bool forLoading) const {
    if (!file)
        AfxThrowArchiveException(CArchiveException::genericException);
    if (loading != forLoading)
        AfxThrowArchiveException(loading ? CArchiveException::readOnly : CArchiveException::writeOnly);
}

void CArchive::Flush() {
    const size_t used = std::exchange(at, 0), readAhead = std::exchange(filled, 0) - used;
    if (loading && readAhead)
        file->Seek(-int64_t(readAhead), SEEK_CUR);
    else if (!loading && used)
        file->Write(buffer.data(), used);
}

void CArchive::Close() {
    Flush();
    file = nullptr;
}

uint64_t CArchive::Left() {
    RequireDirection(true);
    const uint64_t length = file->GetLength();
    return length - std::min(length, file->GetPosition()) + (filled - at);
}

size_t CArchive::Read(void* to, size_t size) {
    RequireDirection(true);
    BYTE*        out      = static_cast<BYTE*>(to);
    const size_t buffered = std::min(size, filled - at);
    std::copy_n(buffer.data() + at, buffered, out);
    at += buffered;
    const size_t rest = size - buffered;
    if (rest == 0)
        return size;
    if (rest >= buffer.size())
        return buffered + file->Read(out + buffered, rest);

    at = filled = 0;
    filled      = file->Read(buffer.data(), buffer.size());
    at          = std::min(rest, filled);
    std::copy_n(buffer.data(), at, out + buffered);
    return buffered + at;
}

void CArchive::ReadAll(void* to, size_t size) {
    if (Read(to, size) != size)
        AfxThrowArchiveException(CArchiveException::endOfFile);
}

void CArchive::Write(const void* from, size_t size) {
    RequireDirection(false);
    if (size > buffer.size() - at)
        Flush();
    if (size >= buffer.size())
        return file->Write(from, size);
    std::copy_n(static_cast<const BYTE*>(from), size, buffer.data() + at);
    at += size;
}

void CArchive::Require(uint64_t count, size_t bytesEach) {
    bytesEach = std::max<size_t>(bytesEach, 1);
    if (count > (filled - at) / bytesEach && count > Left() / bytesEach)
        AfxThrowArchiveException(CArchiveException::endOfFile);
}

DWORD CArchive::ReadCount(size_t leastBytesEach) {
    DWORD count;
    *this >> count;
    Require(count, leastBytesEach);
    return count;
}

// Texts

void CArchive::WriteLength(size_t length) {
    if (length < 0xFF)
        *this << BYTE(length);
    else if (length < wideTextMark)
        *this << BYTE(0xFF) << WORD(length);
    else if (length < UINT32_MAX)
        *this << BYTE(0xFF) << WORD(0xFFFF) << DWORD(length);
    else
        AfxThrowArchiveException(CArchiveException::genericException);
}

void CArchive::WriteNarrow(std::string_view text) {
    WriteLength(text.size());
    Write(text.data(), text.size());
}

CArchive& CArchive::operator<<(const CString& text) {
    *this << BYTE(0xFF) << wideTextMark;
    WriteLength(text.size());
    Write(text.data(), text.size() * sizeof(char16_t));
    return *this;
}

CArchive& CArchive::operator>>(CString& text) {
    const auto next = [this](auto value) {
        *this >> value;
        return value;
    };
    // None: the mark stands there
    const auto readLength = [&]() -> std::optional<DWORD> {
        if (const BYTE small = next(BYTE()); small != 0xFF)
            return small;
        const WORD middle = next(WORD());
        if (middle == wideTextMark)
            return {};
        return middle != 0xFFFF ? middle : next(DWORD());
    };
    const auto readLetters = [&]<class Text>(DWORD length, Text letters) {
        Require(length, sizeof letters[0]);
        letters.resize(length);
        ReadAll(letters.data(), length * sizeof letters[0]);
        return letters;
    };

    if (const auto narrowLength = readLength())
        text = FromCodePage(readLetters(*narrowLength, std::string()), 1252);
    else if (const auto wideLength = readLength())
        text = readLetters(*wideLength, CString());
    else
        AfxThrowArchiveException(CArchiveException::genericException);
    return *this;
}

// Objects

void CArchive::WriteReference(DWORD number, bool toClass) {
    if (number < longTag)
        *this << WORD(toClass ? classTag | number : number);
    else
        *this << longTag << (toClass ? longClassTag | number : number);
}

void CArchive::WriteObject(const CObject* object) {
    const auto met = objects->written.find(object);
    if (!object)
        *this << nullTag;
    else if (met == objects->written.end())
        WriteNew(*object, true);
    else if (objects->nesting.Refer(met->second.height))
        WriteReference(met->second.number, false);
    else // it could not be read
        AfxThrowArchiveException(CArchiveException::genericException);
}

void CArchive::WriteOwned(const CObject* object) {
    if (object)
        WriteNew(*object, false);
    else
        *this << nullTag;
}

void CArchive::WriteNew(const CObject& object, bool mayReturn) {
    if (!objects->nesting.Admits(1))
        AfxThrowArchiveException(CArchiveException::genericException);
    auto&                written = objects->written;
    const CRuntimeClass* record  = object.GetRuntimeClass();
    if (!record)
        AfxThrowArchiveException(CArchiveException::badClass);
    if (const auto known = written.find(record); known != written.end()) {
        WriteReference(known->second.number, true);
    } else {
        const std::string_view name = record->m_lpszClassName;
        NoteSaved(*record);
        *this << newClassTag << record->m_wSchema << WORD(name.size());
        Write(name.data(), name.size());
        written[record] = {++objects->lastNumber};
    }

    // A counted object that nobody holds is a member or a local: another may soon stand at its address.
    const DWORD number  = ++objects->lastNumber;
    const auto* counted = dynamic_cast<const Kernel::CRefCount*>(&object);
    if (counted && counted->GetRefCount() > 0)
        objects->held.emplace_back(counted);
    mayReturn = mayReturn && (!counted || counted->GetRefCount() > 0);
    Objects::Written  forgotten;
    Objects::Written& entry = mayReturn ? written[&object] : forgotten;
    entry.number            = number;
    const Nesting::Level level(objects->nesting);
    const_cast<CObject&>(object).Serialize(*this);
    entry.height = level.GetHeight();
}

const CRuntimeClass* CArchive::ReadNewClass() {
    WORD schema, length;
    char name[longestName];
    *this >> schema >> length;
    if (length > longestName)
        AfxThrowArchiveException(CArchiveException::badClass);
    ReadAll(name, length);

    const CRuntimeClass* record = CRuntimeClass::Find({name, length});
    if (!record)
        AfxThrowArchiveException(CArchiveException::badClass);
    if (!record->versionable && schema != record->m_wSchema)
        AfxThrowArchiveException(CArchiveException::badSchema);
    objects->read.push_back({.record = record, .isClass = true});
    return record;
}

CObject* CArchive::ReadObject(const CRuntimeClass* kind) {
    return ReadObject(Holder::Host, IsA<CObject>, kind);
}

CObject* CArchive::ReadObject(Holder holder, bool (*fits)(const CObject*), const CRuntimeClass* kind) {
    const auto require = [](bool condition, int cause) {
        if (!condition)
            AfxThrowArchiveException(cause);
    };

    WORD tag;
    *this >> tag;
    if (tag == nullTag)
        return nullptr;

    const CRuntimeClass* record;
    if (tag == newClassTag) {
        record = ReadNewClass();
    } else {
        DWORD number = tag & ~classTag;
        if (tag == longTag)
            *this >> number;
        const bool toClass = tag & classTag || number & longClassTag;
        number &= ~longClassTag;
        require(number < objects->read.size() && objects->read[number].isClass == toClass,
                CArchiveException::badIndex);

        const Objects::Entry& entry = objects->read[number];
        if (!toClass) {
            require(entry.object && (holder == Holder::Host || (holder == Holder::Sharer && entry.counted)),
                    CArchiveException::badIndex);
            require((!kind || entry.record->IsDerivedFrom(kind)) && (!entry.counted || fits(entry.object)),
                    CArchiveException::badClass);
            require(objects->nesting.Refer(entry.height), CArchiveException::genericException);
            return entry.object;
        }
        record = entry.record;
    }

    require(!kind || record->IsDerivedFrom(kind), CArchiveException::badClass);
    std::unique_ptr<CObject> owned(record->CreateObject());
    CObject* const           object  = owned.get();
    const auto*              counted = dynamic_cast<const Kernel::CRefCount*>(object);
    require(object && fits(object) && holder != (counted ? Holder::Owner : Holder::Sharer),
            CArchiveException::badClass);
    if (counted) {
        objects->held.emplace_back(counted);
        owned.release();
    }

    const size_t number = objects->read.size();
    objects->read.push_back({.record = record, .counted = counted != nullptr});
    require(objects->nesting.Admits(1), CArchiveException::genericException);
    const Nesting::Level level(objects->nesting);
    object->Serialize(*this);

    objects->read[number].height = level.GetHeight();
    if (holder != Holder::Owner)
        objects->read[number].object = object;
    owned.release();
    return object;
}

WORD CArchive::PeekWord() {
    WORD word;
    if (filled - at >= sizeof word) {
        std::memcpy(&word, buffer.data() + at, sizeof word);
    } else {
        *this >> word;
        Flush();
        file->Seek(-int64_t(sizeof word), SEEK_CUR);
    }
    return word;
}

size_t CArchive::GetLoadedCount() const { return objects->read.size(); }

Persist::CPtrMap& CArchive::GetPtrMap() { return objects->pointers; }

int TCFF::SerializeSchema(CArchive& archive, int lowest, int current) {
    int schema = current;
    Serialize(archive, schema);
    if (schema < lowest || schema > current)
        AfxThrowArchiveException(CArchiveException::badSchema);
    return schema;
}

void TCFF::SerializeSchema(CArchive& archive, int& schema) { Serialize(archive, schema); }

void TCFF::SerializeBuffer(CArchive& archive, void* bytes, size_t size) {
    if (archive.IsStoring())
        archive.Write(bytes, size);
    else
        archive.ReadAll(bytes, size);
}
