#pragma once

#include "platform/base/ByteWriter.h"
#include "platform/gdi/PlacedImage.h"

#include <optional>

namespace TovixDC {

// The sink behind both kinds of written metafiles. It brings what is drawn into the file's own whole units
// and writes, before each record, only the state that has changed; the kinds differ in their bytes.
class Recorder : public Sink {
public:
    bool Shape(const State&, const T2DPolyDblCurve&, bool fill, bool stroke) final;
    bool Text(const State&, const TextRun&) final;
    bool Picture(const State&, const Image&) final;

    bool IsComplete() const { return complete; }

protected:
    using Polygons = std::vector<std::vector<CPoint>>;

    enum Mode { FillMode, Rop2, BackMode, BackColour, TextColour, TextAlign, MiterLimit, modeCount };

    // What the file's player has selected by now; none: not known
    struct Written {
        std::optional<Pen>      pen;
        std::optional<Brush>    brush;
        std::optional<LOGFONTW> font;
        std::optional<DWORD>    modes[modeCount];
    };

    struct Units {
        T2DLtGeneral fromDevice;
        T2DLtScale   upright;   // as the player's State will answer
        double       tolerance; // of flattened curves
    };

    virtual const Units& GetUnits(const State&) = 0;

    virtual void WritePen(const Pen&)                            = 0;
    virtual void WriteBrush(const Brush&)                        = 0; // solid, null, hatched or a pattern
    virtual void WriteFont(const LOGFONTW&)                      = 0;
    virtual void WriteMode(Mode, DWORD)                          = 0;
    virtual void WriteClip(const Clip&, const Units&)            = 0;
    virtual void WritePolygons(const Polygons&, bool closed)     = 0;
    virtual bool CanWrite(const LOGFONTW&, const TextRun&) const = 0; // else it goes out as outlines
    virtual void WriteText(CPoint at, const TextRun&)            = 0;

    // Upright, in 32 bits, with alpha as it is seen and the opacity in it
    virtual void WritePicture(const HBITMAP&, const CRect& target, DWORD rop, const Clip&, const Units&) = 0;

    static Polygons GetPolygons(const T2DPolyDblCurve&, const T2DLtGeneral&, double tolerance,
                                bool closedOnes);

    // The same area with nothing covered twice: readers that do not know the winding rule make a hole of
    // that. What cannot be worked out, or not in the time that is left for it, stays as it is.
    Polygons Resolve(const Polygons&, T2DFill);

    Written written;
    bool    complete = true; // all has kept its kind and its look; else the file holds what comes close

private:
    const Units& Begin(const State&);
    void         Use(const Pen&);
    void         Use(const Brush&);
    void         Use(Mode, DWORD);

    Clip clip;
    // Files may ask for the most at every turn.
    size_t pairsLeft         = size_t(1) << 32; // of edges to compare
    size_t patternPixelsLeft = size_t(1) << 24;
};

std::vector<BYTE> ToOpaqueDib(const TovixPixels::View&, const CRect* part = nullptr); // 24 bits

} // namespace TovixDC
