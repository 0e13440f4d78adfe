/*
 * Copies, compares and stores the settings of a spray brush. They sit in one Settings value:
 * assignment and cloning copy it whole, while the list from Fields drives comparison and the
 * property nodes. Streams are written by hand instead: SerializeMisc puts the settings and then
 * the jitter into a stream of their own, and Serialize puts the settings alone into the caller's
 * archive. The base class's part goes first in these stored forms; only the textures are written
 * without it.
 */
#include "src/strokes/StrokeSprayBrush.h"

#include "platform/base/Verify.h"
#include "src/lines/LineFields.h"
#include "src/strokes/StoredForms.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CStroke_SprayBrush, CStroke_Brush::GetThisClass(), 10)

// The stored defaults of the overlap and its variance are not those of a new brush.
const TovixFields::List<CStroke_SprayBrush::Settings>& CStroke_SprayBrush::Fields() {
    using TovixFields::Field;
    const auto number = [](double Settings::*member, const char* key, double fallback) {
        return NumberField(member, key, fallback).Tolerance(0.0001);
    };
    // The strings are the keys of the stored properties, so renaming one would leave values saved
    // under the old key unread. The fields listed without a default are the flags and controllers
    // that start as false or Controller_Fixed in Settings.
    static const TovixFields::List<Settings> list{
        number(&Settings::overlap, "Overlap", 1),
        number(&Settings::overlapVariance, "OverlapVariance", 0),
        number(&Settings::jitterX, "JitterX", 0),
        number(&Settings::jitterY, "JitterY", 0),
        number(&Settings::jitterSize, "JitterSize", 0),
        number(&Settings::jitterOpacity, "JitterOpacity", 0),
        number(&Settings::rotateWithPath, "RotateWithPath", 0),
        number(&Settings::rotationOffset, "RotationOffset", 0),
        number(&Settings::rotationVariance, "RotationVariance", 0),
        number(&Settings::rotationIncrement, "RotationIncrement", 0),
        Field(&Settings::pressureScale, "PressureScale").Default(true),
        Field(&Settings::invertScale, "PressureScaleInvert"),
        number(&Settings::minScale, "PressureScaleMin", 0.1),
        number(&Settings::maxScale, "PressureScaleMax", 1),
        Field(&Settings::pressureGap, "PressureGap").Default(true),
        Field(&Settings::invertGap, "PressureInvert"),
        number(&Settings::minGap, "PressureGapMin", 0.1),
        number(&Settings::maxGap, "PressureGapMax", 1),
        Field(&Settings::pressureAlpha, "PressureAlpha").Default(true),
        Field(&Settings::invertAlpha, "PressureAlphaInvert"),
        number(&Settings::minAlpha, "PressureAlphaMin", 0.1),
        number(&Settings::maxAlpha, "PressureAlphaMax", 1),
        Field(&Settings::pressureOverlapVariance, "PressureOverlapVariance"),
        Field(&Settings::invertOverlapVariance, "PressureOverlapVarianceInvert"),
        number(&Settings::minOverlapVariance, "PressureOverlapVarianceMin", 0.1),
        number(&Settings::maxOverlapVariance, "PressureOverlapVarianceMax", 1),
        Field(&Settings::pressureRotationAngle, "PressureRotationAngle"),
        Field(&Settings::invertRotationAngle, "PressureRotationAngleInvert"),
        Field(&Settings::pressureRotationVariance, "PressureRotationVariance"),
        Field(&Settings::invertRotationVariance, "PressureRotationVarianceInvert"),
        number(&Settings::minRotationVariance, "PressureRotationVarianceMin", 0.1),
        number(&Settings::maxRotationVariance, "PressureRotationVarianceMax", 1),
        Field(&Settings::pressureRotationIncrement, "PressureRotationIncrement"),
        Field(&Settings::invertRotationIncrement, "PressureRotationIncrementInvert"),
        number(&Settings::minRotationIncrement, "PressureRotationIncrementMin", 0.1),
        number(&Settings::maxRotationIncrement, "PressureRotationIncrementMax", 1),
        Field(&Settings::alphaBy, "AlphaController").Default(Controller_Pressure),
        Field(&Settings::scaleBy, "ScaleController").Default(Controller_Pressure),
        Field(&Settings::textureBy, "TextureController").Default(Controller_Random),
        Field(&Settings::overlapVarianceBy, "OverlapVarianceController").Default(Controller_Random),
        Field(&Settings::jitterXBy, "JitterXController").Default(Controller_Random),
        Field(&Settings::jitterYBy, "JitterYController").Default(Controller_Random),
        Field(&Settings::jitterSizeBy, "JitterSizeController").Default(Controller_Random),
        Field(&Settings::jitterOpacityBy, "JitterOpacityController").Default(Controller_Random),
        Field(&Settings::rotateAngleBy, "RotateAngleController"),
        Field(&Settings::rotateWithPathBy, "RotateWithPathController"),
        Field(&Settings::rotateOffsetBy, "RotateOffsetController"),
        Field(&Settings::rotateVarianceBy, "RotateVarianceController").Default(Controller_Random)};
    return list;
}

// The base part is copied even from a brush of another kind. The cast then gives null, the
// condition fails and the settings stay as they were.
CStroke_Brush& CStroke_SprayBrush::operator=(const CStroke_Brush& other) {
    CStroke_Brush::operator=(other);
    if (const auto* const spray = dynamic_cast<const CStroke_SprayBrush*>(&other); TC_VERIFY(spray))
        settings = spray->settings;
    return *this;
}

// Takes the place of the assignment the compiler would generate, so that both overloads do the
// same. Without the cast the call would pick this overload again and never end.
CStroke_SprayBrush& CStroke_SprayBrush::operator=(const CStroke_SprayBrush& other) {
    operator=(static_cast<const CStroke_Brush&>(other));
    return *this;
}

// A brush of another kind is unequal, not an error. The base call is qualified, so it does not
// come back here through virtual dispatch.
bool CStroke_SprayBrush::operator==(const CStroke_Brush& other) const {
    const auto* const spray = dynamic_cast<const CStroke_SprayBrush*>(&other);
    return spray && Fields().Equal(settings, spray->settings) && CStroke_Brush::operator==(other);
}

Kernel::CPtr<CStroke_Brush> CStroke_SprayBrush::CloneGDI() const {
    // The clone starts with no registry and with initial settings, which are then replaced by this
    // brush's own.
    const auto clone = Kernel::MakePtr<CStroke_SprayBrush>();
    clone->AssignBrush(*this, nullptr);
    clone->settings = settings;
    return clone;
}

// ---- Stored forms

void CStroke_SprayBrush::Settings::Serialize(CArchive& archive) {
    // One body serves reading and writing, so the order of the calls is the format. That holds
    // inside the helpers too: flag, inversion, least, most.
    const auto flags = [&](bool& on, bool& inverted) {
        TCFF::SerializeAsBool(archive, on);
        TCFF::SerializeAsBool(archive, inverted);
    };
    const auto range = [&](bool& on, bool& inverted, double& least, double& most) {
        flags(on, inverted);
        SerializeNumber(archive, least, 0.1);
        SerializeNumber(archive, most, 1);
    };

    TCFF::SerializeSchema(archive, 0, 1);
    SerializeNumber(archive, overlap, 0.1);
    SerializeNumber(archive, overlapVariance, 0.1);
    // The increment comes before the variance here, unlike in the struct. Putting them in the
    // struct's order would swap the two in existing files.
    for (double* number : {&rotateWithPath, &rotationOffset, &rotationIncrement, &rotationVariance})
        SerializeNumber(archive, *number, 0);
    // The controllers of the jitter in size and opacity are not in this list: SerializeJitter
    // carries them, after the four jitter amounts.
    for (Controller* controller : {&alphaBy, &scaleBy, &textureBy, &overlapVarianceBy, &jitterXBy, &jitterYBy,
                                   &rotateAngleBy, &rotateWithPathBy, &rotateOffsetBy, &rotateVarianceBy})
        TCFF::Serialize(archive, *controller);
    range(pressureScale, invertScale, minScale, maxScale);
    range(pressureGap, invertGap, minGap, maxGap);
    range(pressureAlpha, invertAlpha, minAlpha, maxAlpha);
    range(pressureOverlapVariance, invertOverlapVariance, minOverlapVariance, maxOverlapVariance);
    flags(pressureRotationAngle, invertRotationAngle);
    range(pressureRotationVariance, invertRotationVariance, minRotationVariance, maxRotationVariance);
    range(pressureRotationIncrement, invertRotationIncrement, minRotationIncrement, maxRotationIncrement);
}

// Has to come last in a stream, since only the bytes left after the settings tell a reader that it
// is there.
void CStroke_SprayBrush::Settings::SerializeJitter(CArchive& archive) {
    for (double* number : {&jitterX, &jitterY, &jitterSize, &jitterOpacity})
        SerializeNumber(archive, *number, 0);
    TCFF::Serialize(archive, jitterSizeBy);
    TCFF::Serialize(archive, jitterOpacityBy);
}

// The stream of older files ends before the jitter.
bool CStroke_SprayBrush::SerializeMisc(TCFFStorage& storage, DWORD mode) {
    return CStroke_Brush::SerializeMisc(storage, mode) &&
           SerializeStream(storage, "CStroke_SprayBrushData", mode, [&](CArchive& archive) {
               // The work is done on a copy, so a read that throws half way leaves the brush's
               // settings as they were.
               Settings exchanged = settings;
               // After this call an older stream has nothing left, and the jitter keeps the values
               // the brush already had; it is not reset to 0.
               exchanged.Serialize(archive);
               if (archive.IsStoring() || archive.Left() > 0)
                   exchanged.SerializeJitter(archive);
               settings = exchanged;
           });
}

bool CStroke_SprayBrush::SerializeTextures(TCFFStorage& storage, DWORD mode) {
    // The base class is not called, as this stream holds the whole list. A list being read reaches
    // the brush only once it is complete; storing leaves the brush's own list alone.
    return SerializeStream(storage, textureStream, mode, [&](CArchive& archive) {
        Textures exchanged = GetTextures();
        TCFF::SerializeSchema(archive, 0, 1);
        SerializeSharedList(archive, exchanged);
        if (archive.IsLoading())
            TakeTextures(std::move(exchanged));
    });
}

// Adding SerializeJitter here would shift whatever follows the brush in an archive. The
// controllers of the jitter along and across the path are still kept, as Settings::Serialize
// includes them.
void CStroke_SprayBrush::Serialize(CArchive& archive) {
    CStroke_Brush::Serialize(archive);
    settings.Serialize(archive);
}

bool CStroke_SprayBrush::GetProperties(IClassProperty* node) const {
    return CStroke_Brush::GetProperties(node) && Fields().Save(node, settings);
}

// If the base class fails to load, the settings are not touched.
bool CStroke_SprayBrush::SetProperties(IClassProperty* node) {
    return CStroke_Brush::SetProperties(node) && Fields().Load(node, settings);
}

} // namespace TovixGDI
