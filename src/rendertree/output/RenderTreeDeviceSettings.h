#pragma once

#include "platform/objects/EnumNames.h"

namespace TovixGDI {

class CDocPrintInfoBase;
class CExportOptions;
class IColourManager;

// How a page goes to a device that draws only some things itself
struct RenderTreeDeviceSettings {
    // Native: every colour and picture stays in its own. Spot: black ink alone.
    enum class ColourSpace : int { Rgb, Cmyk, Native, Grayscale, Spot };

    // What the device makes of a bitmap's alpha: nothing; strips around what shows; holes; all of it
    enum class Transparency : int { None, Strip, Mask, Alpha };

    static constexpr int defaultDpi = 300;

    ColourSpace  colourSpace;
    Transparency transparency;
    int          transAreaDpi;   // of what is flattened
    int          maskStripSize;  // application units
    bool         renderAsBitmap; // gradients, in place of bands
    bool         pageAsBitmap;   // everything, on recorded pages only
    bool         convertTextToOutlines;
    bool         noExtLineStyles;   // caps, joins and dashes are not left to the device
    bool         expandCurves;      // nor curves
    bool         noPolygonClipping; // nor clips other than rectangles

    RenderTreeDeviceSettings() { RenderTreeDeviceSettings::Init(); }
    RenderTreeDeviceSettings(const RenderTreeDeviceSettings&)            = default;
    RenderTreeDeviceSettings& operator=(const RenderTreeDeviceSettings&) = default;
    virtual ~RenderTreeDeviceSettings()                                  = default;

    bool operator==(const RenderTreeDeviceSettings&) const = default;

    virtual void Init(); // RGB, with alpha, at 300 dpi, strips of 5 points, no switch on

    virtual Transparency GetTransparency() const { return transparency; } // as far as the output can hold it

    int GetRasterDpi() const { return transAreaDpi < 1 ? defaultDpi : transAreaDpi; }

    // The bodies stand with the classes that they read.
    void SetFromExportOptions(const CExportOptions&);
    void SetFromDocPrintInfo(const CDocPrintInfoBase*, const IColourManager*);
};

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::RenderTreeDeviceSettings::ColourSpace> {
    static constexpr const char* c_names[] = {"Rgb", "Cmyk", "Native", "Grayscale", "Spot", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::RenderTreeDeviceSettings::Transparency> {
    static constexpr const char* c_names[] = {"None", "Strip", "Mask", "Alpha", ""};
};
