/*
 * Converts pictures between two colour profiles with plain lcms2 and makes pictures to convert.
 * The constructor builds one transform, which the threads then share, each converting its own band
 * of rows. The filler writes the same bytes however the rows are divided.
 */
#pragma once

#include "platform/base/Freeing.h"
#include "platform/common/Bands.h"
#include "platform/icm/Profile.h"
#include "platform/pixels/View.h"

#include <lcms2.h>

#include <cmath>
#include <random>

namespace bench {

// lcms2 as a program would use it by itself: its default tables, and bands of rows on all threads
class BareLcms {
public:
    // The opened profiles are temporaries and close once the transform exists; lcms2 does not need
    // them afterwards.
    BareLcms(const HPROFILE& from, cmsUInt32Number fromFormat, const HPROFILE& to, cmsUInt32Number toFormat)
        : transform(cmsCreateTransform(Open(from).get(), fromFormat, Open(to).get(), toFormat,
                                       INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_BLACKPOINTCOMPENSATION)) {}

    void operator()(const TovixPixels::View& to, const TovixPixels::View& from) const {
        ParallelRows(from.height, from.width, [&](int top, int bottom) {
            for (int y = top; y < bottom; ++y)
                cmsDoTransform(transform.get(), from.Row(y), to.Row(y), from.width);
        });
    }

private:
    static std::unique_ptr<void, Freeing<cmsCloseProfile>> Open(const HPROFILE& profile) {
        return {cmsOpenProfileFromMem(TovixICM::Bytes(profile).data(), TovixICM::Bytes(profile).size()), {}};
    }

    std::unique_ptr<void, Freeing<cmsDeleteTransform>> transform;
};

// Slow waves with a little grain, as in a photograph
inline void FillLikePhotograph(const TovixPixels::View& view) {
    const int size = int(RowBytes(view.layout, 1));
    ParallelRows(view.height, view.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
            // Seeded by row, so threads do not matter; from 1, because this generator treats seed
            // 0 as 1 and two rows would share their grain.
            std::minstd_rand random(y + 1);
            for (int i = 0; i < view.width * size; ++i) {
                const float wave = std::sin(float(i / size) / float(300 + 170 * (i % size)) + float(y) / 500);
                // Between 4 and 251, so the byte cannot overflow.
                view.Row(y)[i]   = BYTE(124 + 120 * wave + random() % 8);
            }
        }
    });
}

} // namespace bench
