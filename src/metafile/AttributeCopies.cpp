/*
 * Turns the pens, brushes, pictures and key colours that a host passes in into copies that a
 * document can keep. A pen or brush is looked up by hash in a short row of recent copies; on a
 * miss it is cloned, then given its own stroke brush and its own fill pictures, and takes the
 * place of the least recently used. Pictures inside fills and brushes go through GetCopy, which
 * also adds them to the document, while drawn pictures go through GetPicture, which finds them by
 * content.
 */
#include "src/metafile/AttributeCopies.h"

#include "platform/codecs/Libraries.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/strokes/LineStyleStroke.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// Fills that are equal may still change their colours differently.
bool IsAdjusted(const CFill& fill) {
    const auto* const gradient = dynamic_cast<const CFillGradient*>(&fill);
    return gradient && gradient->HasAdjustments();
}

// Comparing pictures and brush strokes would cost more than it saves.
bool IsSame(const CFill& a, const CFill& b) {
    // When in doubt the answer is no: that costs one more copy, while a wrong yes would record the
    // look of another fill.
    return a.GetFillType() != Fill::Bitmap && a == b && a.GetSmoothDraw() == b.GetSmoothDraw() &&
           !IsAdjusted(a) && !IsAdjusted(b);
}

bool IsSame(const CLineStyle& a, const CLineStyle& b) {
    if (a.IsNone() || b.IsNone())
        return a.IsNone() == b.IsNone();
    return !a.IsStroke() && a == b && a.GetOffset() == b.GetOffset() && a.GetTaper() == b.GetTaper();
}

bool IsSame(const CAttributeBundle& a, const CAttributeBundle& b) {
    // All three parts are dereferenced, so a bundle must have a fill, a transparency and a line
    // style, even if they paint nothing.
    return IsSame(*a.GetFill(), *b.GetFill()) && IsSame(*a.GetTransparency(), *b.GetTransparency()) &&
           IsSame(*a.GetLineStyle(), *b.GetLineStyle());
}

bool IsSame(const CBitmap& a, const CBitmap& b) {
    const auto describe = [](const CBitmap& bitmap) {
        const TovixIMG::Picture picture = TovixIMG::PictureOf(bitmap);
        const auto* const       own     = dynamic_cast<const CLtBitmap*>(&bitmap);
        return std::tuple(bitmap.IsTransparent(), picture.keyColour, picture.view.transparentIndex,
                          bitmap.GetXResolution(), bitmap.GetYResolution(), bitmap.GetProfile(),
                          own ? own->GetStoredRotation() : 0);
    };
    // Pictures with alpha never match and are copied each time. Comparing the bitmaps themselves
    // comes last, once the cheaper properties agree.
    return !a.GetView().alpha && !b.GetView().alpha && describe(a) == describe(b) && a == b;
}

BYTE GetHash(const CAttributeBundle& bundle) {
    constexpr DWORD golden = 0x9E3779B1;
    DWORD           hash   = 0;
    for (const DWORD part :
         {bundle.GetFill()->GetHash(), bundle.GetTransparency()->GetHash(), bundle.GetLineStyle()->GetHash()})
        hash = (hash ^ hash >> 15 ^ part) * golden;
    // The multiplication mixes best into the high bits, so the top byte picks one of the 256 rows.
    // A clash only makes bundles share a row, since IsSame decides.
    return BYTE(hash >> 24);
}

} // namespace

AttributeCopies::AttributeCopies(TMetaFile& into) : document(into) {}
AttributeCopies::~AttributeCopies() = default;

Kernel::CPtr<const CBitmap> AttributeCopies::GetCopy(const CBitmap& bitmap) {
    return bitmaps.Get(bitmap, [this](const CBitmap& original) {
        const Kernel::CPtr<const CBitmap> copy = MakeFullCopy(original);
        document.AddBitmap(copy.get());
        return copy;
    });
}

Kernel::CPtr<const CBitmap> AttributeCopies::GetPicture(const CBitmap* given) {
    if (!given || given->GetView().IsEmpty())
        return given ? MakeFullCopy(*given) : nullptr;
    const DWORD checksum    = given->GetChecksum();
    const auto [first, end] = pictures.equal_range(checksum);
    // Different pictures can have the same checksum, so it only narrows the search.
    const auto known =
        std::find_if(first, end, [&](const auto& entry) { return IsSame(*given, *entry.second); });
    return known != end ? known->second : pictures.emplace(checksum, MakeFullCopy(*given))->second;
}

Kernel::CPtr<CFill> AttributeCopies::WithOwnPictures(const CFill* fill) {
    return WithPictures(fill, [this](const CFillBitmap& picture) -> Kernel::CPtr<CFill> {
        if (!picture.GetBitmapForFill())
            return nullptr;
        const auto copy = boost::static_pointer_cast<CFillBitmap>(picture.CloneWithAdjustments());
        copy->SetBitmapForFill(GetCopy(*picture.GetBitmapForFill()));
        copy->SetImageAdjustments(nullptr); // they are only borrowed, and the document outlives them
        return copy;
    });
}

// Strokes and brushes take their parts as changeable, but nothing changes those of a record.
void AttributeCopies::GiveOwnBrush(CAttributeBundle& copy) {
    const auto* const given = dynamic_cast<const CLineStyleStroke*>(copy.GetLineStyle());
    if (!given || !given->GetStroke().GetBrush())
        return;
    const auto& brush =
        strokeBrushes.Get(*given->GetStroke().GetBrush(), [this](const CStroke_Brush& original) {
            // A clone knows no file: asking fetches what is still in the original's.
            const bool                        shapes = original.IsVector() && original.GetVectorDesc();
            const Kernel::CPtr<CStroke_Brush> own    = original.CloneGDI();
            CStroke_Brush::Textures           textures;
            if (shapes)
                return own;
            for (int i = 0; i < own->GetTextureCount(); ++i) {
                const CBitmap* const texture = own->GetTexture(i, -1);
                // A missing texture still gets a null entry, so that the others keep their index.
                textures.emplace_back(texture ? const_cast<CBitmap*>(GetCopy(*texture).get()) : nullptr);
            }
            own->ReplaceTextures(std::move(textures));
            return own;
        });
    // The brush goes into a new style, so the one that the copy came with, and whoever else may
    // hold it, is not changed.
    const auto style = Kernel::MakePtr<CLineStyleStroke>(*given);
    style->GetStroke().SetBrush(const_cast<CStroke_Brush*>(brush.get()));
    copy.SetLineStyle(style.get());
}

template <class Bundle>
Kernel::CPtr<const Bundle> AttributeCopies::Get(const Bundle& given, Recent<Bundle>& recent) {
    auto& row   = recent[GetHash(given)];
    auto  found = std::ranges::find_if(row, [&](const auto& copy) { return copy && IsSame(given, *copy); });
    // Here found is the end of the row, so stepping back once gives the last and least recently
    // used slot. In a row A B C D, a miss puts N over D and ends as N A B C; a hit on C ends as C
    // A B D.
    if (found == row.end()) {
        const Kernel::CPtr<Bundle> copy = given.CloneGDI();
        GiveOwnBrush(*copy);
        *--found = WithPaint(*copy, WithOwnPictures(copy->GetFill()).get(),
                             WithOwnPictures(copy->GetTransparency()).get());
    }
    std::rotate(row.begin(), found, found + 1);
    return row.front();
}

Kernel::CPtr<const CGDIPen> AttributeCopies::Get(const CGDIPen& pen) {
    return pen.IsNone() ? CGDIPen::GetNull() : Get(pen, pens);
}

Kernel::CPtr<const CGDIBrush> AttributeCopies::Get(const CGDIBrush& brush) { return Get(brush, brushes); }

std::shared_ptr<const CTransparencyAttributes> AttributeCopies::Get(const CTransparencyAttributes* given) {
    // Only the latest attributes are remembered. Records that hold earlier ones keep them alive
    // through their own pointers.
    if (given && (!keys || *keys != *given))
        keys = std::make_shared<const CTransparencyAttributes>(*given);
    return given ? keys : nullptr;
}

} // namespace TovixGDI
