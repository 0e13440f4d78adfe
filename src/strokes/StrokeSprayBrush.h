/*
 * Holds the settings of a brush that sprays dabs. The getters and setters are plain access to one
 * private Settings value, with no range checks and no link between one setting and another.
 * Copying, comparing and the stored forms work on that value beside the part the base class keeps.
 * A new brush starts from the initial values in Settings, while the field list brings its own
 * defaults for properties.
 */
#pragma once

#include "src/strokes/StrokeBrush.h"

namespace TovixGDI {

// What makes a quantity vary from dab to dab
enum StrokeBrushController : int {
    // The values run from 0 to 5 and are stored with the brush, so new ones belong at the end.
    // Three of the rotation controllers start with this one.
    Controller_Fixed,
    Controller_Random,
    Controller_Pressure,
    Controller_InvertedPressure,
    Controller_Forward, // in steps, again and again
    Controller_Backward
};

// A brush that sprays its textures as separate dabs, each as high as the line is wide. Archives do not keep
// its jitter settings.
class CStroke_SprayBrush : public CStroke_Brush {
    TOVIX_CLASS(CStroke_SprayBrush)
public:
    using Controller = StrokeBrushController;

    // The registry goes to the base class only and may be left out. The settings take their
    // initial values, so a new brush has an overlap of 0.1.
    explicit CStroke_SprayBrush(TCCryptoObjectManager* registry = nullptr) : CStroke_Brush(registry) {}

    using CStroke_Brush::operator=;
    // The argument has to be a spray brush at run time; from another kind only the base part is
    // copied.
    CStroke_Brush&       operator=(const CStroke_Brush&) override;
    CStroke_SprayBrush&  operator=(const CStroke_SprayBrush&);
    bool                 operator==(const CStroke_Brush&) const override;
    // Sends two spray brushes through the virtual comparison. The cast is needed: without it this
    // overload would call itself without end.
    bool                 operator==(const CStroke_SprayBrush& other) const {
                        return operator==(static_cast<const CStroke_Brush&>(other));
    }

    // The clone has settings of its own, so later changes to either brush's settings do not reach
    // the other.
    Kernel::CPtr<CStroke_Brush> CloneGDI() const override;

    // The overlap is the step from dab to dab. It, its variance and the jitter along (x) and across the path
    // (y) are in widths of a dab; angles are in radians.
    double GetOverlap() const { return settings.overlap; }
    double GetOverlapVariance() const { return settings.overlapVariance; }
    double GetJitterX() const { return settings.jitterX; }
    double GetJitterY() const { return settings.jitterY; }
    double GetJitterSize() const { return settings.jitterSize; }
    double GetJitterOpacity() const { return settings.jitterOpacity; }
    double GetRotateWithPath() const { return settings.rotateWithPath; }
    double GetRotationOffset() const { return settings.rotationOffset; }
    double GetRotationVariance() const { return settings.rotationVariance; }
    // The one rotation amount here without a controller to go with it.
    double GetRotationIncrement() const { return settings.rotationIncrement; }
    // Despite the name, a larger value sets the dabs further apart: with dabs 40 wide, 0.1 gives a
    // step of 4, and 1 puts them edge to edge.
    void   SetOverlap(double value) { settings.overlap = value; }
    void   SetOverlapVariance(double value) { settings.overlapVariance = value; }
    void   SetJitterX(double value) { settings.jitterX = value; }
    void   SetJitterY(double value) { settings.jitterY = value; }
    void   SetJitterSize(double value) { settings.jitterSize = value; }
    void   SetJitterOpacity(double value) { settings.jitterOpacity = value; }
    void   SetRotateWithPath(double value) { settings.rotateWithPath = value; }
    void   SetRotationOffset(double value) { settings.rotationOffset = value; }
    void   SetRotationVariance(double value) { settings.rotationVariance = value; }
    void   SetRotationIncrement(double value) { settings.rotationIncrement = value; }

    // What drives each quantity
    Controller GetAlphaController() const { return settings.alphaBy; }
    Controller GetScaleController() const { return settings.scaleBy; }
    Controller GetTextureController() const { return settings.textureBy; }
    Controller GetOverlapVarianceController() const { return settings.overlapVarianceBy; }
    Controller GetJitterXController() const { return settings.jitterXBy; }
    Controller GetJitterYController() const { return settings.jitterYBy; }
    Controller GetJitterSizeController() const { return settings.jitterSizeBy; }
    Controller GetJitterOpacityController() const { return settings.jitterOpacityBy; }
    Controller GetRotateAngleController() const { return settings.rotateAngleBy; }
    Controller GetRotateWithPathController() const { return settings.rotateWithPathBy; }
    Controller GetRotateOffsetController() const { return settings.rotateOffsetBy; }
    Controller GetRotateVarianceController() const { return settings.rotateVarianceBy; }
    // Choosing a controller changes neither the amount it drives nor the pressure flag of a
    // similar name: after Controller_Fixed is set here, GetPressureAlpha still returns what it did
    // before.
    void       SetAlphaController(Controller value) { settings.alphaBy = value; }
    void       SetScaleController(Controller value) { settings.scaleBy = value; }
    void       SetTextureController(Controller value) { settings.textureBy = value; }
    void       SetOverlapVarianceController(Controller value) { settings.overlapVarianceBy = value; }
    void       SetJitterXController(Controller value) { settings.jitterXBy = value; }
    void       SetJitterYController(Controller value) { settings.jitterYBy = value; }
    void       SetJitterSizeController(Controller value) { settings.jitterSizeBy = value; }
    void       SetJitterOpacityController(Controller value) { settings.jitterOpacityBy = value; }
    void       SetRotateAngleController(Controller value) { settings.rotateAngleBy = value; }
    void       SetRotateWithPathController(Controller value) { settings.rotateWithPathBy = value; }
    void       SetRotateOffsetController(Controller value) { settings.rotateOffsetBy = value; }
    void       SetRotateVarianceController(Controller value) { settings.rotateVarianceBy = value; }

    // Kept for the host; spraying does not look at them.
    bool   GetPressureScale() const { return settings.pressureScale; }
    // The pressure flags and ranges have getters but no setters. They change only when a whole
    // brush is assigned or its settings are loaded.
    bool   GetInvertPressureScale() const { return settings.invertScale; }
    double GetPressureScaleMin() const { return settings.minScale; }
    double GetPressureScaleMax() const { return settings.maxScale; }
    bool   GetPressureGap() const { return settings.pressureGap; }
    bool   GetInvertPressureGap() const { return settings.invertGap; }
    double GetPressureGapMin() const { return settings.minGap; }
    double GetPressureGapMax() const { return settings.maxGap; }
    bool   GetPressureAlpha() const { return settings.pressureAlpha; }
    bool   GetInvertPressureAlpha() const { return settings.invertAlpha; }
    double GetPressureAlphaMin() const { return settings.minAlpha; }
    double GetPressureAlphaMax() const { return settings.maxAlpha; }
    bool   GetPressureOverlapVariance() const { return settings.pressureOverlapVariance; }
    bool   GetInvertPressureOverlapVariance() const { return settings.invertOverlapVariance; }
    double GetPressureOverlapVarianceMin() const { return settings.minOverlapVariance; }
    double GetPressureOverlapVarianceMax() const { return settings.maxOverlapVariance; }
    // The rotation angle has its two flags but no least and most, unlike the other pressure
    // settings.
    bool   GetPressureRotationAngle() const { return settings.pressureRotationAngle; }
    bool   GetInvertPressureRotationAngle() const { return settings.invertRotationAngle; }
    bool   GetPressureRotationVariance() const { return settings.pressureRotationVariance; }
    bool   GetInvertPressureRotationVariance() const { return settings.invertRotationVariance; }
    double GetPressureRotationVarianceMin() const { return settings.minRotationVariance; }
    double GetPressureRotationVarianceMax() const { return settings.maxRotationVariance; }
    bool   GetPressureRotationIncrement() const { return settings.pressureRotationIncrement; }
    bool   GetInvertPressureRotationIncrement() const { return settings.invertRotationIncrement; }
    double GetPressureRotationIncrementMin() const { return settings.minRotationIncrement; }
    double GetPressureRotationIncrementMax() const { return settings.maxRotationIncrement; }

    // Keeps the jitter as well, which Serialize below does not.
    bool SerializeMisc(TCFFStorage&, DWORD mode) override;
    bool SerializeTextures(TCFFStorage&, DWORD mode) override; // all of them

    // Reading leaves the jitter amounts at what they were before the call.
    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    // Being a plain value, it is copied whole, so a new member needs no change to assignment or
    // cloning. It does need an entry in Fields, or comparison and the properties will miss it. In
    // a stream it has to follow what is already there and be read only if bytes are left, as the
    // jitter is.
    struct Settings {
        // Settings::Serialize passes the same 0.1 for the overlap and its variance; the field list
        // has 1 and 0.
        double overlap           = 0.1;
        double overlapVariance   = 0.1;
        double jitterX           = 0;
        double jitterY           = 0;
        double jitterSize        = 0;
        double jitterOpacity     = 0;
        double rotateWithPath    = 0;
        double rotationOffset    = 0;
        double rotationVariance  = 0;
        double rotationIncrement = 0;

        // The controllers start with the same values as their defaults in Fields. Changing one
        // side alone would make a brush loaded without the key differ from a new one.
        Controller alphaBy           = Controller_Pressure;
        Controller scaleBy           = Controller_Pressure;
        Controller textureBy         = Controller_Random;
        Controller overlapVarianceBy = Controller_Random;
        Controller jitterXBy         = Controller_Random;
        Controller jitterYBy         = Controller_Random;
        Controller jitterSizeBy      = Controller_Random;
        Controller jitterOpacityBy   = Controller_Random;
        Controller rotateAngleBy     = Controller_Fixed;
        Controller rotateWithPathBy  = Controller_Fixed;
        Controller rotateOffsetBy    = Controller_Fixed;
        Controller rotateVarianceBy  = Controller_Random;

        // Each range belongs to the two flags before it, and all the ranges start at 0.1 to 1.
        bool   pressureScale = true, invertScale = false;
        double minScale = 0.1, maxScale = 1;
        bool   pressureGap = true, invertGap = false;
        double minGap = 0.1, maxGap = 1;
        bool   pressureAlpha = true, invertAlpha = false;
        double minAlpha = 0.1, maxAlpha = 1;
        bool   pressureOverlapVariance = false, invertOverlapVariance = false;
        double minOverlapVariance = 0.1, maxOverlapVariance = 1;
        bool   pressureRotationAngle = false, invertRotationAngle = false;
        bool   pressureRotationVariance = false, invertRotationVariance = false;
        double minRotationVariance = 0.1, maxRotationVariance = 1;
        bool   pressureRotationIncrement = false, invertRotationIncrement = false;
        double minRotationIncrement = 0.1, maxRotationIncrement = 1;

        // Reads or writes, whichever the archive is open for. SerializeJitter may follow it in a
        // stream but not come before it.
        void Serialize(CArchive&);
        void SerializeJitter(CArchive&);
    };

    // The list describes Settings, not the brush, so it is handed the member below; the base class
    // stores its own part.
    static const TovixFields::List<Settings>& Fields();

    // All the state this class adds to its base.
    Settings settings;
};

} // namespace TovixGDI
