#pragma once

#include "platform/base/Rect.h"

// A window of the host, as far as tools need one. Hosts derive from it.
class CWnd {
public:
    virtual ~CWnd() = default;

    virtual void SetCapture() {} // of the mouse
    virtual void ReleaseCapture() {}
    virtual void ScreenToClient(CPoint*) const {}
};

// Keys, as window messages and Host().keyDown name them
constexpr UINT VK_SHIFT = 0x10, VK_CONTROL = 0x11, VK_MENU = 0x12, VK_ESCAPE = 0x1B, VK_DELETE = 0x2E;

constexpr UINT MK_SHIFT  = 4;                      // in the flags of a mouse message
constexpr UINT KF_REPEAT = 0x4000, KF_UP = 0x8000; // in those of a key: it was down before; it is released
