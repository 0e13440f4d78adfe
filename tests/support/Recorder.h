// A render context and a device that write down what reaches them
#pragma once

#include "TovixGDI/RenderContexts.h"
#include "tests/support/Archives.h"

#include <functional>
#include <gmock/gmock.h>

// Lets tests look at drawing on two levels: Recorder keeps the requests made of the render context
// as a list of Call, and its RecordingDevice keeps the polygons that arrive below it. Only fills
// travel from the first to the second. Public fields let a test set how both of them answer.
// Rectangles and points get printers for readable failures.
inline void PrintTo(const CRect& rect, std::ostream* out) {
    *out << '(' << rect.left << ", " << rect.top << ", " << rect.right << ", " << rect.bottom << ')';
}

// GoogleTest looks for PrintTo beside the printed type, which is why these two stand outside the
// namespace test.
inline void PrintTo(const CPoint& point, std::ostream* out) {
    *out << '(' << point.x << ", " << point.y << ')';
}

namespace test {

using namespace TovixGDI;
using TovixGDI::CBitmap;

class RecordingDevice : public CDevice {
public:
    std::vector<T2DPolyPolygon> shapes;
    TagPolyFillMode             fillMode = TagPolyFillMode::Alternate;
    // Replace it to let the device fail. It is asked after the shape has been stored, so a failed
    // polygon is still in shapes.
    std::function<bool()>       outcome  = [] { return true; };

    bool PolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) override {
        shapes.emplace_back(points, counts);
        return outcome();
    }

    void            SetFrameClipRect(const CRect& rect) override { state.frameClipRect = rect; }
    // Gives back the former mode, so that a caller can restore it.
    TagPolyFillMode SetPolygonFillMode(TagPolyFillMode mode) override {
        return std::exchange(fillMode, mode);
    }
};

// Fields that do not belong to the kind of call keep their defaults: origin and ansi are set for
// text alone, rect for text and bitmaps, shape for fills, lines and path bitmaps.
struct Call {
    std::string                 what; // fill, line, text, bitmap or path bitmap
    T2DPolyPolygon              shape;
    CRect                       rect;
    CPoint                      origin;
    // The text that was drawn or, for a plain bitmap, its name.
    CString                     text;
    bool                        pen = false, brush = false, transparent = false, ansi = false;
    int                         fillMode = 0;
    Kernel::CPtr<const CBitmap> bitmap;
};

class Recorder : public CRenderContext {
public:
    explicit Recorder(RC_ColourOrder order = RC_ColourOrder::Bgr);

    void             Open(); // with a new device
    // The cast holds as long as the device is the one that Open() made; do not give a Recorder a
    // device of another class.
    RecordingDevice& Device() { return static_cast<RecordingDevice&>(*GetDevice()); }

    std::vector<std::string> Kinds() const;
    std::vector<CString>     Texts() const;

    T2DLtGeneral GetRasterTransform() const override { return GetCurrentTransform(); }
    bool         IsVector() const override { return vector; }
    double       GetDeviceCurveFlatness() const override { return 1; }
    // Nothing is rendered here. The result is the number of requests so far, 1 for the first, and
    // waits keeps it for the test.
    int          ForceSynchronousRender() override { return ++waits; }

    using CRenderContext::GetMeshStackTransformedArea;

    // In the order of arrival. Clear it between steps of a test if only the later calls matter,
    // since nothing here does so.
    std::vector<Call> calls;
    // What IsVector() and WantsFlatText() answer; a test sets them before it draws.
    bool              vector   = false;
    bool              flatText = false;
    int               waits    = 0;

protected:
    void DoPolygon(const T2DArrayPoint&) override;
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>&) override;
    void DoPolyLine(const T2DArrayPoint&) override;
    void DoDrawBitmap(const CBitmap*, const CRect&, const CString&) override;
    void DoDrawBitmapInPath(const CBitmap&, const CRect&, const T2DArrayPoint&, const CArray<int>*) override;
    void ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                        bool) override;
    void PlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString&, int) override;
    bool WantsFlatText() const override { return flatText; }

private:
    // The reference is good until the next note, which may move the elements of calls.
    Call& Note(const char* what, T2DPolyPolygon = {});
};

// Counts the mistakes that the library reports, and keeps them out of the log
class Mistakes {
public:
    Mistakes();
    ~Mistakes();

    int count = 0;
};

T2DArrayPoint Points(std::initializer_list<CPoint>);
double        Area(const T2DPolyPolygon&); // holes run the other way

// The way back from Archived
void Loaded(const std::vector<BYTE>&, const std::function<void(CGDIArchive&)>& read);

} // namespace test
