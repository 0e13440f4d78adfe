#pragma once

#include "src/fills/Fill.h"
#include "src/movies/MoviePicture.h"

namespace TovixGDI::player {

// A gradient or a picture of a movie, with its spread, its focus and the colour transform of its instance.
// It is only drawn, never stored. The style and the picture are borrowed.
class MovieFill : public CFill {
public:
    MovieFill(const TovixSWF::Fill&, MoviePicture*, const TovixSWF::ColourTransform&, double unitsPerTwip);

    Kernel::CPtr<CFill> Clone() const override { return Kernel::MakePtr<MovieFill>(*this); }
    Kernel::CPtr<CFill> CloneGDI() const override { return Clone(); }

    Fill::Type     GetType() const override { return Fill::Other; }
    Fill::FillType GetFillType() const override { return Fill::Shapeless; }
    CString        GetTypeAsString() const override { return {}; }
    DWORD          GetHash() const override { return style.kind; }

    const CColour* GetLastColour() const override { return nullptr; }
    CColour*       GetLastColour() override { return nullptr; }
    bool           HasAlphaChannel(const FillDrawing&) const override { return true; }

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat,
                                        const CRect&) const override; // Rgba only

private:
    const TovixSWF::Fill&     style;
    MoviePicture*             picture;
    TovixSWF::ColourTransform colours;
    double                    unitsPerTwip;
};

} // namespace TovixGDI::player
