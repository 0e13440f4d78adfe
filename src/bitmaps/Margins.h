#pragma once

#include "platform/base/Rect.h"
#include "platform/objects/Object.h"

#include <memory>

namespace TovixGDI {

// Four distances from the edges of a frame, in the host's units
class CMargins : public TCObject {
    TOVIX_CLASS(CMargins)

public:
    CMargins(); // three points left and right, one above and below
    CMargins(int horizontal, int vertical) { SetMargins(horizontal, vertical); }
    explicit CMargins(const CRect& distances) : margins(distances) {}

    static const CMargins& GetNull(); // the default ones

    const CRect& GetMargins() const { return margins; }
    void         SetMargins(const CRect& distances) { margins = distances; }
    void         SetMargins(int horizontal, int vertical);

    virtual std::unique_ptr<CMargins> Clone() const;
    virtual bool                      IsNone() const { return false; }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    CRect margins;
};

CArchive& operator>>(CArchive&, CMargins*&);

} // namespace TovixGDI
