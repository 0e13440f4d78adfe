#include "platform/base/ByteWriter.h"
#include "tests/oldfilters/Tools.h"
#include "tests/support/Damage.h"
#include "tests/support/Pictures.h"

namespace TovixGDI {
namespace {

class RareFormats : public WithFileFilters {
protected:
    // By its name, and by its bytes alone
    CPtr<CBitmap> Load(const std::string& name, const GUID& format) const {
        ImageInfo  image;
        const auto named = Manager().Load(shop.Name(name)), unnamed = Manager().Load(shop.Get(name), nullptr);
        if (!named || !unnamed || !Manager().GetInfo(shop.Get(name), image))
            throw std::runtime_error("not loaded: " + name);
        EXPECT_EQ(unnamed->GetContainerFormat(), format);
        EXPECT_EQ(image.format, format);
        EXPECT_EQ(CSize(image.width, image.height), named->Size());
        Show(named->GetSourceView(), "rare-" + name);
        return named;
    }
};

using HostileRareFormats = RareFormats;

// A box of an inch on a page of two
std::vector<BYTE> MakeWpg() {
    ByteWriter file;
    file.U32(0x435057FF).U32(16).U8(1).U8(0x16).U8(1).U8(0).U32(0);
    file.U8(0x0F).U8(6).U16(1).U16(2400).U16(2400).U8(1).U8(2).U8(1).U8(4);
    return file.U8(7).U8(8).U16(600).U16(600).U16(1200).U16(1200).U8(0x10).U8(0).bytes;
}

const std::string makeGem = "convert rose: -resize 75x40! -monochrome -fill white -draw 'rectangle 0,20 "
                            "75,30' -write a.pbm pbm:- | pbmtogem > a.img";

TEST_F(RareFormats, GemIsWhatNetpbmReadsAndWrites) {
    shop.Run(makeGem);
    const auto loaded = Load("a.img", FormatId::Gem);
    EXPECT_EQ(Difference(PictureOf(*loaded), {shop.See("a.pbm", *loaded)}), 0);

    ASSERT_TRUE(Manager().Save(BitmapOf(*loaded, 24).get(), shop.Name("ours.img")));
    shop.Run("gemtopnm ours.img > ours.pbm && cmp a.pbm ours.pbm");

    // Sixteen colours, with their palette; and without it those of the desktop
    LeadBitmap few = HandleOf(*photo);
    ASSERT_EQ(FixedColorResBitmap(few, nullptr, 4, ColourResFlag::OptimisedPalette), Lead::Done);
    ASSERT_TRUE(LTSaveImage(few, shop.Name("few.img"), Lead::Gem, -1, 0));
    EXPECT_EQ(Difference(PictureOf(*Load("few.img", FormatId::Gem)), few), 0);

    auto bare = shop.Get("few.img");
    bare.erase(bare.begin() + 16, bare.begin() + 2 * bare[3]);
    bare[3] = 8;
    shop.Put("bare.img", bare);
    shop.Run("gemtopnm bare.img > bare.ppm");
    EXPECT_EQ(Difference(PictureOf(*Load("bare.img", FormatId::Gem)), {shop.See("bare.ppm", *photo)}), 0);
}

TEST_F(RareFormats, ConvertersDrawThem) {
    ASSERT_TRUE(Manager().Save(photo.get(), shop.Name("photo.png")));
    shop.Run("convert photo.png PICT:a.pct && " + Plot("hpgl", "a.hgl"));
    shop.Put("a.wpg", MakeWpg());

    EXPECT_EQ(Difference(PictureOf(*Load("a.pct", FormatId::Pict)), PictureOf(*photo)), 0);
    const double ink = InkShare(*Load("a.hgl", FormatId::Hpgl));
    EXPECT_TRUE(ink > 0.005 && ink < 0.2) << ink;
    const auto box = Load("a.wpg", FormatId::Wpg);
    EXPECT_EQ(box->Size(), CSize(192, 192));
    EXPECT_NEAR(InkShare(*box), 0.25, 0.02);

    Filter::Previews previews;
    Manager().GetPreview(shop.Name("a.wpg"), previews, {40, 30});
    EXPECT_EQ(previews.at(0)->Size(), CSize(30, 30));
    CFileFilter::Imported picture;
    EXPECT_EQ(CFilterLeadTools().FileImport(shop.Name("a.hgl"), picture, nullptr, nullptr),
              FileFilterResult::Done);

    const std::string searchPath = std::getenv("PATH");
    setenv("PATH", shop.Run("printf %s $PWD").c_str(), true);
    for (const char* name : {"a.hgl", "a.pct", "a.wpg"})
        EXPECT_FALSE(Manager().Load(shop.Name(name))) << name;
    setenv("PATH", searchPath.c_str(), true);
    EXPECT_TRUE(Manager().Load(shop.Name("a.wpg")));
}

TEST_F(RareFormats, OthersAreLeftAlone) {
    shop.Run("convert rose: TGA:file; echo AC1015 and more > a.dwg");
    ImageInfo image;
    EXPECT_TRUE(Manager().GetInfo(shop.Name("file"), image) && image.format == FormatId::Targa);
    EXPECT_FALSE(Manager().ImportFilterFromGuid(FormatId::Psd)->IsFilterLeadTools());

    CFileFilter::Imported picture;
    EXPECT_TRUE(Manager().CanImport(u"a.dwg"));
    EXPECT_FALSE(Manager().Load(shop.Name("a.dwg")));
    EXPECT_EQ(CFilterLeadTools().FileImport(shop.Name("a.dwg"), picture, nullptr, nullptr),
              FileFilterResult::NotRecognised);
    EXPECT_FALSE(Manager().Save(photo.get(), shop.Name("a.fpx")));
}

TEST_F(HostileRareFormats, GemCutAndChanged) {
    const int64_t limit = TovixIMG::Codec::GetPixelLimit();
    TovixIMG::Codec::SetPixelLimit(1 << 16);
    shop.Run(makeGem);
    Lead::RawData colours;
    ASSERT_TRUE(LTSaveImage(HandleOf(*photo), colours, Lead::Gem, 4, 0));
    for (const auto& good :
         {shop.Get("a.img"), std::vector(BytesOf(colours).begin(), BytesOf(colours).end())})
        ForEachDamaged(good, 1500, [&](const std::vector<BYTE>& bad) {
            const auto loaded = Manager().Load(bad, FormatId::Gem, true, bad.size() % 2);
            EXPECT_FALSE(loaded && bad.size() < good.size()) << bad.size();
        });
    TovixIMG::Codec::SetPixelLimit(limit);
}

} // namespace
} // namespace TovixGDI
