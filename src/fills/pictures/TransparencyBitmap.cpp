/*
 * A fill whose picture acts as transparency: it is turned into grey levels once, and these are
 * what gets drawn. UpdateCache rebuilds the levels, and Prepare hands them to a helper, tiled or
 * stretched. The levels depend on the picture and on the white setting, so they must be rebuilt
 * after a change to either. Serialize stores the setting and the base's data but not the levels.
 */
#include "platform/base/Verify.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/GDIArchive.h"
#include "src/fills/Records.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/fills/pictures/FillBitmapHelper.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CTransparencyBitmap, CFillBitmap::GetThisClass(), 10)

CTransparencyBitmap::CTransparencyBitmap() { ReInitGradient(); }

CTransparencyBitmap::CTransparencyBitmap(const CTransparencyBitmap&) = default;
CTransparencyBitmap::~CTransparencyBitmap()                          = default;

Kernel::CPtr<CFill> CTransparencyBitmap::Clone() const { return Kernel::MakePtr<CTransparencyBitmap>(*this); }

void CTransparencyBitmap::InitGradient() {
    // The level falls from 255 at the start of the gradient to 0 at its end.
    AddGreyStop(255, 0);
    AddGreyStop(0, GradientEnd);
}

void CTransparencyBitmap::UpdateCache() {
    // Cleared first, so that a picture that is no longer valid does not leave its old levels
    // behind.
    greys = nullptr;
    if (IsValid())
        ConvertToGreyScale();
}

void CTransparencyBitmap::ConvertToGreyScale() {
    if (!TC_VERIFY(IsValid()))
        return;
    const auto cache = Kernel::MakePtr<CMemoryBitmap>();
    // The new bitmap is kept only if the conversion succeeds; otherwise the pointer is null, which
    // GetGreyScaleCache reports.
    greys =
        cache->ConvertToGrayScale(GetBitmapForFill().get(), 0, 255, IsWhiteTransparent()) ? cache : nullptr;
}

Kernel::CPtr<const CBitmap> CTransparencyBitmap::GetGreyScaleCache() const {
    // The assertion reports the absence but null is still returned, so a caller has to test for
    // it, as Prepare does.
    if (!greys)
        TCAssertFailed("A transparency without its picture hides what it is for: set it again", "TovixGDI",
                       __FILE__, __LINE__);
    return greys;
}

std::unique_ptr<SpanSource> CTransparencyBitmap::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                         const CRect& area) const {
    if (!GetGreyScaleCache())
        return nullptr;
    CFillBitmapHelper helper = MakeHelper(drawing);
    // What the drawing asks for goes first. Without a wish, smoothing is off and the filter is the
    // fill's own.
    helper.smooth            = drawing.smooth.value_or(false);
    helper.filter            = drawing.filter.value_or(GetFilterType());
    return IsTiling() ? helper.PrepareTiled(greys->GetView(), format, area)
                      : helper.PrepareStretched(greys->GetView(), format);
}

bool CTransparencyBitmap::IsEqual(const CFill& other, TCIsEqualFlag::Type flag) const {
    // The cast relies on the base comparison to have turned down fills of another class.
    return CFillBitmap::IsEqual(other, flag) &&
           whiteTransparent == static_cast<const CTransparencyBitmap&>(other).whiteTransparent;
}

void CTransparencyBitmap::Serialize(CArchive& archive) {
    int schema = 1;
    TCFF::SerializeSchema(archive, schema);
    CFillBitmap::Serialize(archive);
    // Data of schema 0 has no such flag, so the member keeps its value when that is read. The
    // order of schema, base and flag is the stored format and has to stay.
    if (schema > 0)
        TCFF::SerializeAsBool(archive, whiteTransparent);
}

void CTransparencyBitmap::SerializeMetaFile(CGDIArchive* archive) {
    archive->SerializeRecordID(Fill::BitmapTransparencyRecord);
}

bool CTransparencyBitmap::GetProperties(IClassProperty* node) const {
    // The name must match the one in SetProperties, or the setting is lost between saving and
    // loading.
    CP_SaveTypeDefault(node, "WhiteTransparent", whiteTransparent);
    return CFillBitmap::GetProperties(node);
}

bool CTransparencyBitmap::SetProperties(IClassProperty* node) {
    CP_LoadTypeDefault(node, "WhiteTransparent", whiteTransparent);
    return CFillBitmap::SetProperties(node);
}

} // namespace TovixGDI
