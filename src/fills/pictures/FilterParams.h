// The host's image adjustments, which a picture fill applies when it is drawn. The host implements both.
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/Formats.h"

#include <memory>

namespace TovixGDI {

class CBitmap;

class CImageFilter {
public:
    virtual ~CImageFilter() = default;

    // True: several filters of this kind may work on bands of one bitmap at the same time.
    virtual bool CanRunInBands() const = 0;

    virtual void SetClipRect(const CRect&) = 0;
    virtual void Apply(CBitmap*)           = 0;
};

class CFilterParams {
public:
    virtual ~CFilterParams() = default;

    virtual std::unique_ptr<CImageFilter> CreateFilter() const = 0; // called from any thread

    // Those that its filters can work on; at first, all
    virtual Kernel::SupportedFormat::Type GetSupportedFormats() const {
        return Kernel::SupportedFormat::Type(~DWORD(0));
    }
};

} // namespace TovixGDI
