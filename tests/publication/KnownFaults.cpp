#include "tests/publication/KnownFaults.h"

#include <cstdlib>
#include <regex>

namespace test {
namespace {

struct Fault {
    const char* roads; // a pattern
    const char* trait;
    const char* reason;
};

constexpr const char onTargets[] = "(own-)?target.*|screen|tree-.*";

constexpr Fault faults[] = {
    {onTargets, "call=corners", "an outline loses sides where the first point is not repeated"},
    {".*", "* clip=nothing", "an empty clip area shows everything on contexts"},
    {".*", "paper as it comes", "a paper texture of shade 0 hides the page on contexts"},
    {"own.*", "outer transform set", "recorded transforms add up"},
    {"own.*", "* colour=swatch", "palette colours turn opaque"},
    {"own.*", "* colour=swatch tint", "palette colours turn opaque"},
    {"own.*", "* change=repeat", "a gradient that repeats is stored as one that does not"},
    {"own.*", "line in two", "double lines are stored as single ones"},
    {"own-target", "edge", "a recorded edge is lost on targets"},
    {"own-target", "call=picture", "a recorded picture takes the colour of the brush"},
    {onTargets, "* change=shade", "gradients lose their own changes on targets"},
    {onTargets, "* change=recolour", "gradients lose their own changes on targets"},
    {onTargets, "* change=brightness", "gradients lose their own changes on targets"},
    {onTargets, "* change=repeat", "a gradient that repeats runs once on targets"},
    {onTargets, "unbent fills", "a picture under a warp that bends only outlines is uncut on targets"},
    {onTargets, "* fill=inset picture", "a picture smaller than its shape is tiled on targets"},
    {onTargets, "brush fill=picture", "a picture smaller than its shape is tiled on targets"},
    {onTargets, "* fading=picture", "a picture smaller than its shape is tiled on targets"},
    {onTargets, "pen fill=picture", "a picture smaller than its shape is tiled on targets"},
    {onTargets, "* change=alpha", "a picture fill's opacity counts only on targets"},
    {onTargets, "* fill=radial", "radial gradients ignore an uneven scale on targets"},
    {onTargets, "* fading=radial", "radial gradients ignore an uneven scale on targets"},
    {onTargets, "warped clip", "a clip inside a warp is not bent on targets"},
    {"wmf|emf", "* handles=at one place", "square gradients whose handles coincide are empty as bands"},
    {onTargets, "edge", "some edges differ on targets: of rings, and with a pen that lies inside"},
    {onTargets, "* handles=at one place", "a fill whose handles coincide is another on targets"},
    {onTargets, "paper", "a paper texture turns with the objects on targets"},
    {onTargets, "* clip soft", "in a soft edge contexts show what is covered, and targets do not"},
    {"ps-uneven", "* clip soft", "soft clips are too soft on two sides at uneven resolutions"},
    {"target-inks", "* layout=grey", "grey pictures are black ink on one road, and four inks on the other"},
    {"target-inks", "* fill=square", "some gradients leave their inks on targets"},
    {"target-inks", "* fill=conical", "some gradients leave their inks on targets"},
    {"target-inks", "* fill=three", "some gradients leave their inks on targets"},
    {"target-inks", "* fill=four", "some gradients leave their inks on targets"},
    {"target-inks", "* fill=mesh", "some gradients leave their inks on targets"},
    {"pdf.*|ps.*|plates|wmf|emf", "in two goes", "what is flattened in a second Render hides the first"},
    {"pdf-inks|.*plates", "* colour=swatch", "palette colours leave their plate"},
    {"pdf-inks|.*plates", "* colour=swatch tint", "palette colours leave their plate"},
    {".*", "in one piece", "a metafile that is played whole ignores warps, clips and plates"},
    {onTargets, "call=border", "a recorded picture takes the colour of the brush"},
    {"pdf.*|ps.*|plates|wmf|emf", "pushed before",
     "what is pushed before Render is missing where the page is flattened"},
    {"pdf.*", "hangs off the page", "flattening takes memory for what lies off the page"},
    {"tree-inks|tree-pdf-press|tree-plates", "object", "a tree that was recorded for a screen finds no inks"},
};

} // namespace

bool IsTried(const std::string& line) {
    const char* const wanted = std::getenv("TOVIX_TRY");
    return wanted && (wanted == std::string("all") || line.find(wanted) != line.npos);
}

Names GetKnownFaults(const std::string& road) {
    Names left;
    for (const Fault& fault : faults)
        if (std::regex_match(road, std::regex(fault.roads)) &&
            !IsTried(std::string(fault.trait) + ": " + fault.reason))
            left.insert(fault.trait);
    return left;
}

} // namespace test
