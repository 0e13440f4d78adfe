#include "tests/publication/KnownFaults.h"

#include <cstdlib>
#include <regex>

namespace test {
namespace {

struct Fault {
    const char* roads; // a pattern; a document in a wide working space is met by what meets others too
    Names       traits;
    const char* reason;
};

constexpr const char onTargets[] = "(own-)?target.*|screen|tree-.*", flattens[] = "pdf.*|ps.*|plates|wmf|emf";

const std::vector<Fault>& GetFaults() {
    static const std::vector<Fault> faults = {
        // Contexts
        {".*", {"* clip=nothing"}, "an empty clip area shows everything on contexts"},
        {".*", {"paper as it comes"}, "a paper texture of shade 0 hides the page on contexts"},
        {".*", {"in one piece"}, "a metafile that is played whole ignores warps, clips and plates"},

        // Own metafiles
        {"own.*", {"outer transform set"}, "recorded transforms add up"},
        {"own.*", {"* colour=swatch", "* colour=swatch tint"}, "palette colours turn opaque in metafiles"},
        {"own.*", {"* change=repeat"}, "a gradient that repeats is stored as one that does not"},
        {"own.*", {"line in two"}, "double lines are stored as single ones"},
        {"own-target", {"edge"}, "a recorded edge is lost on targets"},
        {"own-target", {"call=picture"}, "a recorded picture takes the colour of the brush"},

        // Targets and trees
        {onTargets, {"call=border"}, "a recorded picture takes the colour of the brush"},
        {onTargets,
         {"* change=shade", "* change=recolour", "* change=brightness"},
         "gradients lose their own changes on targets"},
        {onTargets, {"* change=repeat"}, "a gradient that repeats runs once on targets"},
        {onTargets, {"* change=alpha"}, "a picture fill's opacity counts only on targets"},
        {onTargets,
         {"* fill=radial", "* fading=radial"},
         "radial gradients ignore an uneven scale on targets"},
        {onTargets,
         {"* fill=picture", "* fill=inset picture", "* fading=picture"},
         "a picture smaller than its shape is tiled on targets"},
        {onTargets, {"unbent fills"}, "a picture under a warp that bends only outlines is uncut on targets"},
        {onTargets, {"warped clip"}, "a clip inside a warp is not bent on targets"},
        {onTargets, {"* clip soft"}, "in a soft edge contexts show what is covered, and targets do not"},
        {onTargets, {"paper"}, "a paper texture turns with the objects on targets"},
        {onTargets, {"edge"}, "some edges differ on targets: of rings, and with a pen that lies inside"},
        {onTargets, {"* handles=at one place"}, "a fill whose handles coincide is another on targets"},

        // Inks
        {"target-inks",
         {"recoloured by the brush"},
         "pictures are recoloured in inks on one road, and in RGB on the other"},

        // PDF, print and plates
        {flattens, {"in two goes"}, "what is flattened in a second Render hides the first"},
        {flattens, {"pushed before"}, "what is pushed before Render is missing where the page is flattened"},
        {"pdf.*", {"hangs off the page"}, "flattening takes memory for what lies off the page"},
        {"pdf.*|wmf|emf", {"* handles=at one place"}, "a fill whose handles coincide is another as bands"},
        {"pdf-inks|.*plates",
         {"* colour=swatch", "* colour=swatch tint"},
         "palette colours leave their plate"},
        {"ps-uneven", {"* clip soft"}, "soft clips are too soft on two sides at uneven resolutions"},
        {"ps-uneven",
         {"* fill=linear", "* fill=stripes", "* fill=radial", "* fill=ellipse", "* fill=conical",
          "* fill=square", "* fading=linear", "* fading=radial", "* fading=ellipse", "* fading=conical",
          "* fading=square"},
         "gradients turn at uneven resolutions"},
        {"ps-uneven",
         {"line=ink", "line=spray", "line=rope", "line=leaves", "line=pressure"},
         "flattened areas are scaled alike on both sides at uneven resolutions"},
        {"plates",
         {"* blend=whole", "recolour", "shade", "brightness", "bent fills", "key", "* layout=inks",
          "* layout=inks alpha", "* change=shade", "* change=recolour", "recoloured by the brush"},
         "plates are flattened in RGB"},
    };
    return faults;
}

} // namespace

bool IsTried(const std::string& line) {
    const char* const wanted = std::getenv("TOVIX_TRY");
    return wanted && (wanted == std::string("all") || line.find(wanted) != line.npos);
}

Names GetKnownFaults(const std::string& road) {
    const std::string usual = road.starts_with("wide-") ? road.substr(5) : road;
    Names             left;
    for (const Fault& fault : GetFaults()) {
        const std::regex roads(fault.roads);
        if ((std::regex_match(road, roads) || std::regex_match(usual, roads)) && !IsTried(fault.reason))
            left.insert(fault.traits.begin(), fault.traits.end());
    }
    return left;
}

} // namespace test
