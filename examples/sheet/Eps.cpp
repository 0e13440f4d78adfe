// An advertisement that arrives as EPS

#include "Panels.h"

#include <TovixGDI/Eps.h>
#include <TovixGDI/Metafiles.h>

namespace sheet {
namespace {

// The header follows the opening bracket directly, because a line break there would keep %!PS from
// being the first bytes. In ramp the second colour is on top of the stack, so C1 is taken off
// before C0. Each gsave has its grestore, which keeps the clip, the pattern and the tilt of the
// date label from reaching the drawing that follows.
constexpr std::string_view advertisement = R"(%!PS-Adobe-3.0 EPSF-3.0
%%BoundingBox: 0 0 300 200
%%EndComments
/ramp { 5 dict begin /C1 exch def /C0 exch def /FunctionType 2 def /Domain [0 1] def /N 1 def currentdict end } def
<< /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 40 0 200] /Extend [true true]
   /Function [1 .82 .5] [.1 .2 .45] ramp >> shfill
gsave 235 92 36 0 360 arc clip newpath
<< /ShadingType 3 /ColorSpace /DeviceRGB /Coords [235 92 0 235 92 36] /Extend [true true]
   /Function [1 1 .85] [1 .55 .2] ramp >> shfill grestore

gsave << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 20 10] /XStep 20 /YStep 10 /PaintProc { pop
  .9 .35 .3 .15 setcmykcolor 0 0 20 10 rectfill 1 setgray .8 setlinewidth
  0 5 moveto 5 10 5 10 10 5 curveto 15 0 15 0 20 5 curveto stroke } >> matrix makepattern setpattern
0 0 300 50 rectfill grestore

1 setgray 1.5 setlinewidth 1 setlinecap [0 5] 0 setdash 8 8 284 184 rectstroke
/Times-Bold findfont 34 scalefont setfont 22 148 moveto (Harbour Days) show
/Helvetica findfont 13 scalefont setfont 24 126 moveto (Boats, bands and fresh fish) show
gsave 26 66 translate 8 rotate 0 .9 .8 .05 setcmykcolor 0 0 122 26 rectfill
1 setgray /Bookman-Demi findfont 15 scalefont setfont 9 8 moveto (12 to 14 July) show grestore
showpage
)";

} // namespace

void DrawEps(CRenderContext& page, const CRect& area) {
    const CRect       body    = DrawHeading(page, area, u"Imported EPS", u"A drawing, not pixels");
    // Imported at the first call and kept for the rest of the program; later calls only play it. A
    // null result is kept as well, so the check below would then fail each time.
    static const auto drawing = ImportEPS(
        {reinterpret_cast<const BYTE*>(advertisement.data()), advertisement.size()}, nullptr, nullptr);
    Require(drawing != nullptr, "the EPS file could not be imported; is Ghostscript installed?");
    drawing->Play(&page, FitInto(DrawCaption(page, body, u"Text, gradients, a pattern and inks"),
                                 drawing->GetBBox().Size()));
}

} // namespace sheet
