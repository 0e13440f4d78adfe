/*
 * Finds the clipping path among a Photoshop file's resources and turns it into curves in pixels.
 * One resource holds the path's name, which picks the path resource; ReadPath then collects its
 * records into knots, and Join makes a curve of each complete subpath.
 */
#include "src/filters/PsdPaths.h"

#include "platform/base/ByteReader.h"
#include "platform/codecs/PhotoshopResources.h"

#include <algorithm>

namespace TovixGDI {

using Bytes = std::span<const BYTE>;

namespace {

constexpr int    firstPathId = 2000, lastPathId = 2998, clippingNameId = 2999;
// Two bytes of selector and three points of eight bytes each.
constexpr size_t recordSize = 26;

// The order matters: the values are compared with the file's numbers, and all closed kinds must
// come before OpenLength.
enum Selector { ClosedLength, ClosedLinked, ClosedUnlinked, OpenLength, OpenLinked, OpenUnlinked };

struct Knot {
    T2DDblPoint before, anchor, after;
    int         type;
};

// Fractions of the picture's sides with 24 bits behind the point, the vertical one first
T2DDblPoint ReadPoint(ByteReader& record, CSize picture) {
    constexpr double one      = 1 << 24;
    // The numbers are signed, so points may lie outside the picture. 0x00800000 is 0.5, which is
    // 200 in a height of 400.
    const double     vertical = int32_t(record.BigU32()) / one;
    return {int32_t(record.BigU32()) / one * picture.cx, vertical * picture.cy};
}

T2DDblCurve Join(const std::vector<Knot>& knots, bool closed) {
    T2DDblCurve curve;
    curve.StartCurve(knots.front().anchor);
    // A closed curve takes one more turn, in which the remainder leads back to the first knot:
    // four knots give four segments, or three when open. There must be at least one knot.
    for (size_t i = 1; i < knots.size() + closed; ++i) {
        const Knot &from = knots[i - 1], &to = knots[i % knots.size()];
        curve.AddCubic(from.after, to.before, to.anchor, from.type, to.type);
    }
    if (closed)
        curve.AddClose();
    return curve;
}

// A subpath counts when all the knots that its length record announced have come.
T2DPolyDblCurve ReadPath(Bytes records, CSize picture) {
    T2DPolyDblCurve   path;
    std::vector<Knot> knots;
    size_t            announced = 0;
    for (; records.size() >= recordSize; records = records.subspan(recordSize)) {
        ByteReader record(records);
        const int  selector = record.BigU16();
        if (selector == ClosedLength || selector == OpenLength) {
            announced = record.BigU16();
            // Knots of an unfinished subpath are dropped.
            knots.clear();
        } else if (selector <= OpenUnlinked) {
            // Braces evaluate from left to right, which keeps the three reads in the file's order.
            knots.push_back({ReadPoint(record, picture), ReadPoint(record, picture),
                             ReadPoint(record, picture),
                             selector == ClosedLinked || selector == OpenLinked ? 2 : 1});
            if (knots.size() == announced)
                path.Add(Join(std::exchange(knots, {}), selector < OpenLength));
        }
    }
    return path;
}

} // namespace

std::optional<T2DPolyDblCurve> ReadClippingPath(Bytes resources, CSize picture) {
    Bytes wanted;
    // The name needs a pass of its own, as it may come after the paths.
    TovixIMG::ForEachResource(resources, [&](int id, std::string_view, Bytes data) {
        if (ByteReader reader(data); id == clippingNameId)
            wanted = reader.Block(reader.U8());
    });

    std::optional<Bytes> found;
    TovixIMG::ForEachResource(resources, [&](int id, std::string_view name, Bytes data) {
        // Without a clipping name, wanted is empty and matches nothing, since unnamed paths are
        // passed over. Letters are compared as BYTE because char may be signed. Of several matches
        // the last one counts.
        if (id >= firstPathId && id <= lastPathId && !name.empty() &&
            std::ranges::equal(name, wanted, {}, [](char letter) { return BYTE(letter); }))
            found = data;
    });
    // A path that is found but has no complete subpath gives an empty curve, not nullopt.
    return found ? std::optional(ReadPath(*found, picture)) : std::nullopt;
}

} // namespace TovixGDI
