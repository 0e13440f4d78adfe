/*
 * Tests the reading and writing of SWF movies and of the bitmaps, sounds and videos that go into
 * them. Some tests write a movie built from drafts and read it back; others assemble tags bit by
 * bit, as other programs may write them, and check what the reader makes of them. Sample,
 * FieldFile, Wave and Tone supply the input, and the test of damaged files uses the first three
 * again. The order of the bit writer's calls is the file format itself, so a field moved or
 * resized shifts all that follows it.
 */
#include "platform/base/ByteWriter.h"
#include "platform/base/Text.h"
#include "platform/common/Compress.h"
#include "platform/geometry/Cubic.h"
#include "platform/swf/Bits.h"
#include "platform/swf/Drafts.h"
#include "platform/swf/Import.h"
#include "platform/swf/Pixels.h"
#include "platform/swf/Reader.h"
#include "platform/swf/Sound.h"
#include "platform/swf/Tags.h"
#include "platform/swf/Video.h"
#include "platform/swf/Writer.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"

#include <gtest/gtest.h>

#include <numbers>

using namespace TovixSWF;
using namespace std::string_view_literals;

namespace {

Bytes Fixture(const std::string& name) { return test::ReadFile(test::Fixture("swf/fixtures/" + name)); }

// Stereo, 8 bits, 8000 Hz: the left rises, the right is silent.
Bytes Wave() {
    // The header is an awkward one. The RIFF size is 0, an unknown chunk of one byte needs a pad
    // byte after it, and the data chunk claims 0xFFFFFFFF bytes although only 12 follow, which are
    // 6 stereo frames. In 8 bits 0x80 is silence, and the left channel climbs by 0x10 a frame.
    constexpr char file[] =
        "RIFF\0\0\0\0WAVEodd \1\0\0\0x\0fmt \x10\0\0\0\1\0\2\0\x40\x1F\0\0\0\0\0\0\2\0\x08\0"
        "data\xFF\xFF\xFF\xFF\x80\x80\x90\x80\xA0\x80\xB0\x80\xC0\x80\xD0\x80";
    // The literal's own terminating null is not part of the file.
    return {file, file + sizeof file - 1};
}

// Mono, 16 bits, a quarter of a second
Bytes Tone(int rate, int hertz, double loud) {
    // The sv suffix keeps the nulls inside the literals, where a plain char pointer would stop at
    // the first. The rate and the bytes per second go between the two parts.
    const std::string_view riff = "RIFF\0\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0"sv, end = "\2\0\x10\0data"sv;
    ByteWriter             out;
    for (const char c : riff)
        out.U8(BYTE(c));
    out.U32(rate).U32(2 * rate);
    for (const char c : end)
        out.U8(BYTE(c));
    // The size in bytes, two for each sample: at 8000 Hz there are 2000 samples and 4000 bytes.
    out.U32(rate / 4 * 2);
    for (int i = 0; i < rate / 4; ++i)
        out.U16(int(loud * std::sin(2 * std::numbers::pi * hertz / rate * i)));
    return out.bytes;
}

// The order is blue, green, red, alpha. The second pixel has alpha 51, a fifth of 255, and only
// levels of 0 and 255, so it survives being multiplied by alpha and divided again without
// rounding: 255 becomes 51 and then 255.
const Pixels twoPixels{{2, 1}, {10, 20, 30, 255, 255, 0, 255, 51}};

// A button of a sprite of a shape with a bitmap
Movie Sample() {
    // The characters refer to each other by number: the button 4 shows the sprite 3, which places
    // the shape 2, whose fill is the bitmap 1. The import test walks this chain, so a change here
    // must be followed there.
    Movie movie;
    movie.stage         = {0, 0, 2000, 1000};
    movie.characters[1] = Pack(twoPixels);
    ShapeDraft shape;
    shape.fill.emplace().kind = Fill::Picture;
    shape.fill->bitmap        = 1;
    shape.line                = Line{40, {1, 2, 3, 4}};
    shape.CubicTo({{0, 0}, {900, 0}, {-300, 700}, {600, 700}});
    // An edge in the file has at most 17 signed bits, so it reaches no further than 65,535 twips.
    // This one spans 399,400 and takes at least seven edges.
    shape.LineTo({400'000, -5});
    movie.characters[2] = std::move(shape).Finish();
    TimelineDraft sprite, main;
    sprite.At(sprite.Put(2, 1)).scripts = {{1 << ClipKeyPress | 1 << ClipLoad, 'a', {7, 0}}};
    movie.characters[3]                 = std::move(sprite).Finish(true);
    movie.characters[4] =
        Button{{{Button::Up, 3, 1, {}, {}}}, {{1 << ButtonDragOver, 0, {6, 0}}, {1, 0, {7, 0}}}};
    main.At(main.Put(4, 1)).name = "button";
    movie.timeline               = std::move(main).Finish(true);
    return movie;
}

TEST(MovieFormat, LongEdgesAreSplitAndCubicsStayWithinATwip) {
    const Movie movie = Read(Write(Sample()).value()).value();
    ASSERT_FALSE(movie.damaged);
    const std::vector<TovixSWF::Run>& runs = movie.Find<Shape>(2)->layers.at(0).runs;
    // The draft leaves the outline open. The first run is what was drawn; the second leads back to
    // the start, because a fill needs a closed outline, and has no line style.
    ASSERT_EQ(runs.size(), 2u);
    EXPECT_EQ(runs[0].edges.back().to, CPoint(400'000, -5));
    EXPECT_EQ(runs[1].edges.back().to, CPoint(0, 0));
    EXPECT_EQ(runs[1].line, 0); // the side that only closes the fill

    const T2DCubic cubic({{0, 0}, {900, 0}, {-300, 700}, {600, 700}});
    CPoint         from;
    for (const Edge& edge : runs[0].edges) {
        // Mixing three times by 0.25 gives the quadratic curve's point at a quarter of its way, as
        // de Casteljau's method does.
        const T2DDblPoint at      = PointBetween(PointBetween(from, edge.control, 0.25),
                                                 PointBetween(edge.control, edge.to, 0.25), 0.25);
        double            nearest = 1e9;
        // The cubic is searched in 10,000 steps. Its speed is at most about 4168 twips per unit of
        // t, so a step moves by no more than 0.42 twips, which is fine enough for a limit of one.
        for (double t = 0; t <= 1; t += 1e-4)
            nearest = std::min(nearest, cubic.At(t).Distance(at));
        // Straight edges pass at once, since they belong to the long line and not to the cubic.
        EXPECT_TRUE(!edge.curved || nearest <= 1) << nearest;
        from = edge.to;
    }
}

TEST(MovieFormat, AnImportKeepsItsReferencesUnderNewNumbers) {
    Movie outer;
    int   next           = 500;
    // Import advances next for each character it numbers. The four characters of the sample take
    // it from 500 to 504, while the main timeline becomes a sprite under the number that is chosen
    // here, 20.
    outer.characters[20] = Import(Write(Sample()).value(), next).value();
    outer.exports["it"]  = 20;
    EXPECT_EQ(next, 504);

    const Movie movie  = Read(Write(outer).value()).value();
    // The first change in a sprite's first frame must be a placement; at and std::get throw if it
    // isn't, which fails the test.
    const auto  placed = [&](int sprite) {
        return std::get<Place>(movie.Find<Sprite>(sprite)->frames.at(0).changes.at(0));
    };
    // From here the old chain is followed through the new numbers: sprite 20, button, inner
    // sprite, shape, bitmap. A reference that had kept its old number would lead to nothing.
    const Button& button = *movie.Find<Button>(*placed(20).id);
    const Place   shape  = placed(button.parts.at(0).id);
    EXPECT_EQ(button.scripts.at(0).events, 1u << ButtonDragOver);
    EXPECT_EQ(shape.scripts.at(0).key, 'a');
    const Bitmap& bitmap = *movie.Find<Bitmap>(movie.Find<Shape>(*shape.id)->layers[0].fills.at(0).bitmap);
    // The second argument limits the pixels. The bitmap has two, so a limit of 2 lets it through
    // and a limit of 1 gives no result.
    EXPECT_EQ(Unpack(bitmap, 2).value().bgra, twoPixels.bgra);
    EXPECT_FALSE(Unpack(bitmap, 1));
}

TEST(MovieFormat, GradientLinesAndPlacementsOfOtherWriters) {
    Bytes      file = {'F', 'W', 'S', 8, 0, 1, 0, 0}, shape, place;
    // The low four bits of 0x12 give the number of stops, 2. Each stop is a position, here 0 and
    // 255, followed by a colour with alpha.
    const auto ramp = [](BitWriter& out) {
        return out.U8(Fill::Linear)
            .Matrix({})
            .U8(0x12)
            .U8(0)
            .Rgb({1, 2, 3}, true)
            .U8(255)
            .Rgb({4, 5, 6}, true);
    };
    BitWriter(file).Rect({0, 0, 200, 200}).U16(0).U16(1);
    // Of two background tags the first one counts, so the result must be red and not blue.
    AppendTag(file, Tag::Background, Bytes{255, 0, 0});
    AppendTag(file, Tag::Background, Bytes{0, 0, 255});
    BitWriter line(shape);
    line.U16(1).Rect({}).Rect({}).U8(0).U8(0);                   // no fills
    line.U8(1).U16(20).U8(0x08).U8(0), ramp(line).U8(0x01);      // a line that has one
    line.Bits(8, 6).Bits(1, 1).Bits(0x34, 6).Bits(20, 3).U16(0); // one edge
    AppendTag(file, Tag::Shape4, shape);
    // Named, under a blur, multiplied, cached, hidden, with a backdrop
    BitWriter(place).U8(PlaceId | PlaceName).U8(0x67).U16(3).U16(1).String("it").U8(1).U8(1);
    // The blur's two radii and its passes take nine bytes before the blend mode. A reader that
    // skipped the wrong number would get the mode and the visibility wrong, so the checks on these
    // also cover the filter's length.
    BitWriter(place).U32(0).U32(0).U8(0).U8(int(Blend::Multiply)).U8(1).U8(0).U32(0);
    AppendTag(file, Tag::Place3, place);
    AppendTag(file, Tag::ShowFrame, {});

    const Movie movie = Read(file).value();
    EXPECT_EQ(movie.background, (Colour{255, 0, 0}));
    const Fill& fill = movie.Find<Shape>(1)->layers.at(0).lines.at(0).fill.value();
    EXPECT_TRUE(fill.linear && fill.stops.at(1).colour == (Colour{4, 5, 6}));
    const Place& it = std::get<Place>(movie.timeline.frames.at(0).changes.at(0));
    EXPECT_EQ(std::tuple(it.name, it.blend, it.visible, movie.blends),
              std::tuple("it", Blend::Multiply, false, true));
}

// The start shape is a straight edge and the end shape a curve, and they start at different
// points. To mix them, the straight edge has to be treated as a curve with its control point in
// the middle.
TEST(MovieFormat, ShapeTweensMixEdgesInTheirOrder) {
    Bytes     file = {'F', 'W', 'S', 8, 0, 1, 0, 0}, body;
    BitWriter tween(body);
    // The zero after the two bounds is the field for the offset of the end edges. It doesn't point
    // at them, so the test passes only if they are found by reading through the start edges.
    tween.U16(1).Rect({0, 0, 100, 100}).Rect({0, 0, 300, 100}).U32(0);
    tween.U8(1).U8(0).Rgb({200, 0, 0}, true).Rgb({0, 100, 0}, true).U8(0); // a fill, no lines
    tween.U8(0x10).Bits(4, 6).Bits(1, 1);                                  // fill 1
    // The low four bits of 0x36 are 6, and the format adds 2, so each coordinate takes 8 bits.
    // That holds signed values up to 127, enough for 100.
    tween.Bits(0x36, 6).Bits(1, 1).Bits(100, 8).Bits(100, 8).Bits(0, 6);   // straight, to (100, 100)
    tween.U8(0).Bits(1, 6).Bits(8, 5).Bits(100, 8).Bits(0, 8);             // from (100, 0)
    // All points are relative to the one before. From (100, 0) the control point is (150, 100) and
    // the end (200, 100).
    tween.Bits(0x26, 6).Bits(50, 8).Bits(100, 8).Bits(50, 8).Bits(0, 8).Bits(0, 6).Align();
    BitWriter(file).Rect({0, 0, 200, 200}).U16(0).U16(1);
    AppendTag(file, Tag::ShapeTween1, body);

    const Movie movie = Read(file).value();
    ASSERT_TRUE(movie.Find<ShapeTween>(1));
    // Halfway, each value is the mean of both shapes. The right bound goes from 100 to 300 and
    // gives 200; red goes from 200 to 0 and gives 100. The control points (50, 50) and (150, 100)
    // give (100, 75).
    const Shape half = movie.Find<ShapeTween>(1)->At(ShapeTween::LastRatio / 2 + 1);
    EXPECT_EQ(half.bounds, CRect(0, 0, 200, 100));
    const ShapeLayer& layer = half.layers.at(0);
    EXPECT_EQ(layer.fills.at(0).colour, (Colour{100, 50, 0}));
    const TovixSWF::Run& run = layer.runs.at(0);
    EXPECT_EQ(std::tuple(run.fill1, run.from, run.edges.at(0).control, run.edges[0].to),
              std::tuple(1, CPoint(50, 0), CPoint(100, 75), CPoint(150, 100)));
}

Bytes FieldFile() {
    Bytes     file = {'F', 'W', 'S', 8, 0, 1, 0, 0}, face, field;
    BitWriter font(face);
    // The flags 0x85 are 0x80 for the layout, 0x04 for wide codes and 0x01 for bold. The name's
    // length of 2 includes a null, which must not end up in the name.
    font.U16(1).U16(0x85).U8(2).U8('A').U8(0).U16(1); // bold, with wide codes and a layout; a glyph
    // Offsets count from the start of their own table. Two of 16 bits take 4 bytes, so the glyph
    // is at 4; it has 2 bytes, so the codes are at 6.
    font.U16(4).U16(6).U8(0x10).U8(0).U16(0x20AC);    // without edges; the euro
    // Ascent, descent, leading and the one advance. The layout ends there, without the glyph
    // bounds and the kerning that the format has next, and the font must still be read.
    font.U16(900).U16(200).U16(0).U16(512);
    BitWriter text(field);
    // In 0x2AC5 the low byte C5 announces text, wrapping, a colour and a font, and the high byte
    // 2A a layout, a border and markup. The bit for a password is clear, hence secret is false.
    text.U16(2).Rect({0, 0, 100, 100}).U16(0x2AC5).U16(1).U16(240).Rgb({1, 2, 3, 4}, true);
    text.U8(2).U16(5).U16(6).U16(-7).U16(-8).String("v").String("<b>x</b>");
    BitWriter(file).Rect({0, 0, 200, 200}).U16(0).U16(1);
    AppendTag(file, Tag::Font2, face);
    AppendTag(file, Tag::EditText, field);
    return file;
}

TEST(MovieFormat, FieldsAndTheFontsThatTheyNeed) {
    const Movie movie = Read(FieldFile()).value();
    ASSERT_TRUE(movie.Find<Font>(1) && movie.Find<TextField>(2));
    const Font& read = *movie.Find<Font>(1);
    EXPECT_EQ(std::tuple(read.name, read.bold, read.italic, read.ascent, read.descent),
              std::tuple("A", true, false, 900, 200));
    EXPECT_EQ(read.codes, (std::map<char16_t, int>{{u'\u20AC', 0}}));
    EXPECT_EQ(read.advances, std::vector<int>{512});
    const TextField& shown = *movie.Find<TextField>(2);
    EXPECT_EQ(std::tuple(shown.font, shown.height, shown.look.colour, shown.align, shown.leftMargin,
                         shown.indent, shown.leading),
              std::tuple(1, 240, Colour{1, 2, 3, 4}, TextField::Centre, 5, -7, -8));
    EXPECT_EQ(std::tuple(shown.look.wraps, shown.markup, shown.look.border.has_value(), shown.secret,
                         shown.variable, shown.text),
              std::tuple(true, true, true, false, "v", "<b>x</b>"));
}

TEST(MovieFormat, BitmapsOfOtherWriters) {
    // Two colours in RGB, then the rows, each padded to four bytes. The first pixel has index 1
    // and so the colour 1, 2, 3, which comes out as 3, 2, 1 in BGRA; the second has index 0.
    const Bytes palette  = {9, 8, 7, 1, 2, 3, /* rows */ 1, 0, 0, 0, 0, 0, 0, 0},
                fiveBits = {0x7C, 0x1F, 0, 0};
    EXPECT_EQ(Unpack({Bitmap::Palette, false, {1, 2}, 2, Deflate(palette), {}}, 9).value().bgra,
              (Bytes{3, 2, 1, 255, 7, 8, 9, 255}));
    // The 16 bits 0x7C1F, highest byte first, hold red 31, green 0 and blue 31. Five full bits
    // must become 255, not 248.
    EXPECT_EQ(Unpack({Bitmap::Rgb15, false, {1, 1}, 0, Deflate(fiveBits), {}}, 9).value().bgra,
              (Bytes{255, 0, 255, 255}));

    const test::TempFolder folder;
    ASSERT_EQ(test::Run("convert -size 2x1 xc:gray25 " + folder.Path("a.jpg")).status, 0);
    Bytes jpeg = test::ReadFile(folder.Path("a.jpg"));
    // Puts an end marker and a second start marker in front of the picture. A decoder that stopped
    // at the first end marker would find no image.
    jpeg.insert(jpeg.begin(), {0xFF, 0xD9, 0xFF, 0xD8});
    // The JPEG holds colours already multiplied by alpha. Grey 64 under alpha 128 is 64 * 255 /
    // 128, about 128, once divided. The division doubles the JPEG's error too, hence the tolerance
    // of 4 instead of 2.
    const Bytes seen = Unpack({Bitmap::Jpeg, true, {}, 0, jpeg, Deflate(Bytes{255, 128})}, 9).value().bgra;
    EXPECT_NEAR(seen.at(0), 64, 2);
    EXPECT_NEAR(seen.at(4), 128, 4);
    EXPECT_EQ(seen.at(7), 128);
}

TEST(MovieFormat, SoundsAndVideos) {
    const Sound wave = ReadSound(Wave()).value();
    // 8000 Hz becomes 11025 Hz, the rate with index 1, and 6 frames become 6 * 11025 / 8000 =
    // 8.27, so 8.
    EXPECT_EQ(std::tuple(wave.rate, wave.stereo, wave.samples), std::tuple(1, true, 8u));
    // Byte 16 is the left sample of frame 4, at four bytes a frame. That frame lies at 2.9 source
    // frames, and each of these adds 0x10 * 256 = 4096, so about 11,889 is expected.
    EXPECT_NEAR(wave.data.at(16) | wave.data.at(17) << 8, 4 * 4096 * 8000 / 11025.0, 300);
    const Sound tone = ReadSound(Fixture("tone.mp3")).value();
    EXPECT_NEAR(tone.samples * 1000.0 / Sound::Rates[tone.rate], 540, 40);

    Bytes file = Fixture("bars.flv");
    for (int pass = 0; pass < 2; ++pass) {
        const Video video = ReadVideo(file).value();
        EXPECT_EQ(std::tuple(video.size, video.rate, video.packets.size()),
                  std::tuple(CSize(64, 48), 10.0, 5u));
        // Changes the type of the first tag, which follows the 9-byte header and a 4-byte size. In
        // the second pass the picture size and the rate must come from the packets alone.
        file[13] = 8; // now without its data tag
    }
    // Each reader must refuse a file of another kind instead of making something of it.
    EXPECT_FALSE(ReadSound(file) || ReadVideo(Wave()) || Read(file));
    EXPECT_FALSE(ReadVideo(file).value().isCut);
    // A file that ends early still gives a video, with isCut set.
    file.resize(file.size() * 3 / 4);
    EXPECT_TRUE(ReadVideo(file).value().isCut);
}

// Recorders and telephones have rates that movies lack.
TEST(MovieFormat, SoundsOfAnyRateKeepTheirTones) {
    constexpr double loud = 12000;
    struct Case {
        int    rate, tone, kept; // Hz
        double level;
    };
    // A sound gets the next movie rate that isn't below its own, or 44,100 if there is none. A
    // tone above half the new rate can't be represented and has to vanish: 23,500 lies above
    // 22,050, so the expected level is 0 and not a false lower tone.
    for (const auto& [rate, tone, kept, level] : {Case{8000, 3000, 11025, loud},
                                                  {12000, 4500, 22050, loud},
                                                  {16000, 6000, 22050, loud},
                                                  {22050, 9000, 22050, loud},
                                                  {32000, 12000, 44100, loud},
                                                  {48000, 18000, 44100, loud},
                                                  {48000, 23500, 44100, 0},
                                                  {96000, 1000, 44100, loud},
                                                  {96000, 40000, 44100, 0}}) {
        SCOPED_TRACE(testing::Message() << rate << " " << tone);
        const Sound sound = ReadSound(Tone(rate, tone, loud)).value();
        EXPECT_EQ(Sound::Rates[sound.rate], kept);
        EXPECT_NEAR(sound.samples * 1000.0 / kept, 250, 1);

        // How much of the tone is in it, and what else
        double cosine = 0, sine = 0, power = 0;
        int    count = 0;
        // Only the second quarter of the samples is measured, away from both ends, where
        // resampling has no neighbours to work with.
        for (size_t i = sound.samples / 4; i < sound.samples / 2; ++i, ++count) {
            const double value = int16_t(sound.data[2 * i] | sound.data[2 * i + 1] << 8),
                         angle = 2 * std::numbers::pi * tone / kept * i;
            cosine += 2 * value * std::cos(angle);
            sine += 2 * value * std::sin(angle);
            power += 2 * value * value;
        }
        // Correlating with a cosine and a sine finds the tone's amplitude whatever its phase. The
        // power gives the amplitude of everything together, so when both are within 240 of 12,000
        // there is hardly anything but the tone.
        const double found = std::hypot(cosine, sine) / count;
        EXPECT_NEAR(std::sqrt(power / count), level, loud / 50);
        // For a level of 0 the line above already demands silence, so nothing is compared here.
        EXPECT_NEAR(level ? found : 0, level, loud / 50);
    }
}

TEST(MovieFormat, ALoopDoesNotStartASoundOverItself) {
    Movie movie;
    // Compressed, the record's bytes could not be found in the file.
    movie.compressed = false;
    movie.characters.emplace(1, ReadSound(Wave()).value());
    movie.timeline.frames.emplace_back().sounds = {1};
    const Bytes file                            = Write(movie).value();
    // The head holds the tag's type 15 times 64 plus the length 3, which is 0x03C3, with the low
    // byte first.
    const BYTE  start[] = {0xC3, 0x03, 1, 0, 0x10}; // the record's head, the sound, "unless it plays"
    EXPECT_FALSE(std::ranges::search(file, start).empty());
}

TEST(MovieFormat, HostileFilesAreReadWithinBounds) {
    Movie sample = Sample();
    for (const bool compressed : {false, true}) {
        sample.compressed = compressed;
        const Bytes good  = Write(sample).value();
        test::ForEachDamaged(good, 3000, [&](const Bytes& file) {
            int        next     = 1;
            const bool imported = Import(file, next).has_value();
            // An import may succeed only if at most 8 bytes are gone from the end; a shorter file
            // has to be refused.
            EXPECT_TRUE(!imported || file.size() + 8 >= good.size());
            const Movie movie = Read(file).value_or(Movie());
            // The limit on pixels keeps a damaged size field from asking for a huge buffer.
            if (const Bitmap* bitmap = movie.Find<Bitmap>(1))
                Unpack(*bitmap, 1 << 20);
        });
    }
    test::ForEachDamaged(FieldFile(), 1000, [](const Bytes& file) { Read(file); });
    for (const Bytes& good : {Wave(), Fixture("tone.mp3"), Fixture("bars.flv")})
        test::ForEachDamaged(good, 1000, [](const Bytes& file) {
            // The output is bounded by the file's real size and not by the lengths that it claims,
            // such as the 0xFFFFFFFF in Wave.
            EXPECT_LE(ReadSound(file).value_or(Sound()).data.size(), 12 * file.size());
            // A packet in the file takes 11 bytes of header, 4 of trailing size and at least one
            // of data, so 16 bytes can hold no more than one.
            EXPECT_LE(ReadVideo(file).value_or(Video()).packets.size(), file.size() / 16);
        });
}

} // namespace
