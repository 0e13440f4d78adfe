// Spot colours as older programs set them, in PostScript. No interpreter need have these operators: those
// that make separations define them, and files look for them.
#pragma once

#include <string_view>

constexpr std::string_view customColourOperators = R"(
/findcmykcustomcolor {5 array astore} bind def
/findrgbcustomcolor {4 array astore} bind def
% the components and the name: the colour space of its tints
/tovixcustom {[/Separation 2 index dup length 1 sub get 3 index length 5 eq {/DeviceCMYK} {/DeviceRGB} ifelse
  [5 index 0 1 index length 1 sub getinterval dup length 4 eq {{/dup load exch /mul load /exch load} forall}
    {{1 sub /dup load exch /mul load 1 /add load /exch load} forall} ifelse /pop load] cvx] exch pop} bind def
/setcustomcolor {dup null eq {pop pop} {exch tovixcustom setcolorspace setcolor} ifelse} bind def
/setseparationgray {1 exch sub [1 1 1 1 /All] exch setcustomcolor} bind def
% width height bits matrix data colour
/customcolorimage {gsave tovixcustom setcolorspace 8 dict begin /DataSource exch def /ImageMatrix exch def
  /BitsPerComponent exch def /Height exch def /Width exch def /Decode [1 0] def /ImageType 1 def
  currentdict end image grestore} bind def
/separationimage {[1 1 1 1 /All] customcolorimage} bind def
)";
