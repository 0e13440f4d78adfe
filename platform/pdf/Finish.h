#pragma once

#include "platform/objects/File.h"

#include <cstdio>
#include <span>

namespace TovixPDF {

// What needs a second pass over the whole file
struct Finishing {
    bool        linearize = false;
    std::string userPassword, ownerPassword;
    bool        noPrint = false, noModify = false, noCopy = false, noAnnotations = false;
    CString     temporaryFolder;

    bool IsEncrypted() const { return !userPassword.empty() || !ownerPassword.empty(); }
    bool HasForeignLetters() const; // in a password: versions before 1.7 have no codes for them
};

// The file under its name, and for a second pass the plain one before it, which has no name. Failures throw
// CFileException; what is not closed leaves nothing behind.
class Output {
public:
    Output(const CString& path, const Finishing&, int version);
    ~Output();

    void Write(std::span<const BYTE>);
    void Close();

private:
    void Rewrite();

    CFile     target;
    Finishing finishing;
    int       version;
    FILE*     plain = nullptr;
};

} // namespace TovixPDF
