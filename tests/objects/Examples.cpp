/*
 * Builds sample data for the tests: two classes whose Fields lists say how a member is named,
 * checked, compared and blended, and a graph made of them. Comparing and the property tree go
 * through those lists, while Serialize writes a binary form in an order of its own, so a new
 * member needs a place in both. MakeExample fills a graph with values that are awkward to save.
 */
#include "tests/objects/Examples.h"

using TovixFields::Field;

TOVIX_CLASS_IMPL(Col, nullptr, 10)
TOVIX_CLASS_IMPL(Frame, nullptr, 1)

const TovixFields::List<Col>& Col::Fields() {
    static const TovixFields::List<Col> list{Field(&Col::rgb, "rgb").Always()};
    return list;
}

const TovixFields::List<Frame>& Frame::Fields() {
    static const TovixFields::List<Frame> list{Field(&Frame::width, "width")
                                                   .Default(1000)
                                                   .Valid([](const double& value) { return value >= 0; })
                                                   .Tolerance(1e-6)
                                                   .Mask(Width)
                                                   .Tweened(),
                                               Field(&Frame::corner, "corner").Mask(Looks),
                                               Field(&Frame::place, "place").Tweened(),
                                               Field(&Frame::name, "own name").NotCompared(),
                                               Field(&Frame::colour, "colour").Mask(Looks),
                                               Field(&Frame::inner, "inner")};
    return list;
}

void Frame::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 1, 1);
    TCFF::Serialize(archive, width);
    TCFF::SerializeAsWord(archive, corner);
    TCFF::Serialize(archive, place);
    TCFF::Serialize(archive, name);
    if (archive.IsStoring()) {
        // Reading takes the parts in the order in which they are written here. The count goes
        // ahead of the frames so that inner can be sized before it is filled.
        archive.WriteObject(colour.get());
        archive << DWORD(inner.size());
        for (const Kernel::CPtr<Frame>& frame : inner)
            archive.WriteObject(frame.get());
    } else {
        colour = archive.ReadOwned<Col>();
        inner.resize(archive.ReadCount(sizeof(WORD)));
        for (Kernel::CPtr<Frame>& frame : inner)
            frame = archive.ReadShared<Frame>();
    }
}

Kernel::CPtr<Frame> MakeExample() {
    const auto shared = Kernel::MakePtr<Frame>(), outer = Kernel::MakePtr<Frame>();
    shared->fork   = "resources";
    shared->width  = 0.1;
    shared->colour = std::make_unique<Col>(0xFF112233);
    outer->corner  = Corner::Round;
    outer->place   = {-3, 72000};
    // Markup signs, text that looks like an escape, control characters, a lone surrogate and a
    // full pair: what a text form finds hardest to keep.
    outer->name    = u" <\"a\"> & _x0041_\t\x01\xD800 \U0001F600 _x0041\n";
    outer->colour  = std::make_unique<Col>(0);
    outer->inner   = {shared, nullptr, shared};
    return outer;
}
