#include "platform/print/Prolog.h"

namespace TovixDC {

const std::string_view prolog = R"(/tovixsink 40 dict def tovixsink begin
/m /moveto load def /l /lineto load def /c /curveto load def /h /closepath load def
/g /setgray load def /rgb /setrgbcolor load def /s /stroke load def
/W {clip newpath} bind def /W* {eoclip newpath} bind def
% While trapping is on, what is filled spreads.
/spread {tovixdict /pptrp known {tovixdict /pptrp get {gsave tovixdict /ppsprd get 2 mul setlinewidth
  1 setlinejoin [] 0 setdash stroke grestore} if} if} bind def
/f {spread fill} bind def /f* {spread eofill} bind def
% width cap join miter dashes
/pen {0 setdash setmiterlimit setlinejoin setlinecap setlinewidth} bind def
% name: a font without glyphs yet
/font {dup << /FontName 3 -1 roll /FontType 1 /PaintType 0 /FontMatrix [.001 0 0 .001 0 0] /FontBBox [0 0 0 0]
  /Encoding [256 {/.notdef} repeat] /CharStrings 260 dict dup /.notdef <10bf317079bb21e4> put
  /Private << /BlueValues [] /password 5839 /MinFeature {16 16} >> >> definefont pop} bind def
% font code name outline
/glyph {4 -1 roll findfont dup /CharStrings get 3 index 3 index put exch pop /Encoding get 3 1 roll put} bind def
% the same with procedures that draw
/shapes {<< /FontType 3 /FontMatrix [.001 0 0 .001 0 0] /FontBBox [0 0 0 0] /Glyphs 256 array
  /Encoding [0 1 255 {1000 add 4 string cvs dup 0 103 put cvn} for]
  /BuildChar {exch /Glyphs get exch get exec} >> definefont pop} bind def
/shape {3 -1 roll findfont /Glyphs get 3 1 roll put} bind def
% parameters: the picture data that follows in the job, which "drawn" reads to its end
/data {currentfile /ASCII85Decode filter dup tovixsink /source 3 -1 roll put exch /FlateDecode filter} bind def
/drawn {image source flushfile} bind def
% data decode width height matrix
/picture {8 dict begin /ImageMatrix exch def /Height exch def /Width exch def /Decode exch def
  /DataSource exch def /ImageType 1 def /BitsPerComponent 8 def currentdict end} bind def
% The first sample of each pixel says whether it is painted.
/masked {dup 8 dict copy dup /DataSource undef dup /Decode [1 0] put
  << /ImageType 3 /InterleaveType 1 /MaskDict 7 -1 roll /DataDict 9 -1 roll >>} bind def
end
/tovixdict 80 dict def tovixdict begin
/pptrp false def /ppsprd 0 def
/ppca false def /ppcr false def /ppdc false def /pptint 100 def /pptr 0 def /pptg 0 def /pptb 0 def
/ppsepmode 0 def /ppminc 0 def /ppyinm 0 def /ppink -1 def
/ppcs 0 def /ppms 1 def /ppys 2 def /ppbs 3 def
/ppssrgbp {/ppink exch def} bind def
/ppDefDot {dup mul exch dup mul add 1 exch sub} bind def
% frequency angle name
/ppScrDot {2 index 0 gt {dup where {exch get} {pop /ppDefDot load} ifelse setscreen} {pop pop pop} ifelse}
  bind def
/tovixleast {2 copy gt {exch} if pop} bind def
/tovixplate {ppsepmode 1 eq ppink 0 ge and} bind def
/tovixchanges {ppca ppcr or pptint 100 ne or tovixplate or} bind def
% red green blue: inks, with all the black that they hold
/tovixinks {3 {1 exch sub 3 1 roll} repeat 3 copy tovixleast tovixleast
  3 {4 -1 roll 1 index sub exch} repeat} bind def
% A colour in place of the picture's own is that of the plate already.
/tovixchange {
  ppca ppcr or {
    exch .11 mul add exch .59 mul add exch .3 mul add 1 tovixleast ppca {pop 1} if
    [pptr pptg pptb] {1 exch sub 1 index mul 1 exch sub exch} forall pop tovixinks} if
  4 {pptint 100 div mul 4 1 roll} repeat
  ppca ppcr or not tovixplate and {3 ppink sub index 1 exch sub setgray 4 {pop} repeat}
  {3 index 3 index add 2 index add 0 eq {1 exch sub setgray 3 {pop} repeat}
    {ppca ppcr or {3 {4 -1 roll 1 index add 1 exch sub exch} repeat pop setrgbcolor} {setcmykcolor} ifelse}
    ifelse} ifelse
} bind def
% Named inks, and the colour spaces that pictures and shadings are in. While a placed EPS goes onto a plate, each
% space leads to the greys of that plate. Inks with a plate of their own leave the others.
/ppplate null def /ppspots 0 dict def
% cyan magenta yellow black: the grey
/tovixink {ppink 0 lt {4 {pop} repeat 1} {3 ppink sub index pptint 100 div mul 1 exch sub 5 1 roll 4 {pop} repeat}
  ifelse} bind def
% the inks, which of them from the last, how many
/tovixone {exch 1 add index pptint 100 div mul 1 exch sub 1 index 2 add 1 roll {pop} repeat} bind def
/tovixnone {{pop} repeat 1} bind def
/tovixgrey {4 dict begin /parts exch def /grey exch def
  [/DeviceN [0 1 parts 1 sub {4 string cvs cvn} for] /DeviceGray /grey load] end} bind def
/tovixnamed {8 dict begin /space exch def
  /names space 1 get dup type /arraytype ne {dup type /stringtype eq {cvn} if 1 array astore} if def
  /parts names length def
  /at -1 0 names {ppplate eq {exch pop dup} if 1 add} forall pop def
  names 0 get /All eq {space} {
  true names {/None eq and} forall {parts /tovixvoid cvx 2 array astore cvx parts tovixgrey} {
    ppink 0 lt true names {ppspots exch known and} forall or
      {at 0 lt {parts /tovixnone cvx 2 array astore} {parts 1 sub at sub parts /tovixone cvx 3 array astore} ifelse
        cvx parts tovixgrey}
      {space 2 get tovixspace dup length 4 eq {3 get space 3 get /exec cvx 3 -1 roll /exec cvx 4 array astore
        cvx parts tovixgrey} {pop space} ifelse} ifelse} ifelse} ifelse end} bind def
/tovixspace {dup type /nametype eq {1 array astore} if dup 0 get << /DeviceGray {pop {1 exch sub 0 0 0 4 -1 roll tovixink} 1 tovixgrey}
  /DeviceRGB {pop {tovixinks tovixink} 3 tovixgrey} /DeviceCMYK {pop {tovixink} 4 tovixgrey}
  /Separation {tovixnamed} /DeviceN {tovixnamed} /Indexed {tovixbased} /Pattern {tovixbased} >>
  exch 2 copy known {get exec} {pop pop} ifelse} bind def
/tovixbased {dup length 1 gt {dup length array copy dup 1 2 copy get tovixspace put} if} bind def
/tovixshade {dup length dict copy dup /ColorSpace 2 copy get tovixspace put} bind def
% /None never shows. What overprints leaves those plates alone that are of none of its inks. All inks of the process are
% one colour, but in the mode that leaves out those of 0.
/tovixvoid {{pop} repeat 1} bind def /tovixzero {pop 1} bind def
/tovixempty [/DeviceN [/Tovix0] /DeviceGray {tovixzero}] def
/tovixmode {/currentoverprintmode where {pop currentoverprintmode} {false} ifelse} bind def
/tovixmarks << /tovixvoid {true} /tovixnone {currentoverprint} /tovixink {currentoverprint ppink 0 lt and}
  /tovixzero {currentoverprint tovixmode and} >> def
/tovixlacks {dup 0 get dup /Indexed eq {pop 1 get tovixlacks} {/DeviceN eq
  {3 get false exch {tovixmarks exch 2 copy known {get exec} {pop pop false} ifelse or} forall}
  {0 get << /DeviceGray 0 /DeviceRGB 0 /DeviceCMYK 0 >> exch known currentoverprint and ppink 0 lt and} ifelse} ifelse}
  bind def
/tovixleaves {ppplate null ne {currentcolorspace tovixlacks} {false} ifelse} bind def
/tovixhide {gsave newpath clip} bind def /tovixspent {grestore newpath} bind def
/tovixskip {gsave currentpoint newpath clip moveto} bind def /tovixon {currentpoint grestore moveto} bind def
% operators, and what has them paint nothing: before and after
/tovixpaints {/tovixafter exch cvx def /tovixbefore exch cvx def {dup load /tovixpaint exch def
  [/tovixleaves cvx [/tovixbefore load /tovixpaint load /tovixafter load] cvx [/tovixpaint load] cvx /ifelse cvx] cvx
  def} forall} bind def
[/fill /eofill /stroke] /tovixhide /tovixspent tovixpaints
[/rectfill /rectstroke /imagemask] /tovixhide /grestore tovixpaints
[/show /ashow /widthshow /awidthshow /xshow /yshow /xyshow /kshow /glyphshow] /tovixskip /tovixon tovixpaints
% Pictures: a dictionary; and the older kind, which tells only how many inks it has
/tovixdraw {tovixleaves {tovixhide image grestore} {image} ifelse} bind def
/tovixolder {12 dict begin /parts exch def dup /MultipleDataSources exch def {parts array astore} if
  /DataSource exch def /ImageMatrix exch def /BitsPerComponent exch def /Height exch def /Width exch def
  /ImageType 1 def /Decode [parts {0 1} repeat] def currentdict end
  gsave << 1 /DeviceGray 3 /DeviceRGB 4 /DeviceCMYK >> 1 index /parts get get tovixspace setcolorspace
  tovixdraw grestore} bind def
<<
/image {dup type /dicttype eq {tovixdraw} {ppplate null eq {image} {false 1 tovixolder} ifelse} ifelse} bind
/colorimage {ppplate null eq {colorimage} {tovixolder} ifelse} bind
/setcolorspace {ppplate null ne {tovixspace} if setcolorspace} bind
/shfill {ppplate null ne {tovixshade} if shfill} bind
/setcmykcolor {ppplate null ne ppink 0 ge and {3 ppink sub index 0 eq} {false} ifelse
  {4 {pop} repeat tovixempty setcolorspace} {tovixchanges {tovixchange} {setcmykcolor} ifelse} ifelse} bind
/setrgbcolor {tovixchanges {tovixinks tovixchange} {setrgbcolor} ifelse} bind
/sethsbcolor {sethsbcolor tovixchanges {currentrgbcolor tovixinks tovixchange} if} bind
/setgray {tovixchanges {1 exch sub 0 0 0 4 -1 roll tovixchange} {setgray} ifelse} bind
>> {def} forall
end
)";

} // namespace TovixDC
