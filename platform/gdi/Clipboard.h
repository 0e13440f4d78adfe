// The forms in which pictures travel through a clipboard or a drag. They are values that the host passes on.
// Few programs heed the alpha of a CF_DIB: lay a page without paper on white first.
#pragma once

#include "platform/base/GlobalObject.h"
#include "platform/gdi/Metafile.h"

enum : WORD { CF_BITMAP = 2, CF_METAFILEPICT = 3, CF_DIB = 8, CF_ENHMETAFILE = 14 };
enum : DWORD { TYMED_NULL = 0, TYMED_HGLOBAL = 1, TYMED_MFPICT = 32, TYMED_ENHMF = 64 };

struct FORMATETC {
    WORD  cfFormat = 0;
    DWORD tymed    = TYMED_NULL; // the media that will do, as bits
};

// Whoever is given one calls ReleaseStgMedium.
struct STGMEDIUM {
    DWORD        tymed   = TYMED_NULL;
    HGLOBAL      hGlobal = nullptr; // bytes, or a METAFILEPICT made by GlobalAllocObject
    HENHMETAFILE hEnhMetaFile;
};

inline void ReleaseStgMedium(STGMEDIUM* medium) {
    GlobalFree(medium->hGlobal);
    *medium = {};
}

// Null for a block that holds anything else
inline METAFILEPICT* LockMetafilePicture(HGLOBAL block) {
    return std::any_cast<METAFILEPICT>(GlobalLockObject(block));
}
