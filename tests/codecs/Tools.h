// The codecs, and the programs that check them
#pragma once

#include "TovixGDI/Codecs.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Files.h"
#include "tests/support/Pixels.h"

#include <gmock/gmock.h>

namespace TovixIMG {

using namespace ImportLib;
using namespace test;
using pixels::Layout;
using pixels::View;
using testing::HasSubstr;

using File = std::vector<BYTE>;

inline const Codec& png  = LibPNG::GetCodec();
inline const Codec& jpeg = LibJPEG::GetCodec();
inline const Codec& tiff = LibTiff::GetCodec();
inline const Codec& gif  = LibGif::GetCodec();
inline const Codec& bmp  = LibBMP::GetCodec();
inline const Codec& hdp  = LibHDP::GetCodec();

inline const Codec* const allCodecs[] = {&png, &jpeg, &tiff, &gif, &bmp, &hdp};

std::string NameOf(const Codec&); // its usual extension

File          Encoded(const Codec&, const Picture&, const ExportOptions& = {});
ExportOptions BestQuality(const Codec&);
int           LossOf(const Codec&); // at that quality, in levels

View In(Layout, const View&);
View Opaque(View);

// The most that two pictures differ in any channel as they are seen, in levels of 255. Inks count as inks
// when both have them, and what is wholly transparent has no colour.
int Difference(const Picture&, const Picture&);

// A folder in which other programs run
class Workshop {
public:
    std::string Run(const std::string& command) const; // its output; it must succeed
    void        Put(const std::string& name, Bytes) const;
    File        Get(const std::string& name) const;
    CString     Name(const std::string& name) const { return folder.Name(name); }

    // Files as ImageMagick sees them, in the size of a model and, if that has them, in its inks. A name may
    // be followed by operations. It is slow to start, so it is better asked for many at once.
    struct Sight {
        std::string name;
        View        model;
    };
    std::vector<View> SeeAll(const std::vector<Sight>&) const;
    View See(const std::string& name, const View& model) const { return SeeAll({{name, model}}).front(); }

private:
    TempFolder folder;
};

} // namespace TovixIMG
