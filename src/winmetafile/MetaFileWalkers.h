// Questions about a metafile that are answered by going through its records without drawing
#pragma once

#include "platform/gdi/Metafile.h"
#include "src/attributes/Pictures.h"

namespace TovixGDI {

class CColourMapper;
struct ImageInfo;

// Gives its kinds each record, and the state after it.
class MetaFileWalker {
public:
    virtual ~MetaFileWalker() = default;

    virtual void PlayMetaFile(); // goes through the file, which the constructors of the kinds have done once
    int          EnumProc(const TovixDC::Op&, const TovixDC::State&); // one record; always 1

protected:
    explicit MetaFileWalker(MetafileHandle file) : metafile(std::move(file)) {}

    virtual void CheckRecord() = 0;

    bool IsRecord(std::initializer_list<DWORD> types) const;
    bool IsTextRecord() const;

    const TovixDC::Op*    record = nullptr; // both only during EnumProc
    const TovixDC::State* state  = nullptr;

private:
    MetafileHandle metafile;
};

// ---- The colours of lines, polygons and text. Arcs, and the curves of enhanced metafiles, do not count.

class CWindowsMetaFileColourMapper : public MetaFileWalker {
protected:
    CWindowsMetaFileColourMapper(CColourMapper* target, MetafileHandle file)
        : MetaFileWalker(std::move(file)), mapper(target) {}

    virtual void CheckForDrawingRecords() = 0;
    virtual void CheckForTextRecords();
    virtual void AddColour(COLORREF);
    virtual void AddBrushAndPenColour();
    virtual void AddTextColour();

private:
    void CheckRecord() final;

    CColourMapper* mapper;
};

class CMFColourMapper : public CWindowsMetaFileColourMapper {
public:
    CMFColourMapper(CColourMapper*, const HMETAFILE&, const CRect& unused = {});

protected:
    void CheckForDrawingRecords() override;
};

class CEMFColourMapper : public CWindowsMetaFileColourMapper {
public:
    CEMFColourMapper(CColourMapper*, const HENHMETAFILE&, const CRect& unused = {});

protected:
    void CheckForDrawingRecords() override;
};

// ---- The fonts that text is drawn in: each is appended once, in the order of first use.

class CWindowsMetaFileTextEnumerator : public MetaFileWalker {
public:
    explicit CWindowsMetaFileTextEnumerator(std::vector<LOGFONTW>* list = nullptr, MetafileHandle file = {})
        : MetaFileWalker(std::move(file)), fonts(list) {}

protected:
    virtual void CheckForTextRecords();
    virtual void AddFont();

private:
    void CheckRecord() final { CheckForTextRecords(); }

    std::vector<LOGFONTW>* fonts;
};

class CMFTextEnumerator : public CWindowsMetaFileTextEnumerator {
public:
    CMFTextEnumerator(std::vector<LOGFONTW>*, const HMETAFILE&, const CRect& unused = {});
};

class CEMFTextEnumerator : public CWindowsMetaFileTextEnumerator {
public:
    CEMFTextEnumerator(std::vector<LOGFONTW>*, const HENHMETAFILE&, const CRect& unused = {});
};

// ---- Can a render context draw it record by record? The forms that read the file which an ImageInfo names
// answer false when it cannot be read; their bodies stand in src/filters.

// Not when it combines pixels in any way but copying
class CWindowsMetaFileCompatibilityChecker {
public:
    bool CheckMetaFile(const HMETAFILE&);
    bool CheckMetaFile(const ImageInfo*);
    int  EnumProc(const TovixDC::Op&); // one record; always 1

protected:
    void Initialise() { compatible = true; }

private:
    bool compatible = true;
};

// Not when it sets a world transform that turns or shears
class CEnhMetaFileCompatibilityChecker {
public:
    bool CheckMetaFile(const HENHMETAFILE&, const RECT* bounds = nullptr);
    bool CheckMetaFile(const ImageInfo*);
};

// Nothing in it mixes with what lies beneath: no soft or masked picture, and no raster operation but copying.
// A printer can take no other file as a whole.
bool OnlyCovers(const MetafileHandle&);

} // namespace TovixGDI
