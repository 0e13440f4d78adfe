// The base of the records of the library's own metafile. Coordinates are 72000 to the inch.
#pragma once

#include "platform/objects/FieldsFwd.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/bitmaps/Bitmap.h"

#include <functional>
#include <span>

namespace TovixGDI {

class CColourMapper;
class CLtBitmap;
class CRenderContext;
class CTransparencyAttributes;
class IRenderTarget;

using BitmapList     = std::vector<Kernel::CPtr<const CBitmap>>;     // entries may be null
using BitmapPosition = std::span<const Kernel::CPtr<const CBitmap>>; // what is left of a list

// A new colour, which the caller deletes, or null to keep the one that is given
using ColourRemapper = CColour* (*)(const CColour*, void* context);

// What a record does to the stacks of whatever it is played on
struct StackChange {
    enum Stack { ClipAreas, ReColours, Layers, BlendBackgrounds } stack = ClipAreas;
    int entries                                                         = 0; // -1: it pops one
};

class TMetafileRecord : public TCObject {
public:
    static constexpr int noFillMode = -1;

    // What it was drawn with; null: none. Records share these, so they are replaced and never changed.
    Kernel::CPtr<const CGDIPen>                    pen, edge;
    Kernel::CPtr<const CGDIBrush>                  brush;
    std::shared_ptr<const CTransparencyAttributes> transparencyAttributes;
    int                                            fillMode           = noFillMode; // or ALTERNATE or WINDING
    bool                                           fillUnclosedCurves = false;

    // Its group has put its attributes in force, or hands them over. The fill is never used.
    virtual void Play(CRenderContext*, const CFill* fill, const CFill* transparency,
                      const CColourMapper*) const             = 0;
    virtual void Play(IRenderTarget*, const CFill* fill, const CFill* transparency, const CColourMapper*,
                      const CGDIBrush*, const CGDIPen*) const = 0;

    virtual std::unique_ptr<TMetafileRecord> CloneRecord() const = 0;

    virtual CRect       GetBBox() const = 0; // in the units of its group
    virtual bool        HasBrushPen() const { return true; }
    virtual bool        IsClip() const { return false; } // GetClipBox limits the bounds of what follows
    virtual CRect       GetClipBox() const { return GetBBox(); }
    virtual CRect       GetShownBox() const { return GetBBox(); } // with what leaves it, for the bounds
    virtual StackChange GetStackChange() const { return {}; }

    virtual void SubstituteText(const CString& /*from*/, const CString& /*to*/) {}
    virtual void SubstituteBitmap(const CLtBitmap*) {}

    // It, and then all below it, depth first. The operations that follow reach all of these.
    virtual void ForEachRecord(const std::function<void(TMetafileRecord&)>& visit) { visit(*this); }
    void         ForEachConstRecord(const std::function<void(const TMetafileRecord&)>&) const;

    virtual void FillMap(CColourMapper*) const; // with the solid colours of pens, brushes and edges
    virtual void RemapColours(ColourRemapper, void* context); // of pens and brushes, but for their pictures

    // One entry for each picture fill: of the brush, the pen and the edge, the fill before the transparency.
    // Fills beyond the end of the list keep what they have. Those within blends have a list of their own.
    virtual void GetBitmaps(BitmapList&, bool ofBlends = false) const;
    virtual void SetBitmaps(BitmapPosition&, bool ofBlends = false);

    // The same for one fill. The last two answer the fill to use in its place, or null.
    static void                GetBitmaps(const CFill*, BitmapList&, bool ofBlends = false);
    static Kernel::CPtr<CFill> SetBitmaps(const CFill*, BitmapPosition&, bool ofBlends = false);
    static Kernel::CPtr<CFill> RemapFill(const CFill*, ColourRemapper, void* context);

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    static const TovixFields::List<TMetafileRecord>& Fields();
};

// A kind is its fields, its box and its two ways of playing; this gives it the rest.
template <class Kind>
class RecordKind : public TMetafileRecord {
public:
    std::unique_ptr<TMetafileRecord> CloneRecord() const override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;
};

// In the class of a kind; RecordFields.h has its counterpart.
#define TOVIX_RECORD(Kind)                                                                                   \
    TOVIX_CLASS(Kind)                                                                                        \
    Kind() = default;                                                                                        \
    static const TovixFields::List<Kind>& Fields();                                                          \
    void Play(CRenderContext*, const CFill*, const CFill*, const CColourMapper*) const override;             \
    void Play(IRenderTarget*, const CFill*, const CFill*, const CColourMapper*, const CGDIBrush*,            \
              const CGDIPen*) const override;

} // namespace TovixGDI
