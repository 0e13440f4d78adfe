/*
 * Checks rarer drawing formats and AVI films against files and readers from elsewhere. Drawings
 * come from gnuplot, from ezdxf, or byte by byte from MakeDwg and MakeDrw. Manager().Load gets
 * just their bytes, so the format has to show in the contents, and the bitmap is then judged by
 * format, size, ink or single pixels. Films go the other way: ExportAsAVI writes the frames, and
 * ffmpeg unpacks them for comparison. The programs and the tests exchange files through the
 * fixture's shop.
 */
#include "platform/base/ByteWriter.h"
#include "tests/oldfilters/Tools.h"
#include "tests/support/Pictures.h"
#include "tests/support/Studio.h"
#include "tests/support/Variable.h"

namespace TovixGDI {
namespace {

using OlderFilters = WithFileFilters;

TEST_F(OlderFilters, AnOfficeSuiteDrawsCgm) {
    shop.Run(Plot("cgm", "plot"));
    const auto loaded = Manager().Load(shop.Get("plot"), nullptr);
    ASSERT_TRUE(loaded);
    Show(loaded->GetSourceView(), "rare-cgm");
    EXPECT_EQ(loaded->GetContainerFormat(), FormatId::Cgm);
    // Two thin curves: a blank page falls below these limits, a filled one above.
    EXPECT_THAT(InkShare(*loaded), testing::AllOf(testing::Gt(0.005), testing::Lt(0.2)));
}

// A triangle of 100 by 90, with a text in the free corner. This is the oldest version of the format.
std::vector<BYTE> MakeDwg() {
    enum Kind { Line = 1, Text = 7 };
    ByteWriter entities;
    const auto add = [&](Kind kind, std::initializer_list<double> numbers) {
        entities.U16(kind).U16(0);
        for (const double number : numbers) {
            // A double goes out as two halves of 32 bits, the low one first: 1.0 would be 0 and
            // then 0x3FF00000.
            const auto bits = std::bit_cast<uint64_t>(number);
            entities.U32(bits).U32(bits >> 32);
        }
    };
    add(Line, {0, 0, 100, 0});
    add(Line, {100, 0, 100, 90});
    add(Line, {100, 90, 0, 0});
    add(Text, {10, 70, 10, 0});
    // The text follows its four numbers directly, as a 16-bit length and the characters.
    entities.U16(3).Bytes(std::array<BYTE, 3>{'F', 'O', 'O'});

    constexpr size_t headLength = 0x202;
    ByteWriter       file;
    // After 6 + 30 bytes comes the offset where the entities end, here 514 + 149 = 663. The head
    // has 42 bytes by then, and zeros fill it up to 514, where the entities must start.
    file.Bytes(std::array<BYTE, 6>{'A', 'C', '1', '.', '4', '0'})
        .Zeros(30)
        .U32(headLength + entities.bytes.size())
        .U16(4);
    return file.Zeros(headLength - file.bytes.size()).Bytes(entities.bytes).bytes;
}

// A box of 144 by 72 points with a disc in its right half, and a font that nobody has. A record is its
// length, its kind, and its data.
std::vector<BYTE> MakeDrw() {
    enum Kind { Version = 3, Shape = 7, Font = 21, Resolution = 25, End = 254, Start = 255 };
    enum Form { Disc = 3, Box = 10 };
    ByteWriter file;
    const auto add = [&](Kind kind, const ByteWriter& data) {
        // The length has a single byte, so the data may have at most 255. A box takes 62.
        file.U8(data.bytes.size()).U8(kind).Bytes(data.bytes);
    };
    const auto addShape = [&](Form form, int left, COLORREF colour) {
        const auto frame = [&](ByteWriter& data) -> ByteWriter& {
            // Left, top, right and bottom: with left = 72 the disc reaches from 72 to 144.
            return data.U16(left).U16(0).U16(144).U16(72);
        };
        ByteWriter data;
        frame(data.U8(form).U8(1).Zeros(4)).Zeros(2 + 2 * 2 + 4 + 5 * 2);   // turned, slanted, its colours
        frame(data.U8(1).U32(colour)).Zeros(form == Box ? 3 : 0).Zeros(12); // its fill, corners, and line
        add(Shape, data);
    };
    add(Start, ByteWriter().U8(2));
    add(Version, ByteWriter().U32(3));
    add(Resolution, ByteWriter().U16(72));
    add(Font, ByteWriter().U16(1).U32(0x656E6F4E).U8(0));
    addShape(Box, 0, RGB(0, 0, 200));
    addShape(Disc, 72, RGB(200, 0, 0));
    add(End, {});
    return file.bytes;
}

TEST_F(OlderFilters, AMicrografxDrawingKeepsShapesAndColours) {
    const auto file    = MakeDrw();
    const auto drawing = Manager().Load(file, nullptr);
    ASSERT_TRUE(drawing);
    Show(drawing->GetSourceView(), "rare-drw");
    EXPECT_EQ(drawing->GetContainerFormat(), FormatId::Drw);
    EXPECT_EQ(drawing->GetXResolution(), 300);
    // 144 points at 72 to the inch are 2 inches, or 600 pixels at 300 dpi.
    EXPECT_NEAR(drawing->Width(), 600, 9);
    EXPECT_NEAR(drawing->Height(), 300, 9);
    // A COLORREF has red in its low byte, so a blue of 200 reads C80000. The disc's middle, at 108
    // points, is pixel 450.
    EXPECT_EQ(Seen(*drawing, 125, 156), 0xFFC80000u);
    EXPECT_EQ(Seen(*drawing, 450, 150), 0xFF0000C8u);
    // Twenty bytes end inside the font record, before any shape.
    EXPECT_FALSE(Manager().Load(std::span(file).first(20), nullptr));
}

TEST_F(OlderFilters, DrawingsOfCadProgramsAreWholeAndDamagedOnesAreNone) {
    const Variable packages("NODE_PATH", PicturePath("../npm/node_modules"));
    shop.Put("a.dwg", MakeDwg());
    // Python turns the doubled backslash into one, and \U+004f is DXF's code for the letter O, so
    // both triangles say FOO. page.dxf and binary.dxf have a circle on the paper layout and
    // nothing in the model. The picture is added after they are saved, so only placed.dxf refers
    // to a.png, which nobody writes.
    shop.Run(R"(/usr/bin/python3 -c 'import ezdxf
drawing = ezdxf.new("R2010")
model = drawing.modelspace()
model.add_lwpolyline([(0, 0), (100, 0), (100, 90)], close=True)
model.add_mtext("F\\U+004fO", {"insert": (10, 80), "char_height": 10})
drawing.saveas("a.dxf")
drawing = ezdxf.new("R2010")
drawing.layout("Layout1").add_circle((0, 0), 5)
drawing.saveas("page.dxf")
drawing.saveas("binary.dxf", fmt="bin")
drawing.layout("Layout1").add_image(drawing.add_image_def("a.png", (9, 9)), (0, 0), (5, 5))
drawing.saveas("placed.dxf")')");
    for (const char* const name : {"page.dxf", "binary.dxf"})
        EXPECT_TRUE(Manager().Load(shop.Get(name), nullptr)) << name;
    std::string log;
    {
        const Setting logging(Host().log, [&](std::string_view text) { log += text; });
        EXPECT_TRUE(Manager().Load(shop.Get("placed.dxf"), nullptr));
    }
    EXPECT_THAT(log, testing::HasSubstr("without the pictures"));

    for (const auto& [name, format] :
         {std::pair<std::string, GUID>("a.dxf", FormatId::Dxf), {"a.dwg", FormatId::Dwg}}) {
        const auto file   = shop.Get(name);
        const auto loaded = Manager().Load(file, nullptr);
        ASSERT_TRUE(loaded) << name;
        Show(loaded->GetSourceView(), "rare-" + name);
        EXPECT_EQ(loaded->GetContainerFormat(), format);
        EXPECT_NEAR(double(loaded->Width()) / loaded->Height(), 100. / 90, 0.01);
        // The copy keeps its start and pitch, so it is the upper left part of the picture. The
        // diagonal passes below it, which leaves the text as the only ink to measure.
        View corner = loaded->GetSourceView();
        corner.width *= 0.45, corner.height *= 0.35;
        EXPECT_THAT(InkShare(corner), testing::AllOf(testing::Gt(0.05), testing::Lt(0.3))) << name;

        EXPECT_FALSE(Manager().Load(std::span(file).first(300), nullptr)) << name;
    }
}

TEST_F(OlderFilters, ADxfDrawingHasItsSizeItsLinesAndTheirTypes) {
    // $INSUNITS is 4 for millimetres, 1 for inches, 6 for metres and 0 for no unit, and a
    // lineweight of 50 is 0.5 mm. $LTSCALE grows with the length, so the dashes keep their
    // proportion. The upper line gets them from its layer, not from itself.
    shop.Run(R"(/usr/bin/python3 -c 'import ezdxf
for name, unit, length in (("small", 4, 100), ("large", 4, 1000), ("inches", 1, 4), ("house", 6, 12), ("any", 0, 100),
                           ("metres", 0, 20)):
    drawing = ezdxf.new("R2010", setup=True)
    drawing.header["$INSUNITS"] = unit
    drawing.header["$LTSCALE"] = length / 100
    drawing.layers.new("fold", dxfattribs={"linetype": "DASHED"})
    for y, look in (0, {"lineweight": 50}), (0.1, {"lineweight": 50, "layer": "fold"}):
        drawing.modelspace().add_line((0, y * length), (length, y * length), dxfattribs=look)
    drawing.saveas(name + ".dxf")')");
    // 4 inches are 101.6 mm. With 0 millimetres the drawing is not expected at true size but at
    // 300 dpi, as for a house of 12 metres; a lineWidth of 0 skips that check.
    for (const auto& [name, millimetres, lineWidth] : {std::tuple("small", 100., 0.5),
                                                       {"large", 1000., 0.},
                                                       {"inches", 101.6, 0.5},
                                                       {"house", 0., 0.5},
                                                       {"any", 100., 0.5},
                                                       {"metres", 0., 0.5}}) {
        SCOPED_TRACE(name);
        const auto loaded = Manager().Load(shop.Get(name + std::string(".dxf")), nullptr);
        ASSERT_TRUE(loaded);
        const double perMillimetre = loaded->GetXResolution() / 25.4;
        EXPECT_GT(loaded->Width(), 4000);
        if (millimetres) {
            EXPECT_NEAR(loaded->Width() / perMillimetre, millimetres, millimetres / 100);
        } else {
            EXPECT_EQ(loaded->GetXResolution(), 300);
        }

        // The share of ink times the rows is the mean number of inked rows in a column, which is
        // the thickness of a line across the whole width: 0.5 mm at 300 dpi gives about 5.9.
        const auto inkAmong = [&](int top, int bottom) {
            View rows   = loaded->GetSourceView();
            rows.bits   = rows.Row(top);
            rows.height = bottom - top;
            return InkShare(rows) * rows.height;
        };
        const int    middle = loaded->Height() / 2;
        // y grows upwards in a drawing, so the dashed line at 0.1 lies in the upper half.
        const double dashed = inkAmong(0, middle), solid = inkAmong(middle, loaded->Height());
        EXPECT_GT(dashed, solid / 4);
        EXPECT_LT(dashed, solid * 0.9);
        if (lineWidth) {
            EXPECT_NEAR(solid / perMillimetre, lineWidth, 0.1);
        }
    }
}

TEST_F(OlderFilters, AVideoPlayerGetsTheFramesBack) {
    LeadBitmapList    frames;
    std::vector<BYTE> expected;
    for (unsigned seed = 1; seed <= 3; ++seed) {
        const View& view = frames.emplace_back(LeadBitmap{{Noise(Layout::Bgr24, 45, 37, seed)}}).view;
        // ffmpeg writes raw rows without padding, 45 * 3 = 135 bytes each, so the comparison needs
        // views with that same pitch.
        expected.insert(expected.end(), view.bits, view.bits + view.pitch * view.height);
    }
    ASSERT_TRUE(CFilterLeadTools::ExportAsAVI(shop.Name("a.avi"), &frames, nullptr, nullptr));
    shop.Run("ffmpeg -nostdin -v error -i a.avi -f rawvideo -pix_fmt bgr24 frames");
    EXPECT_EQ(shop.Get("frames"), expected);
}

TEST_F(OlderFilters, AVideoPlayerReadsMotionJpeg) {
    LeadBitmapList frames;
    for (int i = 0; i < 5; ++i) { // of odd and even lengths
        const View& view = frames.emplace_back(LeadBitmap{{In(Layout::Bgr24, *photo)}}).view;
        // The bar grows from 8 to 40 pixels, within the width of 45, so no two frames are alike.
        const CRect bar(0, 0, 8 * i + 8, 8);
        Kernel::ClearImage(view, 0, &bar);
    }
    // Answers the compressor dialog in place of a person, so it has to exist before the export
    // asks. The full quality keeps the loss small enough for the limit of 5 below.
    const User<AviCompressorDialog> user([](AviCompressorDialog& question) {
        question.selected = Lead::AviFile::MotionJpeg;
        question.quality  = 100;
        return true;
    });
    ASSERT_TRUE(CFilterLeadTools::ExportAsAVI(shop.Name("a.avi"), &frames, nullptr, nullptr));
    // -xerror makes ffmpeg fail on a damaged frame instead of going on, and -start_number 0 gives
    // each picture the index of its frame.
    shop.Run("ffmpeg -nostdin -v error -xerror -i a.avi -start_number 0 %d.png");
    for (size_t i = 0; i < frames.size(); ++i)
        EXPECT_LE(Difference(frames[i], {shop.See(std::to_string(i) + ".png", *photo)}), 5) << i;
}

} // namespace
} // namespace TovixGDI
