/*
 * Builds the bitmaps the tests work on and reads their pixels back in two forms. WordsOf and
 * SetWords deal in stored values, one word per pixel, which are palette indexes for indexed
 * bitmaps; ColoursOf gives the colours as seen. Noise comes from fixed seeds, so a failure can be
 * repeated. The rest turns objects into archive bytes or XML and back, and RecordingCodecs stands
 * in for real picture codecs by remembering clones.
 */
#include "tests/bitmaps/Samples.h"

#include "platform/pixels/ColourRows.h"
#include "tests/support/Archives.h"

#include <random>

namespace TovixGDI {

std::vector<Sample> MakeSamples(int width, int height) {
    std::vector<Sample> samples;
    const auto          add =
        [&](const char* kind, CPtr<CBitmap> bitmap, Layout layout, CBitmap::Origin origin = Top) {
        // The number of samples so far serves as the seed, so each sample gets its own noise.
        // Adding a sample in the middle changes the noise of all that follow.
        const int depth = Describe(layout).bitsPerPixel;
        EXPECT_TRUE(bitmap->Create(width, height, depth, GetColourOrder(layout), origin));
        FillWithNoise(*bitmap, unsigned(samples.size()));
        samples.push_back(
            {kind + (" layout " + std::to_string(int(layout))) + (origin ? " upwards" : ""), bitmap});
        return bitmap;
    };

    // The loop relies on the numbering of the enum: a layout numbered after GreyA32 would not be
    // covered.
    for (int number = 1; number <= int(Layout::GreyA32); ++number) {
        const Layout                  layout = Layout(number);
        const TovixPixels::LayoutInfo info   = Describe(layout);
        if (layout == Layout::Cmyk32A8)
            continue;
        for (const auto origin : {Top, Bottom})
            add("main", MakePtr<CLtBitmap>(), layout, origin);
        if (layout != Layout::Pal8)
            add("memory", MakePtr<CMemoryBitmap>(), layout);
        if (info.model == TovixPixels::Model::Grey)
            add("mono", MakePtr<CMonoBitmap>(), layout);
        if (IsInk(layout))
            add("inks", MakePtr<CCMYKBitmap>(), layout);
    }
    // The second fill goes into the bitmap that GetAlpha returns; the colours already have their
    // noise from add.
    for (const Layout layout : {Layout::Cmyk32, Layout::Bgr24})
        FillWithNoise(*add("with plane", MakePtr<CMemoryBitmapAlpha>(), layout)->GetAlpha(true), 99);
    for (const Layout layout : {Layout::Pal1, Layout::Pal8, Layout::Rgb16, Layout::Bgr24, Layout::Bgr32})
        add("dib", MakePtr<CDib>(), layout, Bottom);
    add("disposable", MakePtr<CLtBitmapDisposable>(), Layout::Bgr24);
    return samples;
}

void FillWithNoise(const CBitmap& bitmap, unsigned seed) {
    std::mt19937_64 random(seed);
    Words           words(size_t(bitmap.Width()) * bitmap.Height());
    // Keeps the highest bits of each random number, as many as a pixel has: a shift by 63 leaves 0
    // or 1 for 1 bit, a shift by 40 leaves 24 bits. A depth of 0 would shift by 64, which is
    // undefined.
    for (uint64_t& word : words)
        word = random() >> (64 - bitmap.GetBitsPerPixel());
    SetWords(bitmap, words);
}

Words WordsOf(const CBitmap& bitmap) {
    const TovixPixels::View view = *bitmap.GetHBITMAP();
    Words                   words(size_t(view.width) * view.height);
    for (int y = 0; y < view.height; ++y)
        TovixPixels::GetStoredRows(view.layout).read(view, 0, y, view.width, &words[y * view.width]);
    return words;
}

void SetWords(const CBitmap& bitmap, const Words& words) {
    const TovixPixels::View view = *bitmap.GetHBITMAP();
    // A wrong count ends only this function, not the calling test. MakeLt and MakeIndexed would
    // then still return their bitmap, with no words written to it.
    ASSERT_EQ(words.size(), size_t(view.width) * view.height);
    for (int y = 0; y < view.height; ++y)
        TovixPixels::GetStoredRows(view.layout).write(view, 0, y, view.width, &words[y * view.width]);
}

// Red is the lowest byte, as in a COLORREF, and alpha the highest. Palettes are already looked up,
// and a pixel of a transparent colour has alpha 0, so bitmaps of different layouts can be
// compared.
std::vector<DWORD> ColoursOf(const CBitmap& bitmap) {
    const TovixPixels::View view = bitmap.GetSourceView();
    std::vector<DWORD>      colours(size_t(view.width) * view.height);
    for (int y = 0; y < view.height; ++y)
        TovixPixels::ReadAsSeen(view, 0, y, view.width, &colours[y * view.width]);
    return colours;
}

CPtr<CLtBitmap> MakeLt(int width, int height, int depth, const Words& words, CBitmap::Order order,
                       CBitmap::Origin origin) {
    const auto bitmap = MakePtr<CLtBitmap>();
    EXPECT_TRUE(bitmap->CreateNoFill(width, height, depth, order, origin));
    SetWords(*bitmap, words);
    return bitmap;
}

CPtr<CLtBitmap> MakeIndexed(int width, int height, int depth, const std::vector<COLORREF>& palette,
                            const Words& words) {
    // A COLORREF has red in its lowest byte and an RGBQUAD starts with blue, so the entries are
    // converted one by one. The palette may be shorter than the depth allows, so the words should
    // stay below its size.
    std::vector<RGBQUAD> table;
    for (const COLORREF colour : palette)
        table.push_back(TovixPixels::ToQuad(colour));
    const auto bitmap = MakePtr<CLtBitmap>();
    EXPECT_TRUE(bitmap->CreateNoFill(width, height, depth, table.data(), int(table.size()), Bgr, Top));
    SetWords(*bitmap, words);
    return bitmap;
}

std::vector<BYTE> Store(const CObject& object) {
    return test::Archived([&](CArchive& archive) { archive.WriteObject(&object); });
}

std::string ToXml(const IPropHandler& object) {
    const auto session = TCClassPropertySession::Create();
    EXPECT_TRUE(object.GetProperties(session->CreateProperty("document")));
    return session->WriteProperties("document");
}

bool FromXml(IPropHandler& object, const std::string& xml) {
    // The name must match the one in ToXml. If the text cannot be read, the object is left
    // untouched.
    const auto session = TCClassPropertySession::Create();
    return session->ReadProperties("document", xml) &&
           object.SetProperties(session->GetFork("document", true));
}

CPtr<CBitmap> RecordingCodecs::Load(std::span<const BYTE> file, const GUID&, int) const {
    // The size is checked first, so an empty file is never indexed. The caller gets a clone and
    // can change it without altering the record.
    return file.size() == 1 && file[0] < saved.size() ? saved[file[0]]->Clone() : nullptr;
}

CPtr<Kernel::RefRawData> RecordingCodecs::Save(const CBitmap& bitmap, const GUID& format, int compression,
                                               int) const {
    if (format == refused)
        return nullptr;
    // A refused format has returned by now, so it appears neither in the requests nor among the
    // saved bitmaps.
    requests.emplace_back(format, compression);
    saved.push_back(bitmap.Clone());
    // The file is the index of the clone just added: 0 for the first save, 1 for the second. One
    // byte is enough for 256 saves; the next would wrap to 0 and load the first bitmap.
    return MakePtr<Kernel::RefRawData>(std::vector{BYTE(saved.size() - 1)});
}

} // namespace TovixGDI
