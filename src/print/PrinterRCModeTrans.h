// Inner to this folder.
#pragma once

#include "src/print/FlatteningRC.h"
#include "src/print/PrinterRCMode.h"
#include "src/render/DrawingSessions.h"

namespace TovixGDI {

// The bitmap render context that the host draws its page on for one flattened area. It takes the objects up
// to the area's owner that meet the area. Whatever a host may decide by, it answers for the whole page, so
// that the objects keep their numbers.
template <class Bitmap>
class CPrinterRCModeTrans : public FlatteningRC<Bitmap> {
    using Base = FlatteningRC<Bitmap>;

public:
    CPrinterRCModeTrans(const CPrinterRC& printer, const PrintedPage& page, const CRect& area, int owner,
                        bool withoutOutline)
        : Base(printer.CurrentDrawMode()), printer(printer), page(page), area(area), owner(owner),
          withoutOutline(withoutOutline) {
        wanted = IsWanted(0);
    }

    bool DrawObject() const override {
        const DWORD number = this->GetObjectCount();
        Base::DrawObject();
        if (this->GetObjectCount() != number) { // a new object, not a part of one
            wanted = IsWanted(number);
            if (number > DWORD(std::abs(int64_t(owner))))
                this->Abort();
        }
        return wanted && !this->AbortDraw();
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
        if (GetMetafileWay(*this) == MetafileWay::Records)
            eachRecord.emplace(*this);
        Base::PlayMetaFileFromHandle(metafile, rect, name, options);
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
        return object.container ||
               (Overlap(object.rect, area) && (owner >= 0 || number == DWORD(-int64_t(owner))));
    }

    // Without what overprints, and without a line that will follow as vectors
    template <class Drawing>
    void DrawOnPlate(Drawing draw) {
        const bool apart = withoutOutline && this->GetObjectCount() == DWORD(owner) + 1;
        this->PushPen(apart || !IsOnPlate(*this, *this->CurrentPen()) ? nullptr : this->CurrentPen());
        this->PushBrush(IsOnPlate(*this, *this->CurrentBrush()) ? this->CurrentBrush() : nullptr);
        const AtScopeEnd pop([&] {
            this->PopBrush();
            this->PopPen();
        });
        draw();
    }

    const CPrinterRC&  printer;
    const PrintedPage& page;
    const CRect        area;
    const int          owner;
    const bool         withoutOutline;
    mutable bool       wanted = false;
};

} // namespace TovixGDI
