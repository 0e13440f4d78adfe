#pragma once

#include "src/lines/Chain.h"
#include "src/lines/PatternLineStyle.h"

namespace TovixGDI {

// Places the objects of a chain along the path, scaled so that together they are as high as the line is wide.
// They lie on it whatever the alignment is; SetOffset moves them.
//
// The first lies where the path starts, and on a closed path the last may cover it. The frame is even if the
// chain's spacing, times GetWidth() / GetChainWidth(), is a hair more than the path's length
// (T2DCurveMetrics) divided by a whole number.
class CLineStyleChain : public PatternLineStyle<CLineStyleChain> {
    TOVIX_CLASS(CLineStyleChain)
public:
    // They keep a copy of the chain; null gives one without objects.
    explicit CLineStyleChain(const CChain* = nullptr); // as wide as the chain is by itself
    CLineStyleChain(double width, const CChain*);
    CLineStyleChain(const CLineStyleChain&);

    const CChain* GetChain() const { return chain.get(); } // never null
    void          SetChain(const CChain*, bool setWidth);
    double        GetChainWidth() const { return chainWidth; } // its height at its own size
    void          ReSeed() { chain->ReSeed(); }

    void Transform(const T2DLtGeneral&) override;
    void Accept(CColourVisitor* visitor) override { chain->Accept(visitor); }

    using CLineStyle::Generate;
    void   Generate(const CPoint*, int count, bool closed, CLineStyleVisitor*,
                    double resolution) const override;
    double GetReach() const override; // a chain that grows from object to object goes further

    void Serialize(CArchive&) override;
    bool SetProperties(IClassProperty*) override;

protected:
    void SetChainPrivate(const CChain*); // does not measure it
    void SetChainWidth();                // measures it
    bool IsChainEqual(const CLineStyle& other) const { return IsPatternEqual(other); }

private:
    friend PatternLineStyle;
    static const TovixFields::List<CLineStyleChain>& Fields();

    std::unique_ptr<CChain> chain;
    double                  chainWidth = 1;
};

// The objects of a chain lie by the points of its path, and jump where one output has more of them than
// another. So a path that is bent gets the same on all.
inline bool IsLaidByPoints(const CLineStyle& style) {
    return style.IsKindOf(CLineStyleChain::GetThisClass());
}

} // namespace TovixGDI
