// One picture, and what each plate of a press gets of it

#include "Landscape.h"
#include "Panels.h"
#include "Press.h"

#include <TovixGDI/Devices.h>
#include <TovixGDI/Printing.h>

namespace sheet {
namespace {

CRect Inside(CRect box) { // the marks
    box.DeflateRect(16 * pixel, 16 * pixel);
    return box;
}

// The photograph in inks, a badge in a spot colour, and marks in the registration colour
CPtr<CBitmap> DrawArtwork(const CRect& box, const CBitmap& photograph, const CColour& spot,
                          const CDrawMode* plate) {
    CBitmapRC context(RC_ColourOrder::Cmyk);
    Require(context.Create(InPixels(box), CBitmapRC::Depth32, box), "there is no memory for a plate");
    if (plate)
        context.PushDrawMode(plate);

    const CRect inside = Inside(box);
    context.DrawBitmap(&photograph, inside);
    {
        const CBrushSession brush(&context, &spot);
        context.Rectangle(CRect(PointIn(inside, 0.1, 0.78), PointIn(inside, 0.9, 0.92)));
    }
    const CRegistrationColour registration;
    const CBrushSession       brush(&context, &registration);
    for (const int x : {box.left + 8 * pixel, box.right - 8 * pixel})
        for (const int y : {box.top + 8 * pixel, box.bottom - 8 * pixel}) {
            context.Rectangle(CRect(x - 7 * pixel, y - pixel, x + 7 * pixel, y + pixel));
            context.Rectangle(CRect(x - pixel, y - 7 * pixel, x + pixel, y + 7 * pixel));
        }
    return context.GetBitmap();
}

// All four channels of a plate hold its ink: one of them, shown as grey
CPtr<CBitmap> AsFilm(const CBitmap& plate) {
    const auto film = CDrawModeSepCMYK(CDrawModeSepCMYK::SepBlack).Separate(&plate);
    CDrawModeInvert().Process(film.get(), nullptr, nullptr);
    return film;
}

} // namespace

void DrawSeparations(CRenderContext& page, const CRect& area) {
    const CRect body  = DrawHeading(page, area, u"Separations",
                                    u"One picture as its plates, with a spot colour and registration marks");
    const auto  cells = Split(body, 6, 1, 14 * pixel);

    const CCMYKColour spot       = MakeSpotColour();
    const CBitmap&    photograph = *Once(area, [&] {
        const CSize size = InPixels(Inside(AboveCaption(cells[0])));
        const auto  inks = MakePtr<CCMYKBitmap>(size.cx, size.cy, 32);
        inks->Convert(MakeColourTransform(Destination::Press).get(), MakeLandscape(size).get());
        return inks;
    });

    const CRect first     = DrawCaption(page, cells[0], u"All inks");
    const auto  makeProof = [&] {
        const auto proof = MakePtr<CLtBitmap>(InPixels(first), 24);
        proof->Convert(MakeColourTransform(Destination::Screen).get(),
                        DrawArtwork(first, photograph, spot, nullptr).get());
        return proof;
    };
    page.DrawBitmap(Once(first, makeProof).get(), first);

    const CString          captions[] = {u"Cyan", u"Magenta", u"Yellow", u"Black", u"Spot colour"};
    const CDrawModeSepSpot own(spot);
    for (int i = 0; i < 5; ++i) {
        CDrawModeSepCMYK process{CDrawModeSepCMYK::SepColour(i)};
        process.AddExcludedColour(&spot);
        const CDrawMode* const plate = i < 4 ? static_cast<const CDrawMode*>(&process) : &own;
        const CRect            box   = DrawCaption(page, cells[i + 1], captions[i]);
        page.DrawBitmap(Once(box, [&] { return AsFilm(*DrawArtwork(box, photograph, spot, plate)); }).get(),
                        box);
    }
}

} // namespace sheet
