/*
 * Turns stored colours that are places in a colour scheme into plain colours while a metafile is
 * read. The base session is asked first; only a class that it cannot create is handled here. A
 * scheme is loaded as a counted list, and a scheme colour becomes a clone of its entry.
 */
#include "src/metafile/TmfSession.h"

#include "src/colour/Colour.h"
#include "src/metafile/RecordFields.h"

namespace TovixGDI {
namespace {

constexpr std::string_view schemeClass = "ColourScheme", schemeColourClass = "SchemeColour";

} // namespace

class CTmfClassPropertySession::Scheme : public TCObject, public Kernel::CRefCount {
public:
    bool SetProperties(IClassProperty* node) override {
        CP_LoadList(node, "Colours", colours);
        return true;
    }

    std::vector<std::unique_ptr<CColour>> colours;
};

// True only where the class is not registered, since CreateObject() then reads the properties of
// the node itself.
bool CTmfClassPropertySession::CreatesComplete(std::string_view className) const {
    return className == schemeColourClass && !CRuntimeClass::Find(className);
}

IPropHandler* CTmfClassPropertySession::CreateObject(const char* className, IClassProperty* node) {
    if (IPropHandler* known = TCClassPropertySession::CreateObject(className, node))
        return known;
    if (className == schemeClass)
        return new Scheme;

    Kernel::CPtr<Scheme> scheme;
    DWORD                index = 0;
    short                tint  = 0;
    if (className != schemeColourClass || !CP_LoadObject(node, "scheme", scheme))
        return nullptr;
    CP_LoadType(node, "index", index);
    CP_LoadType(node, "tint", tint);
    // An index past the end or an empty entry gives null.
    if (index >= scheme->colours.size() || !scheme->colours[index])
        return nullptr;
    std::unique_ptr<CColour> colour = scheme->colours[index]->Clone();
    // The entry may have a tint of its own, so the stored one is combined with it.
    colour->SetTint(CColour::CombineTints(tint, colour->GetTint()));
    return colour.release();
}

} // namespace TovixGDI
