// The passes of a CPrinterRC. Inner to this folder.
#pragma once

#include "platform/gdi/Sink.h"
#include "src/attributes/AttributeBundle.h"
#include "src/bitmaps/Bitmap.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/print/PrinterRC.h"

#include <functional>

namespace TovixGDI {

// Flattened lines are sent in squares of so many pixels a side.
constexpr int lineBlock = 8;

// What it takes to print something
enum class PrintNeed {
    Plain,
    OverPaper, // plain where nothing lies beneath it, and an area elsewhere
    Keyed,     // the same; but elsewhere strips will do too
    Area
};

// A part of the page as it is up to its owner, and where something has been drawn; null: that is not asked
struct FlatArea {
    Kernel::CPtr<CBitmap> colours, coverage;
    CRect                 onDevice;
    bool                  onlyLines = false; // are what the coverage shows
};

// What the bounding-box pass finds. Rectangles have the world transform applied.
struct PrintedPage {
    struct Object {
        CRect     rect;
        PrintNeed need         = PrintNeed::Plain;
        int       parts        = 0;
        int       area         = -1;    // that is sent when it is reached
        bool      outlineApart = false; // its fill is an area, and its line follows as vectors
        bool      shape        = false; // it is one filled shape
        bool      translucent  = false;
        bool      container    = false; // of a metafile's records, which are objects of their own
        bool      lines        = false; // of a pen, and nothing else
    };

    struct Area {
        CRect rect; // empty once it is sent
        int   owner;
        bool  merged = false; // it stands for other objects too

        // From this object to the owner there are only lines. Their pictures hold no more than those touch.
        int firstLine = -1;

        std::optional<FlatArea> flat{}; // made beside an earlier one's
    };

    std::vector<Object> objects;
    std::vector<Area>   areas;
    int64_t             heldPixels = 0; // of those that are made and not sent
    int64_t             effort    = 0; // of drawing the host's page, in pixels that take as long, as measured
    bool                hasDirect = false; // PostScript, which no picture holds

    void ListAreas(bool merge);
    bool OverlapsEarlier(int object);
    bool MustFlatten(int object, bool sendsWholeAreas);

private:
    static constexpr int cellsASide = 32;

    CRect GetCells(const CRect&) const;

    CRect                         bounds;
    std::vector<std::vector<int>> cells; // the objects in each; made at the first question
};

inline bool Overlap(const CRect& a, const CRect& b) { return CRect().IntersectRect(a, b); }

// How a metafile is printed, on the printer's context and in a flattened area alike
enum class MetafileWay { Box, Whole, Records, Area };

MetafileWay GetMetafileWay(const CRenderContext&, const MetafileHandle&);

// Is it drawn on the plate? What overprints is not.
bool IsOnPlate(const CRenderContext&, const CAttributeBundle&);

// What the points of a call were made from, where they follow curves
struct PrintedCurves {
    const T2DPolyCurve& curves;
    T2DLtGeneral        toDevice;
    bool                bendWithinLine; // which is wider than they bend
};

// One drawing call, as every pass sees it
struct PrintedCall {
    enum Kind { Shape, Line, Text, Picture, Direct, WholeMetafile, Other };

    Kind  kind;
    CRect rect{}; // logical; not of shapes and lines

    const T2DArrayPoint* points = nullptr;
    const CArray<int>*   counts = nullptr;
    const PrintedCurves* curves = nullptr;
    const CBitmap*       bitmap = nullptr;
    const CString*       name   = nullptr;

    std::function<void(CRenderContext&)> repeat{}; // on another context; not for shapes, lines and pictures
    std::function<void()>                print{};  // of text, PostScript and whole metafiles
};

// The base does nothing with a call.
class CPrinterRCMode {
public:
    explicit CPrinterRCMode(CPrinterRC& context) : context(context) {}
    virtual ~CPrinterRCMode() = default;

    virtual void Take(const PrintedCall&) {}
    virtual void NoteContainer() {}
    virtual void LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>&) {}

protected:
    // ---- The one description of a call, which all passes go by

    PrintNeed GetBrushNeed() const; // of a shape's fill
    PrintNeed GetPenNeed() const;
    PrintNeed GetNeed(const PrintedCall&) const;
    CRect     GetRect(const PrintedCall&, bool withLine = true) const; // logical

    bool IsBrushTransparent() const;
    bool IsPenTransparent() const;
    bool IsTranslucent(const PrintedCall&) const;
    bool IsTranslucent(const CBitmap&) const; // as it is recoloured
    bool HasPaperTexture() const { return context.GetStacks().paperTextures.Top().fill != nullptr; }
    bool IsClipTooHard() const; // for the device
    bool IsKeyed() const { return context.CurrentTransparencyAttributes()->IsTransparent(); }

    bool   IsOnlyLines(const PrintedCall&) const;
    double GetSentShare(const PrintedCall&) const; // of its box, when it is flattened

    int   GetObjectNumber() const { return std::max<int>(context.CRenderContext::GetObjectCount(), 1) - 1; }
    CRect ToArea(const CRect& logical) const; // as far as it is on the page and in the clip area

    using SharedArea = std::shared_ptr<const T2DPolyPolygon>; // the same as long as the clip is
    const SharedArea& GetClip() const { return context.GetStacks().clipAreas.Top().exact; }
    T2DLtScale GetClipToWorld() const { return T2DLtScale(1. / context.GetStacks().clipAreas.Top().perUnit); }

    // ---- What is not public of the context

    PrintedPage&    GetPage() const { return *context.page; }
    CPrinterDevice& GetDevice() const { return *context.GetPrinterDevice(); }
    T2DFill         GetClipRule() const { return context.GetStacks().clipAreas.Top().rule; }
    bool            IsRendering() const { return context.renderer != nullptr; }
    bool            SendsWholeAreas() const { return context.imageOption == CPrinterRC::ImageWhole; }
    T2DLtScale      GetSquareScale() const { return context.GetSquareScale(); }
    void            CopyTransforms(CRenderContext& to) const;
    void GenerateStroke(const T2DArrayPoint& points, const CArray<int>& counts, bool closed) const {
        context.GenerateStroke(points, counts, closed);
    }

    CPrinterRC& context;

private:
    friend class CPrinterRC;

    PrintNeed GetPictureNeed(const CBitmap&) const;

    mutable SharedArea boxedClip;
    mutable CRect      clipBox;
};

class CPrinterRCModeAlphaCoverage : public CPrinterRCMode {
public:
    using CPrinterRCMode::CPrinterRCMode;

    void Take(const PrintedCall&) override;
    int  GetCoveragePercent() const; // of the box of all objects; what overlaps counts twice

private:
    bool IsTransparent(const PrintedCall&) const;

    double transparentArea = 0; // in squares of 1000 units
    CRect  covered;
};

class CPrinterRCModeBbox : public CPrinterRCMode {
public:
    using CPrinterRCMode::CPrinterRCMode;

    void Take(const PrintedCall&) override;
    void NoteContainer() override { GetObject().container = true; }

private:
    PrintedPage::Object& GetObject();
};

// Leads what is drawn on the printer's context into another one, with a copy of the state for each call
class CPrinterRCModeTarget : public CPrinterRCMode {
public:
    CPrinterRCModeTarget(CPrinterRC& context, CRenderContext* target, int owner, const CRect& area)
        : CPrinterRCMode(context), target(target), owner(owner), area(area) {}

    void                  Take(const PrintedCall&) override;
    const CRenderContext* GetTarget() const { return target; }

private:
    CRenderContext* target;
    int             owner;
    CRect           area;
};

class CPrinterRCModeDraw : public CPrinterRCMode {
public:
    using CPrinterRCMode::CPrinterRCMode;

    void Take(const PrintedCall&) override;
    void LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;

    void BeginEps(const CRect& placement, const CRect& box);
    void EndEps();

private:
    class Clipped;

    bool OverlapsEarlier() const;
    bool IsOnPlate(const PrintedCall&) const;
    void TakeAsArea(const PrintedCall&, const PrintedPage::Object&);
    void Print(const PrintedCall&);

    FillDrawing DescribeColours(std::optional<int> shade) const;
    bool        PrepareColour(const CAttributeBundle&, bool text); // false: it is not on the plate
    void        Fill(const CAttributeBundle&, const T2DArrayPoint&, const CArray<int>& counts);
    void        DrawSolidPolygons(const T2DArrayPoint&, const CArray<int>& counts, int fillMode);
    void        DrawFillBands(const CAttributeBundle&, const T2DArrayPoint&, const CArray<int>& counts);
    void        Stroke(const PrintedCall&);
    void        StrokeAsPolygons(const T2DArrayPoint&, const CArray<int>& counts, bool closed);
    bool        StrokeFinely(const PrintedCall&); // false: it takes polygons
    void        StrokeOnDevice(T2DPolyDblCurve, double width, std::vector<double> dashes = {});
    bool        CanDrawWithDevicePen(const CGDIPen&) const;

    T2DPolyPolygon  GetMiddleLine(const T2DArrayPoint&, const CArray<int>& counts, bool closed) const;
    T2DPolyDblCurve GetPath(const PrintedCall&, bool closed, double width) const;
    T2DPolyDblCurve ToDevice(T2DPolyPolygon lines, bool closed, double width) const;

    void DrawBitmap(const CBitmap&, const CRect&, const CString& name);
    bool IsPictureOnPlate(const CBitmap&) const;
    void DrawRendered(const CBitmap&, const T2DLtGeneral& toDevice, bool asStrips);
    void SendBitmap(const CBitmap&, const CRect& onDevice);

    CString GetEpsColours() const;
    CString GetEpsClip() const;

    struct ClipOnDevice {
        SharedArea    area;
        CRect         frame;
        T2DLtGeneral  view;
        TovixDC::Clip clip;
    };

    ClipOnDevice lastClip;  // which may be of many points
    int          depth = 0; // of calls inside calls: the objects of a chain
};

} // namespace TovixGDI
