/*
 * Holds a brightness and a contrast as plain numbers with no range check, and does no arithmetic
 * with them. CColourAttributesHelper does that and clamps its result to a byte; code that works on
 * single colours tests IsSet first to skip a step without effect. A new object is not set.
 */
#pragma once

#include "platform/objects/FieldsFwd.h"
#include "platform/objects/Object.h"

namespace TovixGDI {

// Brightness and contrast; 0 changes nothing.
class CColourAttributes : public TCObject {
    TOVIX_CLASS(CColourAttributes)
public:
    CColourAttributes() = default;
    CColourAttributes(int newBrightness, int newContrast)
        : brightness(newBrightness), contrast(newContrast) {}

    static const CColourAttributes* GetNull();

    // Assigning a default object brings back the member initialisers, so both values return to 0.
    void Initialise() { *this = {}; }
    bool IsSet() const { return brightness != 0 || contrast != 0; }

    int  GetBrightness() const { return brightness; }
    void SetBrightness(int value) { brightness = value; }
    int  GetContrast() const { return contrast; }
    void SetContrast(int value) { contrast = value; }

    bool operator==(const CColourAttributes& other) const {
        return brightness == other.brightness && contrast == other.contrast;
    }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    static const TovixFields::List<CColourAttributes>& Fields();

    int brightness = 0;
    int contrast   = 0;
};

// Throws when the archive holds an object of another class there. The caller owns the attributes.
CArchive& operator>>(CArchive&, CColourAttributes*&);

} // namespace TovixGDI
