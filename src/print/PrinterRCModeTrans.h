// Inner to this folder.
#pragma once

#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/print/FlatteningRC.h"
#include "src/print/PrinterRCMode.h"
#include "src/render/DrawingSessions.h"

namespace TovixGDI {

// One flattened area within the bitmap: the page up to its owner, which may leave its line to follow as
// vectors
struct AreaCut {
    int   owner; // below 0: only the object of the opposite number
    bool  withoutOutline;
    CRect pixels;
    int   firstLine = -1; // from which on the objects count as coverage; below 0: from the first
};

// The bitmap render context that the host draws its page on for flattened areas, the earliest first. It takes
// the objects up to the last owner that meet its own area. Whatever a host may decide by, it answers for the
// whole page, so that the objects keep their numbers.
template <class Bitmap>
class CPrinterRCModeTrans : public FlatteningRC<Bitmap> {
    using Base = FlatteningRC<Bitmap>;

public:
    CPrinterRCModeTrans(const CPrinterRC& printer, const PrintedPage& page, const CRect& area,
                        const std::vector<AreaCut>& cuts)
        : Base(printer.CurrentDrawMode()), printer(printer), page(page), area(area), cuts(cuts),
          owner(cuts.back().owner) {
        wanted = IsWanted(0);
    }

    // When the page has been drawn. Null: it cannot be had.
    Kernel::CPtr<CBitmap> GetPart(size_t number) {
        CutUpTo(INT32_MAX);
        const auto part = cuts.size() == 1 ? GetDrawn() : parts[number];
        return part && !keepsCoverage ? this->Finish(part) : part;
    }

    bool DrawObject() const override {
        const DWORD number = this->GetObjectCount();
        Base::DrawObject();
        if (this->GetObjectCount() != number) { // a new object, not a part of one
            CutUpTo(int(number));
            wanted = IsWanted(number);
            if (number > DWORD(std::abs(int64_t(owner))))
                this->Abort();
        }
        return wanted && !this->AbortDraw();
    }

    RC_PicMode SetPicMode(RC_PicMode wanted) override {
        return Base::SetPicMode(printer.GetPossible(wanted)); // each record is an object there
    }

    using Base::GetDeviceClipRect;
    CRect GetDeviceClipRect() const override {
        return FromPrinter().ApplyToMaxRect(printer.GetDeviceClipRect());
    }

    bool RectVisible(const CRect& rect) const override {
        if (rect.IsRectEmpty() || this->AbortDraw() || this->IsMeshApplied() ||
            !this->GetLogicalClipRect().IsRectEmpty() || !this->IsMapping())
            return Base::RectVisible(rect);
        CRect pixels = (this->GetWorldTransform() + printer.GetViewTransform()).ApplyToMaxRect(rect);
        pixels.InflateRect(1, 1);
        return pixels.IntersectRect(pixels,
                                    FromPrinter().GetInverse().ApplyToMaxRect(this->GetFrameClipRect())) &&
               printer.GetDevice()->DeviceRectClip(pixels);
    }

    void OutputFileDirect(const CString&, bool, int32_t, int32_t, const CRect&, const CRect&) override {
        DrawObject();
    }
    void OutputDataDirect(const char*, int32_t, const CRect&, const CRect&) override { DrawObject(); }

protected:
    void DoCurve(const T2DCurve& curve) override {
        DrawOnPlate([&] { Base::DoCurve(curve); });
    }
    void DoPolyCurve(const T2DPolyCurve& curves) override {
        DrawOnPlate([&] { Base::DoPolyCurve(curves); });
    }
    void DoPolygon(const T2DArrayPoint& points) override {
        DrawOnPlate([&] { Base::DoPolygon(points); });
    }
    void DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) override {
        DrawOnPlate([&] { Base::DoPolyPolygon(points, counts); });
    }
    void DoPolyLine(const T2DArrayPoint& points) override {
        DrawOnPlate([&] { Base::DoPolyLine(points); });
    }
    void DoPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts) override {
        DrawOnPlate([&] { Base::DoPolyPolyline(points, counts); });
    }
    void ProcessTextOut(CPoint origin, const CString& text, const CWordArray* glyphs,
                        const CDWordArray* advances, const CRect& rect, bool ansi) override {
        DrawOnPlate([&] { Base::ProcessTextOut(origin, text, glyphs, advances, rect, ansi); });
    }

    void PlayMetaFileFromHandle(const MetafileHandle& metafile, const CRect& rect, const CString& name,
                                int options) override {
        std::optional<typename Base::Counted> eachRecord;
        const RC_PicMode                      wanted = this->GetPicMode();
        if (GetMetafileWay(*this, metafile) == MetafileWay::Records) {
            eachRecord.emplace(*this);
            this->SetPicMode(RC_PicMode::Records);
        }
        Base::PlayMetaFileFromHandle(metafile, rect, name, options);
        this->SetPicMode(wanted);
    }

    std::optional<CRect> GetAreaInSight() const override {
        if (this->IsMeshApplied() || !this->GetCurrentTransform().HasInverse())
            return std::nullopt;
        CRect pixels = Base::GetDeviceClipRect(); // the bitmap, not the page
        pixels.InflateRect(2, 2);
        return this->GetInverseTransform().ApplyToMaxRect(pixels);
    }

private:
    T2DLtGeneral FromPrinter() const {
        return printer.GetViewTransform().GetInverse() + this->GetViewTransform();
    }

    bool IsWanted(DWORD number) const {
        if (number >= page.objects.size())
            return true; // a part that was not measured
        const PrintedPage::Object& object = page.objects[number];
        const bool                 counts =
            !keepsCoverage || int(number) >= cuts[std::min(parts.size(), cuts.size() - 1)].firstLine;
        return object.container ||
               (counts && Overlap(object.rect, area) && (owner >= 0 || number == DWORD(-int64_t(owner))));
    }

    static constexpr bool keepsCoverage = std::is_same_v<Bitmap, CAlphaBitmapRC>;

    Kernel::CPtr<CBitmap> GetDrawn() const {
        if constexpr (keepsCoverage)
            return this->GetAlphaBitmap();
        else
            return this->GetBitmap();
    }

    // Copies what is complete before that object. A single area takes the bitmap as it is in the end.
    void CutUpTo(int object) const {
        while (cuts.size() > 1 && parts.size() < cuts.size() && cuts[parts.size()].owner < object) {
            const CRect& pixels = cuts[parts.size()].pixels;
            const auto   drawn  = this->GetBlendBackground() ? nullptr : GetDrawn(); // or it is not complete
            Kernel::CPtr<CBitmap> part = Kernel::MakePtr<CLtBitmap>();
            if (drawn && drawn->IsCMYK())
                part = Kernel::MakePtr<CCMYKBitmap>();
            const bool made = drawn &&
                              part->CreateNoFill(pixels.Width(), pixels.Height(), drawn->GetBitsPerPixel(),
                                                 drawn->GetColourOrder(), drawn->GetBitmapOrigin()) &&
                              Kernel::CopyPixels(*part, *drawn, &pixels);
            parts.push_back(made ? part : nullptr);
            if (keepsCoverage && made && cuts[parts.size() - 1].firstLine >= 0)
                Kernel::ClearImage(*drawn, PALETTEINDEX(0), &pixels);
        }
    }

    // Without what overprints, and without a line that will follow as vectors
    template <class Drawing>
    void DrawOnPlate(Drawing draw) {
        const int  number = int(this->GetObjectCount()) - 1;
        const bool apart  = parts.size() < cuts.size() && cuts[parts.size()].withoutOutline &&
                           cuts[parts.size()].owner == number;
        const auto drawWith = [&](const CGDIBrush* brush, const CGDIPen* pen) {
            this->PushPen(pen && IsOnPlate(*this, *pen) ? pen : nullptr);
            this->PushBrush(brush && IsOnPlate(*this, *brush) ? brush : nullptr);
            const AtScopeEnd pop([&] {
                this->PopBrush();
                this->PopPen();
            });
            draw();
        };
        drawWith(this->CurrentBrush(), apart ? nullptr : this->CurrentPen());
        if (apart && number != owner) { // it lies under the later areas
            CutUpTo(number + 1);
            drawWith(nullptr, this->CurrentPen());
        }
    }

    const CPrinterRC&          printer;
    const PrintedPage&         page;
    const CRect                area;
    const std::vector<AreaCut> cuts;
    const int                  owner; // of the last
    mutable bool               wanted = false;

    mutable std::vector<Kernel::CPtr<CBitmap>> parts;
};

} // namespace TovixGDI
