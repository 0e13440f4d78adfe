#pragma once

#include "platform/geometry/Transform.h"
#include "src/strokes/StrokeBrush.h"

namespace TovixGDI {

class CStroke_Pressure;
class CStrokeVisitor;
class StrokeDblCurveMetrics;

// Names the brush of a stroke line style. Copies share it; it may be null.
class CStroke : public TCObject {
    TOVIX_CLASS(CStroke)
public:
    explicit CStroke(TCCryptoObjectManager* = nullptr); // with a new, empty brush in that registry
    CStroke(const CStroke&);
    ~CStroke() override;

    virtual CStroke& operator=(const CStroke&);
    virtual bool     operator==(const CStroke& other) const { return IsEqualMasked(other, 0); }
    virtual bool     IsEqualMasked(const CStroke&, DWORD mask) const; // by the brushes, whatever the mask

    const CStroke_Brush* GetBrush() const { return brush.get(); }
    CStroke_Brush*       GetBrush() { return brush.get(); }
    void                 SetBrush(CStroke_Brush* counted) { brush = counted; }

    // It takes the brush of the same identity that the registry has; where there is none, its own joins.
    void                   SetManager(TCCryptoObjectManager*);
    TCCryptoObjectManager* GetManager() const { return brush ? brush->GetManager() : nullptr; }

    // Of the brush
    void     SetTexture(CBitmap*); // its only one, from MakePtr or new, never a local
    CBitmap* GetTexture(int index, int size) const {
        return brush ? brush->GetTexture(index, size) : nullptr;
    }
    int      GetTextureCount() const { return brush ? brush->GetTextureCount() : 0; }
    CBitmap* GetPreview() const { return brush ? brush->GetPreview() : nullptr; }
    void     SetFileName(const TCFileName&, bool proxy);

    // Constant by contract: what varies along a stroke comes from its line style's pressure profile.
    double GetWidthScale() const { return 1; }
    double GetOpacityScale() const { return 1; }
    void   SetWidthScale(double) {}
    void   SetOpacityScale(double) {}
    double GetWidthAtParam(double) const { return 1; }
    double GetOpacityAtParam(double) const { return 1; }
    double GetTextureAtParam(double t, double, double) const { return t < 0 ? 0 : t > 1 ? 1 : t; }

    const StrokeDblCurveMetrics*       GetPressureCache() const { return nullptr; }
    const CStrokeRepeatAreas_Expanded* GetTextureCache(double, double) const { return nullptr; }
    void                               CreateDataCaches(const CStrokeVisitor*, const T2DLtScale&) const {}

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    friend class CLineStyleStroke;

    std::unique_ptr<CStroke_Pressure> olderPressure; // from a tree, until the line style has taken it over
    Kernel::CPtr<CStroke_Brush>       brush;
};

CArchive& operator>>(CArchive&, CStroke*&); // the caller owns it

} // namespace TovixGDI
