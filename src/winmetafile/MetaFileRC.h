#pragma once

#include "src/render/RenderContext.h"
#include "src/winmetafile/MetaFileObject.h"

namespace TovixGDI {

// Records polygons, changes of the brush and pops of the pen into an archive, and passes over curves, lines
// and pictures. The host's own kind adds text and the raster transform, and gives it a device.
// What the archive throws reaches the caller.
class CMetaFileRC : public CRenderContext {
public:
    explicit CMetaFileRC(CGDIArchive* openForStoring);

    using CRenderContext::Create;
    bool Create(const CRect& page); // writes the head of the stream

    bool             IsRecording() const override { return true; }
    const CGDIPen*   PopPen() override;
    void             PushBrush(const CGDIBrush*) override;
    const CGDIBrush* PopBrush() override;

protected:
    void DoCurve(const T2DCurve&) override {}
    void DoPolyCurve(const T2DPolyCurve&) override {}
    void DoPolygon(const T2DArrayPoint&) override;
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    void DoPolyLine(const T2DArrayPoint&) override {}
    void DoDrawBitmap(const CBitmap*, const CRect&, const CString&) override {}

private:
    CGDIArchive& archive;
};

} // namespace TovixGDI
