#pragma once

#include "src/movies/MotionDevice.h"
#include "src/movies/SWFExporter.h"

namespace TovixGDI {

class CSWFRC;

// Turns the objects of a CSWFRC into shapes, sprites and buttons of a movie. Solid and linear fills and solid
// lines stay what they are, though before version 8 corners and ends of lines are round, and translucent
// lines become shapes of their outlines. Other fills become images, and other lines come back from the render
// context as bitmaps. Of clip areas only curves become
// masks, and of a solid fill only its own alpha counts: the render context hands both over so.
//
// Of the blend modes movies know Darken, Multiply, Lighten, Screen, Overlay, HardLight and Difference, from
// version 8. What has another becomes one picture with what lies beneath it, where all of that is known: in
// an object that is drawn by one call of Render, with no earlier object there. Else it is painted plainly, or
// left out if it erases, and an output warning tells.
class CSWFDevice : public CMotionDevice {
    TOVIX_CLASS(CSWFDevice)
public:
    static constexpr int unitsPerTwip = 37, unitsPerPixel = 20 * unitsPerTwip;

    // The writer is borrowed. The transforms lead from device space to twips and to pixels.
    CSWFDevice(CSWFRC*, CSWFExporter*, const T2DLtGeneral& toTwips, const T2DLtGeneral& toPixels, SWFVersion,
               int imageSetting);

    CSWFDevice& operator=(const CDevice&) override;
    CSWFDevice& operator=(const CSWFDevice& other) { return *this = static_cast<const CDevice&>(other); }

    // On at first. Off: open lines become pictures unless their ends are round.
    virtual void SetCompactMode(bool on) { own.compact = on; }

    // ---- Shapes

    bool CanSetBrushAndPen(const CGDIBrush*, const CGDIPen*, bool, bool) const override;
    void AssessFillsAndPensAndTransparency(bool closed) override;
    void PlaceNewShape() override;
    void SetFillsAndPensAndTransparency(const CRect& twips) override;

    using CMotionDevice::PolyPolygon;
    bool PolyPolygon(const CPoint*, const int* counts, int polygons, bool closed) override;
    bool PolyCurve(const T2DPolyCurve&) override;

    void PushClipArea(const T2DPolyPolygon*, const ClipParameters*) override { own.clips.emplace_back(); }
    void PushClipArea(const CPoint*, const int*, int) override { own.clips.emplace_back(); }
    void PushClipCurveArea(const T2DPolyCurve&, const ClipParameters*) override;
    void PopClipArea() override;

    // ---- Pictures and clips. One that cannot be put into the movie leaves a warning.

    bool SetPictureBlendMode(Fill::BlendMode) override;
    bool CanRecolourBitmap(const CBitmap*, const CColour*) const override { return false; }
    bool DrawBitmap(const CBitmap*, const CRect&, const T2DLtGeneral&, const CColour*,
                    const IPictureResource*) override;
    void DrawMovieClip(const CRect&, const TCFileName& video) override;
    void DrawSWFClip(const CRect&, const TCFileName& movie) override;

    // ---- Objects

    void StartObject() override {} // an object is whatever has been drawn since the last one ended
    void EndMorphDrawStep() override { object.steps.push_back(TakeShapes()); }
    void EndButtonDrawStep() override { CSWFDevice::EndMorphDrawStep(); }
    void EndObject() override;
    bool HasOpenObject() const override;
    void PlaceExistingShape(MotionPlacement) override;

protected:
    void OutputShapePrimitives(const Shapes&); // into the writer's current sprite

private:
    struct OpenClip {
        int mask  = -1; // its shape
        int index = -1; // in the shapes; it has none yet in those of a later object or step

        bool soft = false; // what is drawn has been clipped by it already
    };

    struct Own {
        CSWFExporter*   writer;
        T2DLtGeneral    toTwips, toPixels;
        SWFVersion      version;
        int             imageSetting;
        bool            compact = true, masking = false;
        Fill::BlendMode pictureBlend = Fill::Normal;

        Shapes                shapes = {};
        std::vector<OpenClip> clips  = {};
    };

    void AddEntry(int id, bool isSprite, Fill::BlendMode);

    Fill::BlendMode GetModeInForce(const CAttributeBundle&) const;

    Shapes TakeShapes();

    bool IsSqueezed() const;
    bool DrawAsBitmap(const auto&... shape);
    bool WriteCurves(T2DPolyCurve onDevice, int fillMode); // false: see WriteByRule
    void WriteShape(const T2DPolyPolygon& twips, bool closed);
    void WriteCurve(const T2DCurve& twips);
    // False: its overlaps are too many to be united, and nothing is written.
    bool WriteByRule(const T2DPolyPolygon& twips, int fillMode, const auto& writeAsItIs);
    void WriteFill(const CRect& bounds);
    void WriteGradient(const CFill& placed, const CRect& bounds, const auto& colourOfStop);
    void WriteFillBitmap(const CRect& bounds);
    int  AddImage(const CBitmap&);
    void SetFillMatrix(const T2DLtGeneral&);
    bool ShowsSquares(const T2DLtGeneral& toTwips) const;

    int MakeSprite(const Shapes&);
    int MakeHolder(const Shapes&, const CString& name);
    int MakeButton();
    int Compile(const CString& snippet);

    Own own;
};

} // namespace TovixGDI
