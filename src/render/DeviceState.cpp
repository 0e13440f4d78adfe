#include "src/render/DeviceState.h"

#include "platform/base/Numbers.h"
#include "src/attributes/Pen.h"
#include "src/colour/Colour.h"
#include "src/colour/ColourAttributes.h"
#include "src/fills/Transparency.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/text/Font.h"

#include <optional>

namespace TovixGDI {
namespace {

// Each points the state's member at a copy. Held objects are copied too: their holder may change them.

template <class Value>
void PointAtCopy(const Value*& member, std::optional<Value>& copy) {
    if (member)
        member = &copy.emplace(*member);
}

void PointAtCopy(const CFill*& member, Kernel::CPtr<CFill>& copy) {
    if (!member || member == CTransparency::GetNull())
        return;
    copy   = member->CloneWithAdjustments();
    member = copy.get();
}

} // namespace

ScaledClipParameters::ScaledClipParameters(const ClipParameters* given, double scale)
    : ClipParameters(given ? *given : ClipParameters()) {
    perUnit = 1;
    feather = RoundHalfEven(feather * scale);
    if (edge && edge->IsStroke()) {
        scaledEdge = edge->Clone();
        scaledEdge->SetWidth(scale * edge->GetWidth());
        edge = scaledEdge.get();
    }
}

ScaledClipParameters::~ScaledClipParameters() = default;

// One after another: a host that never pops must not cost a call for each area.
ClipArea::~ClipArea() {
    while (below.use_count() == 1)
        below = std::shared_ptr(below->below);
}

struct DeviceState::Copies {
    Kernel::CPtr<CFill>                    fill, transparency, paperTexture;
    Kernel::CPtr<CGDIPen>                  edge;
    std::unique_ptr<CColour>               reColour;
    std::optional<CGDIFont>                font;
    std::optional<CColourAttributes>       colourAttributes;
    std::optional<CTransparencyAttributes> transparencyAttributes;
};

DeviceState DeviceState::Snapshot() const {
    DeviceState snapshot = *this;
    const auto  own      = std::make_shared<Copies>();

    PointAtCopy(snapshot.fill, own->fill);
    PointAtCopy(snapshot.transparency, own->transparency);
    PointAtCopy(snapshot.paperTexture, own->paperTexture);
    PointAtCopy(snapshot.font, own->font);
    PointAtCopy(snapshot.colourAttributes, own->colourAttributes);
    PointAtCopy(snapshot.transparencyAttributes, own->transparencyAttributes);
    if (edge && edge != CGDIPen::GetNull()) {
        own->edge     = edge->DeepClone();
        snapshot.edge = own->edge.get();
    }
    if (reColour) {
        own->reColour     = reColour->Clone();
        snapshot.reColour = own->reColour.get();
    }

    snapshot.copies = own;
    return snapshot;
}

} // namespace TovixGDI
