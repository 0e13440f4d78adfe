/*
 * Keeps a mesh of colours as a fill and turns it into pixels. The mesh is the fill's own copy
 * behind one recursive lock, since locked methods call each other. Both ways of drawing take a
 * snapshot through PrepareGradient, which they can then paint without the lock: Prepare into a new
 * map that serves as a span source, DrawMap straight into the caller's bitmap.
 */
#include "src/fills/meshes/FillDiscreteMesh.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/RGBColour.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/gradients/InkStops.h"
#include "src/fills/meshes/MeshGradient.h"

#include <cstring>

namespace TovixGDI {
namespace {

// Sets only a separate alpha plane; a map without one is left as it is.
void FillPlane(const TovixPixels::View& map, const CRect& area, BYTE level) {
    for (int y = area.top; map.alpha && y < area.bottom; ++y)
        std::memset(map.AlphaRow(y) + area.left, level, area.Width());
}

} // namespace

TOVIX_CLASS_IMPL(CFillDiscreteMesh, CFill::GetThisClass(), 10)

CFillDiscreteMesh::CFillDiscreteMesh(const CFillDiscreteMesh& other) : IPropHandler(), CFill(other) {
    // The mesh is cloned, not shared, so edits to one fill leave the other alone. No other thread
    // knows the new fill yet, so only the source is locked.
    const TCRecursiveLock lock(other.section);
    if (other.mesh)
        mesh = boost::static_pointer_cast<CFillBitmapMesh>(other.mesh->Clone());
}

void CFillDiscreteMesh::SetMesh(const CFillBitmapMesh* given) {
    const TCRecursiveLock lock(section);
    mesh = given ? Kernel::MakePtr<CFillBitmapMesh>(*given) : nullptr;
}

Kernel::CPtr<CFill> CFillDiscreteMesh::Clone() const {
    const TCRecursiveLock lock(section);
    return Kernel::MakePtr<CFillDiscreteMesh>(*this);
}

Kernel::CPtr<CFill> CFillDiscreteMesh::CloneGDI() const {
    const auto copy = boost::static_pointer_cast<CFillDiscreteMesh>(Clone());
    if (copy->mesh)
        copy->mesh->MakeGDISafe();
    return copy;
}

CString CFillDiscreteMesh::GetTypeAsString() const { return LoadLocalisedString(TextId::MeshFill); }

void CFillDiscreteMesh::Transform(const T2DLtGeneral& transform) {
    const TCRecursiveLock lock(section);
    if (mesh)
        mesh->ApplyTransform(transform);
    CFill::Transform(transform);
}

// ---- Drawing

// Only this needs the lock, so threads paint side by side.
std::unique_ptr<MeshGradient> CFillDiscreteMesh::PrepareGradient(const FillDrawing& drawing,
                                                                 SpanFormat format, const CRect& area) const {
    const TCRecursiveLock lock(section);
    const CFillAttributes rules = CollectFillAttributes(drawing);
    // Null means that there is nothing to paint; both callers take it as an empty picture, not as
    // a failure.
    if (!mesh || area.IsRectEmpty())
        return nullptr;
    return mesh->Prepare(drawing.transform, area, format == SpanFormat::Cmyk,
                         {rules.drawMode, rules.colourTransform});
}

std::unique_ptr<SpanSource> CFillDiscreteMesh::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                       const CRect& area) const {
    // The lock is held over the whole branch because the colours are plain pointers, good only
    // while the mesh stays. The inner Prepare asks for Rgba and so cannot enter this branch again.
    // If MixInLight gives nothing, the inks are painted directly below.
    if (format == SpanFormat::Cmyk) {
        const TCRecursiveLock lock(section);
        const auto            colours = mesh ? mesh->GetColours(false) : std::vector<CColour*>();
        const CFillAttributes all     = CollectFillAttributes(drawing);
        CFillAttributes       rules; // those that change a mesh
        rules.colourTransform = all.colourTransform;
        rules.drawMode        = all.drawMode;
        if (auto mixed = MixInLight({colours.begin(), colours.end()}, rules, GetBlendMode(), [&] {
                return Prepare({.transform = drawing.transform}, SpanFormat::Rgba, area);
            }))
            return mixed;
    }
    const auto gradient = PrepareGradient(drawing, format, area);
    if (!gradient)
        return MakeBlankSource();
    // A map that cannot be made gives null, unlike a missing mesh or an empty area, which gave a
    // blank source above.
    const auto map = CreateSpanMap(format, area.Size(), true);
    if (!map)
        return nullptr;
    // Paint gives colour only to what patches cover, so the rest must be transparent beforehand.
    FillPlane(*map, {CPoint(), area.Size()}, 0);
    // The map's first pixel stands for the area's top left corner: with an area from (40, 30), the
    // pixel at (42, 30) lands in column 2 of row 0.
    gradient->Paint(*map, area.TopLeft(), area);
    return MakeMapSource(*map, area.TopLeft());
}

bool CFillDiscreteMesh::DrawMap(CBitmap& map, const FillDrawing& drawing, const CRect&, bool inBands) const {
    const SpanFormat format = GetSpanFormat(map);
    const CRect      area   = GetDrawableRect(map);
    if (!GetMesh())
        return true;
    // Goes under the gradient first, since patches may cover only part of the map.
    if (!DrawSpans(map, *MakeFlatSource(0, 0), {format, area, inBands}))
        return false;
    if (const auto gradient = PrepareGradient(drawing, format, area))
        gradient->Paint(map, CPoint(), area);
    FillPlane(map, {CPoint(), map.Size()}, 255);
    return true;
}

bool CFillDiscreteMesh::Preview(CBitmap* map) const { return Draw(map, {}, nullptr); }

// ---- Colours

const CColour* CFillDiscreteMesh::GetLastColour() const {
    static const CRGBColour shared;
    return &shared;
}

CColour* CFillDiscreteMesh::GetLastColour() {
    const TCRecursiveLock lock(section);
    // Made at the first call and then kept, so the pointer lasts as long as the fill. Changes to
    // it do not reach the mesh.
    if (!black)
        black = std::make_unique<CRGBColour>();
    return black.get();
}

BYTE CFillDiscreteMesh::GetAlpha() const {
    const TCRecursiveLock lock(section);
    // Without a mesh SetAlpha does nothing, so this goes on answering 255.
    return !mesh ? 255 : mesh->HasSelection() ? mesh->GetSelectedNodesAlpha() : mesh->GetAlpha();
}

void CFillDiscreteMesh::SetAlpha(BYTE alpha) {
    const TCRecursiveLock lock(section);
    if (mesh)
        mesh->HasSelection() ? mesh->SetSelectedNodesAlpha(alpha) : mesh->SetAlpha(alpha);
}

void CFillDiscreteMesh::Accept(CColourVisitor* visitor) {
    const TCRecursiveLock lock(section);
    if (mesh)
        mesh->Accept(visitor);
}

void CFillDiscreteMesh::Accept(CColourReplaceVisitor*) { TC_VERIFY(false); }

std::unique_ptr<CColour> CFillDiscreteMesh::GetStandInColour() const {
    const TCRecursiveLock lock(section);
    const auto            colours = mesh ? mesh->GetColours(false) : std::vector<CColour*>();
    if (colours.empty())
        return CFill::GetStandInColour();
    // Each junction counts alike, however large the patches round it: reds of 10, 20 and 60 give
    // 90 / 3 = 30.
    const auto mean = [&](BYTE (*channel)(DWORD)) {
        double sum = 0;
        for (const CColour* colour : colours)
            sum += channel(colour->GetRGB());
        return BYTE(RoundHalfUp(sum / colours.size()));
    };
    return std::make_unique<CRGBColour>(RGB(mean(RedOf), mean(GreenOf), mean(BlueOf)));
}

// ---- Comparison and stored forms

bool CFillDiscreteMesh::IsEqual(const CFill& fill, TCIsEqualFlag::Type flag) const {
    if (!CFill::IsEqual(fill, flag))
        return false;
    const auto&            other = static_cast<const CFillDiscreteMesh&>(fill);
    // Takes both locks without deadlock, even while another thread compares the same two fills the
    // other way round.
    const std::scoped_lock lock(section, other.section);
    // Unless both have a mesh, the pointers are compared, and equal then means that neither has
    // one.
    return mesh && other.mesh ? *mesh == *other.mesh : mesh == other.mesh;
}

// A file may name one mesh in several fills, so each takes a copy.
void CFillDiscreteMesh::Serialize(CArchive& archive) {
    const TCRecursiveLock lock(section);
    TCFF::SerializeSchema(archive, 1, 1);
    CFill::Serialize(archive);
    if (archive.IsStoring())
        archive.WriteObject(mesh.get());
    else
        SetMesh(archive.ReadShared<CFillBitmapMesh>().get());
}

bool CFillDiscreteMesh::GetProperties(IClassProperty* tree) const {
    const TCRecursiveLock lock(section);
    return CFill::GetProperties(tree) && CP_SaveObject(tree, "mesh", mesh);
}

bool CFillDiscreteMesh::SetProperties(IClassProperty* tree) {
    const TCRecursiveLock lock(section);
    if (!CFill::SetProperties(tree))
        return false;
    if (Kernel::CPtr<CFillBitmapMesh> read; CP_LoadObject(tree, "mesh", read))
        SetMesh(read.get());
    // Comes after the mesh, since SetAlpha writes into it. 255 is passed over, so junctions keep
    // alphas of their own.
    if (BYTE alpha = 255; CP_LoadType(tree, "LegacyAlpha", alpha) && alpha != 255)
        SetAlpha(alpha);
    return true;
}

} // namespace TovixGDI
