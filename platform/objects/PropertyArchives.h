#pragma once

#include "platform/objects/ClassProperty.h"

// A session's trees as the members of a container, which also takes their blocks of bytes

// Reads all of them, and answers the one of that name. Null: it is missing, or one cannot be read.
inline IClassProperty* GetFromXMLInArchive(TCClassPropertySession& session, const char* fork,
                                           TCCompressionArchive& archive) {
    session.SetMarshall(&archive);
    return session.XMLLoadAllForksFromArchive() ? session.GetFork(fork, false) : nullptr;
}

// Blocks that were written before the container became the session's marshall stay inside the XML.
inline bool SaveAsXMLToArchive(TCClassPropertySession& session, TCCompressionArchive& archive) {
    session.SetMarshall(&archive);
    return session.XMLSaveAllUsedForksToArchive() > 0;
}
