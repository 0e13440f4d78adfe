#pragma once

#include "src/lines/CADSegment.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/PatternLineStyle.h"

namespace TovixGDI {

// The repeating pattern of a technical drawing: dashes, dots, spaces, texts and shapes. It is laid so that
// both ends of the path fall into dashes where that can be done. Add the segments, then set the width. A
// closed path gets an even frame by a scale at which its length (T2DCurveMetrics) is a whole number of
// patterns.
class CLineStyleCAD : public PatternLineStyle<CLineStyleCAD> {
    TOVIX_CLASS(CLineStyleCAD)
public:
    using Segments = std::vector<std::unique_ptr<CLineStyleCADSegment>>;

    static constexpr double patternUnit = 7200; // in the path's units, at scale 1

    CLineStyleCAD();
    CLineStyleCAD(const CLineStyleCAD&);

    void AddDash(double length);
    void AddDot();
    void AddSpace(double length);
    void AddText(const CString&, double angle, double xOffset, double yOffset, double textScale);
    void AddShape(const CLineStyleCADShape*, double angle, double xOffset, double yOffset, double shapeScale);

    Segments::const_iterator Begin() const { return segments.begin(); }
    Segments::const_iterator End() const { return segments.end(); }

    double GetScale() const { return scale; }
    void   SetScale(double value) { scale = value; }
    void   SetWidth(double) override;
    void   ChangeUnits(double); // lays the pattern alike on a path with so many for each unit

    // Draws the dashes: this style's width, round caps, and nothing else of its attributes
    const CLineStyleSolid* GetWorkerLineStyle() const { return &worker; }

    using CLineStyle::Generate;
    void   Generate(const CPoint*, int count, bool closed, CLineStyleVisitor*,
                    double resolution) const override;
    double GetReach() const override;

    using CLineStyle::SetMasked;
    void SetMasked(const CLineStyle& source, DWORD mask) override;

    void Serialize(CArchive&) override;
    bool SetProperties(IClassProperty*) override;

protected:
    void AddSegment(std::unique_ptr<CLineStyleCADSegment>);

private:
    friend PatternLineStyle;
    static const TovixFields::List<CLineStyleCAD>& Fields();

    double          scale = 1;
    CLineStyleSolid worker;
    Segments        segments; // none is null
};

} // namespace TovixGDI
