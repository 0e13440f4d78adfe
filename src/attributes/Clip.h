#pragma once

#include "platform/base/Rect.h"
#include "platform/objects/Object.h"

namespace TovixGDI {

// A rectangle of device pixels that drawing stays inside. Without one it is the whole plane.
class CClip : public TCObject {
    TOVIX_CLASS(CClip)
public:
    CClip() = default;
    explicit CClip(const CRect& rect) : region(rect) {}

    static const CClip* GetNull();

    void Create(const CRect& rect) { region = rect; }
    void Create(int left, int top, int right, int bottom) { Create(CRect(left, top, right, bottom)); }

    const CRect& GetClipRegion() const { return region; }
    virtual bool IsNone() const { return false; }

    void Serialize(CArchive&) override; // the rectangle is not stored

private:
    CRect region{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
};

class CClipNone : public CClip {
    TOVIX_CLASS(CClipNone)
public:
    bool IsNone() const override { return true; }

    void Serialize(CArchive&) override;
};

} // namespace TovixGDI
