/*
 * Keeps a stroke's link to its brush, which is counted and shared, through copying, comparing,
 * joining a registry and storing. Changes made through one stroke, such as a new texture,
 * therefore show in all that share the brush. Pressure read from a property tree is set aside and
 * not passed on to copies.
 */
#include "src/strokes/Stroke.h"

#include "platform/base/Verify.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/strokes/StoredForms.h"
#include "src/strokes/StrokePressure.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CStroke, nullptr, 10)

CStroke::CStroke(TCCryptoObjectManager* registry) : brush(Kernel::MakePtr<CStroke_Brush>(registry)) {}

CStroke::CStroke(const CStroke& other) : IPropHandler(), TCObject(), brush(other.brush) {}

CStroke::~CStroke() = default;

CStroke& CStroke::operator=(const CStroke& other) {
    brush         = other.brush;
    olderPressure = nullptr;
    return *this;
}

// Two strokes without a brush are equal; one with and one without are not.
bool CStroke::IsEqualMasked(const CStroke& other, DWORD) const {
    return brush && other.brush ? brush->operator==(*other.brush) : brush == other.brush;
}

void CStroke::SetManager(TCCryptoObjectManager* registry) {
    if (!brush)
        return;
    auto* const known = registry ? dynamic_cast<CStroke_Brush*>(registry->Find(brush->GetID())) : nullptr;
    if (known && known->GetRefCount() > 0) // one that nobody counts cannot be shared
        brush = known;
    else
        brush->SetManager(registry);
}

void CStroke::SetTexture(CBitmap* texture) {
    if (!TC_VERIFY(brush != nullptr))
        return;
    // The brush may hold the last reference to this very texture, which removing all would then
    // destroy before it is appended again.
    const Kernel::CPtr<CBitmap> held = texture;
    brush->RemoveAllTextures();
    brush->AppendTexture(texture);
}

void CStroke::SetFileName(const TCFileName& name, bool proxy) {
    if (brush)
        brush->SetFileName(name, proxy);
}

void CStroke::Serialize(CArchive& archive) {
    // Schemas before 2 have two scales ahead of the brush. They are read only to get past them.
    if (TCFF::SerializeSchema(archive, 0, 2) < 2) {
        double widthScale, opacityScale;
        archive >> widthScale >> opacityScale;
    }
    SerializeShared(archive, brush);
}

// An empty child stands for no brush: without one, a new stroke has its own.
bool CStroke::GetProperties(IClassProperty* node) const { return CP_SaveObject(node, "Brush", brush, true); }

bool CStroke::SetProperties(IClassProperty* node) {
    if (const IClassProperty* child = node->GetChild("Brush");
        child && !child->ContainsAttribute(IClassProperty::CLASS_TAG))
        brush = nullptr;
    CP_LoadObject(node, "Brush", brush);
    if (IClassProperty* child = node->GetChild("Pressure"))
        if (auto read = std::make_unique<CStroke_Pressure>(); read->SetProperties(child))
            olderPressure = std::move(read);
    return true;
}

CArchive& operator>>(CArchive& archive, CStroke*& stroke) {
    // Null if the object read is of another class.
    stroke = dynamic_cast<CStroke*>(archive.ReadObject(CStroke::GetThisClass()));
    return archive;
}

} // namespace TovixGDI
