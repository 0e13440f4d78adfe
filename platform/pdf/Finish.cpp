#include "platform/pdf/Finish.h"

#include <qpdf/Pipeline.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFWriter.hh>
#include <qpdf/QUtil.hh>

#include <fcntl.h>
#include <unistd.h>

namespace TovixPDF {
namespace {

// It keeps a failure for later: the writer also calls it from destructors.
class FilePipeline : public Pipeline {
public:
    explicit FilePipeline(CFile& to) : Pipeline("output", nullptr), file(to) {}

    void write(const unsigned char* bytes, size_t size) override {
        buffer.append(reinterpret_cast<const char*>(bytes), size);
        if (buffer.size() >= 64 << 10)
            finish();
    }

    void finish() override {
        try {
            if (!failure)
                file.Write(buffer.data(), buffer.size());
        } catch (const CFileException&) {
            failure = std::current_exception();
        }
        buffer.clear();
    }

    std::exception_ptr failure;

private:
    CFile&      file;
    std::string buffer;
};

// Readers of a version must be able to open it, so each gets the strongest cipher that it knows.
void Encrypt(QPDFWriter& writer, const Finishing& wishes, int version) {
    std::string user = wishes.userPassword, owner = wishes.ownerPassword;
    if (owner.empty()) { // else the empty one would open the file
        unsigned char random[16];
        QUtil::initializeWithRandomBytes(random, sizeof random);
        owner = QUtil::hex_encode(std::string(std::begin(random), std::end(random)));
    }
    if (version < 17)
        for (std::string* password : {&user, &owner})
            if (std::string older; QUtil::utf8_to_pdf_doc(*password, older))
                *password = older;

    // Readers look at no more than this of the longer passwords.
    constexpr size_t mostBytes = 127;
    if (version >= 17)
        for (std::string* password : {&user, &owner})
            password->resize(std::min(password->size(), mostBytes));

    const bool modify = !wishes.noModify, copy = !wishes.noCopy, annotate = !wishes.noAnnotations;
    const bool fillIn = annotate || modify;
    const auto print  = wishes.noPrint ? qpdf_r3p_none : qpdf_r3p_full;
    if (version < 14)
        writer.setR2EncryptionParametersInsecure(user.c_str(), owner.c_str(), !wishes.noPrint, modify, copy,
                                                 annotate);
    else if (version < 17)
        writer.setR3EncryptionParametersInsecure(user.c_str(), owner.c_str(), true, copy, modify, annotate,
                                                 fillIn, modify, print);
    else
        writer.setR6EncryptionParameters(user.c_str(), owner.c_str(), true, copy, modify, annotate, fillIn,
                                         modify, print, true);
}

} // namespace

bool Finishing::HasForeignLetters() const {
    std::string older;
    return !QUtil::utf8_to_pdf_doc(userPassword, older) || !QUtil::utf8_to_pdf_doc(ownerPassword, older);
}

Output::Output(const CString& path, const Finishing& wishes, int pdfVersion)
    : target(path, CFile::modeCreate | CFile::modeWrite), finishing(wishes), version(pdfVersion) {
    if (!finishing.linearize && !finishing.IsEncrypted())
        return;
    const CString folder =
        finishing.temporaryFolder.empty() ? TCFileName::GetTempPathName(true) : finishing.temporaryFolder;
    std::string name       = TCSafeAnsiFilenameRead(folder) + "/tovix-XXXXXX";
    const int   descriptor = mkostemp(name.data(), O_CLOEXEC);
    if (descriptor >= 0) {
        unlink(name.c_str()); // while it is empty
        if (!(plain = fdopen(descriptor, "w+")))
            close(descriptor);
    }
    if (!plain) {
        target.Abort();
        throw CFileException(CFileException::badPath, folder);
    }
}

Output::~Output() {
    if (plain)
        fclose(plain);
    target.Abort();
}

void Output::Write(std::span<const BYTE> bytes) {
    if (!plain)
        target.Write(bytes.data(), bytes.size());
    else if (fwrite(bytes.data(), 1, bytes.size(), plain) != bytes.size() || fflush(plain) != 0)
        throw CFileException(CFileException::diskFull, target.GetFilePath());
}

void Output::Rewrite() {
    FilePipeline pipeline(target);
    try {
        QPDF file;
        file.setSuppressWarnings(true);
        file.setAttemptRecovery(false);
        file.processFile("first pass", plain, false);

        QPDFWriter writer(file);
        writer.setOutputPipeline(&pipeline);
        writer.setStreamDataMode(qpdf_s_preserve);
        writer.setNewlineBeforeEndstream(true);
        writer.setLinearization(finishing.linearize);
        if (finishing.IsEncrypted())
            Encrypt(writer, finishing, version);
        writer.write();
    } catch (const std::exception&) {
        throw CFileException(CFileException::genericException, target.GetFilePath());
    }
    pipeline.finish();
    if (pipeline.failure)
        std::rethrow_exception(pipeline.failure);
}

void Output::Close() {
    if (plain)
        Rewrite();
    target.Close();
}

} // namespace TovixPDF
