#pragma once

#include "platform/gdi/Clipboard.h"
#include "platform/objects/RawData.h"

namespace TovixGDI {

class CColourMapper;
class CLtBitmap;
class CRenderContext;

// The base of the pictures that are kept in the forms of device contexts: the two kinds of metafile, and
// packed bitmaps. It refuses every conversion; a kind overrides those that it has.
class CGDIMetafile : public TCObject {
    TOVIX_CLASS(CGDIMetafile)
public:
    // Null: the file is not of that kind. ImportFile tries the others in this order, and the log
    // tells what none of them reads. PlayMetaFile draws
    // nothing for a null: call DrawPictureBox, which shows the name.
    static std::unique_ptr<CGDIMetafile> ImportFile(const CString& path);
    static std::unique_ptr<CGDIMetafile> ImportMetafile(const CString& path);
    static std::unique_ptr<CGDIMetafile> ImportEnhMetafile(const CString& path);
    static std::unique_ptr<CGDIMetafile> ImportDIBitmap(const CString& path);
    static std::unique_ptr<CGDIMetafile> ImportDocFile(const CString& path); // a compound file's thumbnail
    static std::unique_ptr<CGDIMetafile> ImportAll(const CString& path);     // through the older filters

    virtual std::unique_ptr<CGDIMetafile> Clone() const;

    // What it holds

    virtual int  GetDataSize() const;
    virtual bool HasContent() const { return false; }
    virtual bool IsEnhanced() const { return false; }
    virtual bool IsRCCompatible() const { return true; } // can a render context draw it record by record?

    // Adds the colours of its lines, polygons and text. Those of curves are missing, though a pushed mapper
    // replaces them as well: a TMetaFile into which it has been played lists them all.
    virtual void FillMap(CColourMapper*) const {}

    virtual void GetFonts(std::vector<LOGFONTW>*) const {} // appends those that are not there yet

    // Its box, in its own units. While the box is not valid, box and units only stand in for a size.

    const CRect& GetBBox() const { return box; }
    CRect        GetBBox(int dpi) const;
    void         SetBBox(const CRect&);
    void         SetValidBBox(const CRect&, WORD unitsPerInch);
    bool         IsBBoxValid() const { return boxIsValid; }
    int          GetUpi() const { return upi; }
    void         SetUpi(int unitsPerInch) { upi = unitsPerInch; }

    const CString& GetOriginalFilename() const { return originalFilename; }
    virtual void   SetOriginalFilename(const CString& path) { originalFilename = path; }

    // Drawing it

    virtual void PlayMetaFile(CRenderContext*) const {} // into its own box
    virtual void Draw(CDC*, const CRect& target) const;

    // Drawing into it: what is drawn on the context becomes the picture when CloseDC takes the context back.
    // With a file name, that file is written then. A new context always has the default state. A Windows
    // metafile holds whole units of its box: for smooth curves take small ones, 1200 or more to the inch.

    virtual std::unique_ptr<CDC> CreateDCW(const CRect& box, int unitsPerInch, const CString& fileName,
                                           const CString& description, bool defaultState);
    virtual bool                 CloseDC(std::unique_ptr<CDC>);

    // Conversions. A write that fails leaves the file that was there.

    virtual bool ToDisk(const CString& /*path*/, int /*option*/ = 0, void* = nullptr) const { return false; }
    virtual bool FromDisk(const CString& /*path*/) { return false; }
    virtual bool ToRaw(Kernel::CPtr<Kernel::RefRawData>&) const { return false; }
    virtual bool FromRaw(const Kernel::CPtr<Kernel::RefRawData>&) { return false; }
    virtual bool FromMemory(std::span<const BYTE>) { return false; }

    virtual HGLOBAL ToHGlobal(); // the caller frees it
    virtual bool    FromHGlobal(HGLOBAL, bool copy);

    // Never converts. Where the media that are wanted lack the picture's own (TYMED_ENHMF, TYMED_MFPICT), the
    // medium holds the block of ToHGlobal, whatever the format: offer other programs only the picture's own
    // format, and make one of another kind by TovixDC::ToWmf, ToEmf or PlayMetaFileToBitmap.
    virtual bool ToStgMedium(STGMEDIUM*, const FORMATETC* wanted);
    virtual bool FromStgMedium(const STGMEDIUM*);

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    void         SetMeasures(const CRect&, int unitsPerInch, bool valid);
    virtual void OnBoxChanged() {}
    virtual bool HasOwnUnits() const { return true; }

    virtual const char* GetExtension() const { return IsEnhanced() ? "emf" : "wmf"; } // of its raw form

private:
    bool    boxIsValid = false;
    CRect   box;
    int     upi = 0;
    CString originalFilename;

    Kernel::CPtr<Kernel::RefRawData> unreadable; // a damaged document's bytes, to be written back
};

// Throws when the archive holds an object of another class there. The caller owns the picture.
CArchive& operator>>(CArchive&, CGDIMetafile*&);

// 24 bits, white where the picture draws nothing, with the hard edges of a device context: what other
// programs have drawn as shapes narrower than a pixel may be missing. A CBitmapRC plays it smoothly. Null:
// there is no picture, or no bitmap of that size.
Kernel::CPtr<CLtBitmap> PlayMetaFileToBitmap(const CGDIMetafile*, CSize);

} // namespace TovixGDI
