#include "platform/base/Errors.h"

#include "platform/base/Text.h"

namespace {

const char* DescribeArchiveCause(int cause) {
    switch (cause) {
    case CArchiveException::readOnly:
        return "the archive is open for reading only";
    case CArchiveException::endOfFile:
        return "the archive ends too early";
    case CArchiveException::writeOnly:
        return "the archive is open for writing only";
    case CArchiveException::badIndex:
        return "the archive refers to an object that it cannot give";
    case CArchiveException::badClass:
        return "the archive holds an unknown or unexpected class";
    case CArchiveException::badSchema:
        return "the archive holds an unknown version of a class";
    default:
        return "the archive is damaged";
    }
}

const char* DescribeFileCause(int cause) {
    switch (cause) {
    case CFileException::none:
        return "no error";
    case CFileException::fileNotFound:
        return "file not found";
    case CFileException::badPath:
        return "bad path";
    case CFileException::accessDenied:
        return "access denied";
    case CFileException::diskFull:
        return "disk full";
    default:
        return "file error";
    }
}

} // namespace

CArchiveException::CArchiveException(int cause) : CException(DescribeArchiveCause(cause)), m_cause(cause) {}

CFileException::CFileException(int cause, CString fileName)
    : CException(DescribeFileCause(cause) + (fileName.empty() ? "" : ": " + ToUtf8(fileName))),
      m_cause(cause), m_strFileName(std::move(fileName)) {}

void AfxThrowArchiveException(int cause, const CString& fileName) {
    CArchiveException error(cause);
    if (!fileName.empty())
        static_cast<CException&>(error) = CException(error.what() + (": " + ToUtf8(fileName)));
    throw error;
}

void AfxThrowMemoryException() { throw CMemoryException(); }
void AfxThrowInvalidArgException() { throw CInvalidArgException("invalid argument"); }
