#pragma once

#include "platform/base/Types.h"

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// A compound file: named streams in one file. Names are UTF-8, of at most 31 letters; "folder/name" is a
// stream in an inner storage. Nothing throws but lack of memory.
class TCFFStorage {
public:
    enum Mode : int { modeCreate = 0, modeRead = 1 };

    TCFFStorage();
    ~TCFFStorage(); // what was not committed is dropped

    static bool IsStorage(std::span<const BYTE> head);
    static bool IsStorageFile(const CString& path);

    bool Open(const CString& path, int mode); // any mode but modeRead starts a new file
    bool Open(std::span<const BYTE>);         // for reading; the bytes are copied
    void Create();                            // a new one that has no file
    void Close();

    std::optional<std::vector<BYTE>> ReadStream(const char* name); // none: missing or damaged

    bool WriteStream(const char* name, std::span<const BYTE>); // in place of one of that name
    void SetClass(const std::string& storage, const GUID&); // of an inner one, or with no name of the whole
    std::vector<BYTE> ToBytes() const;                      // of the file that it would become; empty: failed
    bool              Commit();                             // only now does the file appear

private:
    struct Streams;
    std::unique_ptr<Streams> streams; // null while closed
};
