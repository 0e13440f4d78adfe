// Picture files as other programs write and see them
#pragma once

#include "platform/codecs/Picture.h"
#include "tests/support/Files.h"

namespace test {

TovixPixels::View In(TovixPixels::Layout, const TovixPixels::View&); // a copy

// The most that two pictures differ in any channel as they are seen, in levels of 255. Inks count as inks
// when both have them, and what is wholly transparent has no colour.
int Difference(const TovixIMG::Picture&, const TovixIMG::Picture&);

// A folder in which other programs run
class Workshop {
public:
    std::string       Run(const std::string& command) const; // its output; it must succeed
    void              Put(const std::string& name, std::span<const BYTE>) const;
    std::vector<BYTE> Get(const std::string& name) const;
    CString           Name(const std::string& name) const { return folder.Name(name); }

    // Files as ImageMagick sees them, in the size of a model and, if that has them, in its inks. A name may
    // be followed by operations. It is slow to start, so it is better asked for many at once.
    struct Sight {
        std::string       name;
        TovixPixels::View model;
    };
    std::vector<TovixPixels::View> SeeAll(const std::vector<Sight>&) const;
    TovixPixels::View              See(const std::string& name, const TovixPixels::View& model) const {
                     return SeeAll({{name, model}}).front();
    }

private:
    TempFolder folder;
};

} // namespace test
