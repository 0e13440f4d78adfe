// An embedded picture's bytes are never lost.

#include "TovixGDI/Metafiles.h"
#include "TovixGDI/RenderContexts.h"
#include "TovixGDI/RenderTargets.h"
#include "platform/codecs/Codec.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Dib.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/ColourProfile.h"
#include "tests/support/Damage.h"
#include "tests/support/Profiles.h"
#include "tests/support/Studio.h"

#include <sys/resource.h>

#include <csignal>

namespace test {
namespace {

using Life = Studio;

// A kind of the host's, which leaves the keeping to the library, and frees what it had before it reads anew
struct Chart : DocResource {
    TOVIX_CLASS(Chart)
    bool LoadResourceFromBuffer(Bytes file, tagImportInfo*) override {
        // What the resource had is let go before the new bytes are copied, so the caller must keep
        // `file` alive apart from it. Handing in a view of the resource's own data would leave
        // this reading freed memory.
        FreeResource();
        read.assign(file.begin(), file.end());
        return true;
    }
    // Reports success but reads nothing. Bytes reach `read` only through LoadResourceFromBuffer,
    // so a test that finds them there knows that the library passed them on.
    bool LoadResource(tagImportInfo*) override { return true; }

    std::vector<BYTE> read;
};
TOVIX_CLASS_IMPL(Chart, &DocResource::classInfo, 1)

struct NoDecodes {
    // With a limit of one pixel the pictures used here can't be decoded, which shows whether an
    // operation gets by on the stored bytes alone.
    NoDecodes() { TovixIMG::Codec::SetPixelLimit(1); }
    ~NoDecodes() { TovixIMG::Codec::SetPixelLimit(limit); }

    // Member initialisers run before the constructor's body, so this holds the limit from before
    // it was set to 1.
    int64_t limit = TovixIMG::Codec::GetPixelLimit();
};

// Reduced copies are kept of pixels that nobody else has.
TEST_F(Life, WhatAHostWritesIntoAPictureShowsWhereItIsReduced) {
    PutPhoto("photo.png", 800, 600);
    const Resource picture = Import("photo.png", true);
    ASSERT_TRUE(picture);
    const auto drawOnBoth = [&] {
        CBitmapRC context;
        context.Create(CSize(100, 75), CBitmapRC::Depth32);
        context.SetResampleFilter(FilterType::Lanczos3);
        context.DrawBitmapResource(picture.get(), {0, 0, 100, 75});
        BitmapRenderTarget target;
        target.Create(CSize(100, 75), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        target.DrawBitmapResource(picture.get(), {0, 0, 100, 75}, nullptr,
                                  RenderTargetBitmapQuality::Bilinear);
        // The mask drops the top byte, so that the two ways of drawing are compared by colour
        // alone.
        return std::pair(context.GetBitmap()->GetColAtPixel(50, 40) & 0xFFFFFF,
                         target.GetBitmap()->GetColAtPixel(50, 40) & 0xFFFFFF);
    };
    // Besides comparing two drawings, this gives reduced copies a chance to be made before the
    // pixels change below.
    EXPECT_EQ(drawOnBoth(), drawOnBoth());
    const auto pixels = picture->GetBitmap(true);
    for (const int depth : {24, 32}) { // the second has other pixels
        pixels->SetColourDepth(depth);
        for (const DWORD grey : {0x000000u, 0xFFFFFFu}) {
            // The host writes straight into the bitmap it was given, without telling the picture.
            // A reduced copy from an earlier round would show the former grey. A uniform colour
            // comes through each resampling filter unchanged, so the values can be compared
            // exactly.
            pixels->Clear(grey);
            EXPECT_EQ(drawOnBoth(), std::pair(grey, grey));
        }
    }
}

TEST_F(Life, APictureSurvivesDisposalAFailedDecodeSavingAndOpening) {
    const Setting unloads(BitmapResource::s_bSupportMicroCache, true);
    PutPhoto("photo.png", 400, 300);
    Run("convert photo.png -quality 100 a.jpg; convert photo.png -colorspace gray grey.jpg;"
        "convert photo.png -alpha set -channel A -fx i/w b.png; convert photo.png -colorspace cmyk c.tif");

    for (const bool withCloakroom : {false, true})
        for (const std::string name : {"a.jpg", "grey.jpg", "b.png", "c.tif", "attached"}) {
            SCOPED_TRACE(name + (withCloakroom ? " in a cloakroom" : ""));
            document.SetCloakroom(withCloakroom ? new TCCloakroom(Name("")) : nullptr);
            const bool     attached = name == "attached";
            const Resource picture  = attached ? MakePtr<BitmapResource>(&document) : Import(name, true);
            ASSERT_TRUE(picture);
            if (attached) {
                picture->Attach(Photo(400, 300).get(), false);
                // Attached pixels have no bytes behind them yet, so they are the only copy and may
                // not be dropped. Unloading has to produce the bytes first, and from then on the
                // picture can be disposed of like the others.
                EXPECT_FALSE(picture->CanDispose(true));
                picture->Unload();
            }
            const std::vector<BYTE> file  = attached ? BytesOf(*picture) : Get(name);
            const auto              first = Draw(*picture);
            // Makes sure the reference drawing is not blank. Otherwise the comparisons below would
            // also pass for a picture that fails to show.
            EXPECT_GT(Distance(first, Draw(BitmapResource())), 100);

            ASSERT_TRUE(picture->CanDispose(true));
            picture->Dispose(true);
            EXPECT_EQ(picture->Measure(), 0u);
            {
                // The picture is saved while it can't be decoded, so what goes into the document
                // has to be the kept bytes and not a new encoding. The placeholder size of 1x1
                // must not find its way into the document either, as the original size is checked
                // after opening.
                const NoDecodes refusing;
                EXPECT_FALSE(picture->GetBitmap(true));
                EXPECT_EQ(picture->GetSize(), CSize(1, 1));
                Save({picture});
            }
            Put("wanted", file);
            Run("unzip -p doc.zip 'data/1.*' | cmp - wanted");

            const Resource opened = Open().at(0);
            EXPECT_FALSE(opened->IsAllocated());
            EXPECT_EQ(opened->GetOriginalSize(), CSize(400, 300));
            // Without a cloakroom, bytes count as held memory from 65,536 on. Smaller files
            // measure 0, and so does a file of any size here once there is a cloakroom.
            EXPECT_EQ(opened->Measure() == 0, withCloakroom || file.size() < 65536);
            EXPECT_EQ(Distance(Draw(*opened), first), 0);

            const auto archived =
                Unarchive<BitmapResource>(Archived([&](CArchive& out) { out.WriteObject(opened.get()); }));
            // Reading from an archive allocates the picture at once, unlike opening a document,
            // where it stays unallocated until needed.
            EXPECT_TRUE(archived->IsAllocated());
            EXPECT_EQ(BytesOf(*archived), file);
            EXPECT_EQ(Distance(Draw(*archived), first), 0);
        }
}

TEST_F(Life, PixelsWithoutBytesAreWrittenInAFormatThatHoldsThem) {
    // Each bitmap names a container that won't do for it: JPEG has no alpha, PNG has no inks, and
    // PSD is not written. The named format is therefore only a wish, and the expected ones are PNG
    // for the first two and TIFF for the inks.
    const auto faded = Photo(40, 30, 32), unwritable = Photo(40, 30);
    faded->SetAlphaToValue(100);
    faded->SetTransparent(true);
    faded->SetContainerFormat(FormatId::Jpeg);
    unwritable->SetContainerFormat(FormatId::Psd);
    const auto inks = MakePtr<CCMYKBitmap>(40, 30, 32);
    Kernel::CopyPixels(*inks, Noise(TovixPixels::Layout::Cmyk32, 40, 30));
    inks->SetContainerFormat(FormatId::Png);

    for (const CPtr<CBitmap>& bitmap : std::initializer_list<CPtr<CBitmap>>{faded, unwritable, inks}) {
        const auto picture = MakePtr<BitmapResource>();
        picture->Attach(bitmap.get(), false);
        EXPECT_EQ(Distance(Reopened(picture)->GetBitmap(true), bitmap), 0);
        EXPECT_EQ(Distance(Unarchive<BitmapResource>(Archived([&](CArchive& out) {
                               out.WriteObject(picture.get());
                           }))->GetBitmap(true),
                           bitmap),
                  0);

        // Going down to level 2 discards full-size pixels, so they must have been written to bytes
        // before. Coming back to level 0 without loss proves it.
        picture->SetSubSamplingIndex(2, true, false, false);
        picture->SetSubSamplingIndex(0, true, false, false);
        EXPECT_EQ(picture->GetFormat(), bitmap == inks ? FormatId::Tiff : FormatId::Png);
        EXPECT_EQ(Distance(picture->GetBitmap(true), bitmap), 0);
    }
}

// In 16 bits a channel, or in inks
std::vector<BYTE> PixelsOf(const CBitmap& bitmap) {
    // Bringing bitmaps into one wide layout lets different depths and channel orders be compared
    // byte by byte. Inks stay inks, since turning them into RGB would hide a loss.
    const TovixPixels::View view = In(
        bitmap.IsCMYK() ? TovixPixels::Layout::Cmyka40 : TovixPixels::Layout::Rgb64, bitmap.GetSourceView());
    std::vector<BYTE> pixels;
    // Copies row by row, taking only the bytes the width needs, so that padding at the ends of
    // rows doesn't enter the comparison.
    for (int y = 0; y < view.height; ++y)
        pixels.insert(pixels.end(), view.Row(y),
                      view.Row(y) + TovixPixels::RowBytes(view.layout, view.width));
    return pixels;
}

TEST_F(Life, APastedPictureLosesNothing) {
    const auto make =
        [](const CPtr<CBitmap>& bitmap, int depth, CBitmap::Order order, TovixPixels::Layout noise) {
        EXPECT_TRUE(bitmap->Create(40, 30, depth, order, Kernel::BitmapOrigin::Top));
        Kernel::CopyPixels(*bitmap, Noise(noise, 40, 30));
        // Of the layouts used below, the 64-bit one is RGB with an alpha channel, which counts
        // only if the bitmap is marked as transparent.
        if (depth == 64)
            bitmap->SetTransparent(true);
        return bitmap;
    };
    using namespace Kernel::ColourOrder;
    using TovixPixels::Layout;
    const auto photo = Photo(40, 30);
    // Marked as JPEG, yet it must come back exactly, so the pasted pixels may not be stored in a
    // lossy format.
    photo->SetContainerFormat(FormatId::Jpeg);
    // Needed for the 48- and 64-bit bitmaps to come back at full depth. The value returned is put
    // back at the end of the test.
    const bool allowed = FilterManager::SetAllow16bps(true);
    for (const CPtr<CBitmap>& bitmap :
         {make(MakePtr<CDib>(), 24, Bgr, Layout::Bgr24),
          make(MakePtr<CMemoryBitmap>(), 24, Bgr, Layout::Bgr24),
          make(MakePtr<CMemoryBitmap>(), 32, Bgr, Layout::Bgr32),
          make(MakePtr<CMemoryBitmap>(), 48, Rgb, Layout::Rgb48),
          make(MakePtr<CLtBitmap>(), 64, Rgb, Layout::Rgb64),
          make(MakePtr<CCMYKBitmap>(), 32, Cmyk, Layout::Cmyk32),
          make(MakePtr<CCMYKBitmap>(), 40, Cmyk, Layout::Cmyka40), CPtr<CBitmap>(photo)}) {
        SCOPED_TRACE(FormatA("%s of %d bits", bitmap->GetRuntimeClassName(), bitmap->GetBitsPerPixel()));
        // The pixels are taken before a profile is attached, so the check also shows that
        // attaching and storing one doesn't convert them.
        const std::vector<BYTE> pixels = PixelsOf(*bitmap);
        bitmap->SetProfile(
            CColourProfile::OpenProfile(FromUtf8(bitmap->IsCMYK() ? pressProfile : wideProfile)));
        const auto check = [&](const BitmapResource& read) {
            EXPECT_EQ(PixelsOf(*read.GetBitmap(true)), pixels);
            EXPECT_TRUE(TovixICM::HaveSameBytes(read.GetBitmap(true)->GetProfile(), bitmap->GetProfile()));
        };
        for (const bool stow : {true, false}) {
            const auto picture = MakePtr<BitmapResource>();
            picture->Attach(bitmap.get(), stow);
            const auto archived =
                Unarchive<BitmapResource>(Archived([&](CArchive& out) { out.WriteObject(picture.get()); }));
            check(*Reopened(picture));
            check(*archived);
            // Left to the end, after the picture has been saved and archived with its pixels
            // loaded. Now it has to rebuild them from its own bytes.
            picture->Unload();
            check(*picture);
        }
    }
    FilterManager::SetAllow16bps(allowed);
}

// Its picture shows on computers without the program that reads the plan.
TEST_F(Life, AnEmbeddedPlanKeepsItsOwnFile) {
    TovixMetaFileRC recorder;
    {
        // The brush lives in a block of its own so that it is ended on the recorder before the
        // metafile is detached.
        const CBrushSession red(&recorder, RGB(255, 0, 0));
        recorder.Rectangle(CRect(0, 0, 72000, 36000));
    }
    ASSERT_TRUE(ExportMetafile(recorder.DetachMetaFile().get(), Name("plan.tmf")));
    filters.SetVectorImport(VectorImport::AsBitmap);
    const Resource picture = Import("plan.tmf", true);
    ASSERT_TRUE(picture);
    const auto shown = picture->GetBitmap(true);
    // The picture itself, a copy and one from a saved document must each keep both halves: a PNG
    // to show and the plan as the file that is handed back.
    for (const Resource& kept : {picture, MakePtr<BitmapResource>(*picture), Reopened(picture)}) {
        EXPECT_EQ(kept->GetFormat(), FormatId::Png);
        EXPECT_EQ(kept->GetPreferredFileExtension(), u"tmf");
        ASSERT_TRUE(kept->CopyResourceTo(Name("copy.tmf")));
        EXPECT_EQ(Get("copy.tmf"), Get("plan.tmf"));
        EXPECT_EQ(Distance(kept->GetBitmap(true), shown), 0);
    }
    // Both halves are stored under separate names. Sorting in the C locale makes the order
    // independent of the machine's language.
    EXPECT_EQ(Run("unzip -Z1 doc.zip 'data/*' | LC_ALL=C sort"), "data/1.png\ndata/2.tmf\n");
    // The alpha has the size of the picture, as one of another size would be ignored. With it the
    // pixels no longer match the plan, so the picture stops offering the plan's file type.
    picture->SetAlpha(Photo(shown->Width(), shown->Height(), 8).get()); // no longer the plan
    EXPECT_EQ(picture->GetPreferredFileExtension(), u"png");
}

TEST_F(Life, ArchivesShowAPictureAsItWas) {
    PutPhoto("a.png", 40, 20);
    Run("convert a.png -quality 95 a.jpg");
    const auto archived = [](const Resource& picture) {
        return Unarchive<BitmapResource>(Archived([&](CArchive& out) { out.WriteObject(picture.get()); }));
    };
    const Resource turned = Import("a.jpg", true), plain = Import("a.jpg", true);
    turned->ExifRotateRight();
    EXPECT_EQ(archived(turned)->GetOriginalSize(), CSize(20, 40));
    EXPECT_EQ(PixelsOf(*archived(turned)->GetBitmap(true)), PixelsOf(*turned->GetBitmap(true)));
    // Archiving twice catches a turn that is stored both in the pixels and as a value to apply: it
    // would look right in one place and be turned again in the next.
    EXPECT_EQ(PixelsOf(*archived(archived(turned))->GetBitmap(true)), PixelsOf(*turned->GetBitmap(true)));

    EXPECT_FALSE(archived(plain)->GetIgnoreICCProfile());
    plain->SetIgnoreICCProfile(true);
    EXPECT_TRUE(archived(plain)->GetIgnoreICCProfile());
    EXPECT_EQ(BytesOf(*archived(plain)), Get("a.jpg"));
}

TEST_F(Life, ThePictureOfAnArchiveHoldsOverItsFile) {
    Run("convert -size 9x7 xc:red red.jpg; convert -size 9x7 xc:lime lime.png");
    const std::vector<BYTE> lime = Get("lime.png");
    for (const int version : {6, 7}) {
        const auto bytes = Archived([&](CArchive& out) {
            GUID png = FormatId::Png;
            TCFF::SerializeSchema(out, 0, version);
            // The base part carries the red JPEG and the part after it the lime PNG, so the colour
            // that is read tells which of the two won. The explicit call to the base class leaves
            // out what BitmapResource itself would write.
            Import("red.jpg", true)->DocResource::Serialize(out);
            out << true;
            TCFF::Serialize(out, png);
            Kernel::RefRawData(lime.data(), lime.size()).Serialize(out);
            // Only version 6 has this extra word. Written for version 7 it would be read in place
            // of the mark that follows.
            if (version == 6)
                out << WORD(0);
            // A mark behind the picture. It is read back intact only if the loader takes exactly
            // the bytes that belong to its version, no fewer and no more.
            out << WORD(0x1234);
        });
        CMemFile   file(bytes.data(), bytes.size());
        CArchive   in(&file, CArchive::load);
        const auto read = MakePtr<BitmapResource>();
        WORD       after;
        read->Serialize(in);
        in >> after;
        EXPECT_EQ(after, 0x1234);
        EXPECT_EQ(Distance(read->GetBitmap(true), filters.Load(Name("lime.png"))), 0);
        EXPECT_EQ(BytesOf(*read), lime);
    }
}

TEST_F(Life, ADeletedPictureLeavesNothingInTheDocumentThatIsSavedAgain) {
    PutPhoto("kept.png");
    PutPhoto("deleted.png");
    Save({Import("kept.png", true), Import("deleted.png", true)});

    TCCompressionArchive zip, next;
    const auto           session = Session::Create();
    Resources            pictures;
    session->SetMarshall(&zip);
    ASSERT_TRUE(zip.OpenArchive(Name("doc.zip")) && session->XMLLoadAllForksFromArchive());
    ASSERT_TRUE(CP_LoadList(session->GetFork("document", false), "pictures", pictures));
    pictures.pop_back();
    next.NewArchive();
    // The same session goes on with a new archive, although it had loaded the forks of both
    // pictures. Only what is used by the shortened list may be carried over into it.
    session->SetMarshall(&next);
    ASSERT_TRUE(CP_SaveList(session->CreateProperty("document"), "pictures", pictures));
    ASSERT_TRUE(session->XMLSaveAllUsedForksToArchive() && next.SaveArchive(Name("doc.zip")));
    EXPECT_THAT(
        Run("unzip -p doc.zip resources"),
        testing::AllOf(testing::HasSubstr("kept.png"), testing::Not(testing::HasSubstr("deleted.png"))));
    EXPECT_EQ(BytesOf(*Open().at(0)), Get("kept.png"));
}

TEST_F(Life, TheHostsClipAreaOutlastsLoadingButNotANewFile) {
    PutPhoto("a.png");
    PutPhoto("b.png");
    T2DPolyDblCurve area;
    area.curves.emplace_back().points = {{0, 0}, {60, 0}, {60, 20}};
    // One kind for each of the three points.
    area.curves[0].kinds.resize(3);
    for (const bool embedded : {false, true}) {
        const Resource picture = Import("a.png", embedded);
        picture->GetBitmap(true);
        // Set after the picture has loaded, so loading can't be what supplies it. Reopening and
        // updating the link must then keep it.
        picture->SetClipArea(&area);
        const Resource opened = Reopened(picture);
        ASSERT_TRUE(opened->GetBitmap(true) && opened->GetClipArea());
        EXPECT_TRUE(*opened->GetClipArea() == area);
        ASSERT_TRUE(opened->UpdateLinked());
        EXPECT_TRUE(opened->GetClipArea());
        if (embedded) {
            // Linking to a copy of the same bytes keeps the area. Creating from b.png below brings
            // in another picture, for which the old outline has no meaning, so there it must be
            // gone.
            ASSERT_TRUE(opened->CopyResourceTo(Name("moved.png")) && opened->LinkFile(Name("moved.png")));
            ASSERT_TRUE(opened->GetBitmap(true));
            EXPECT_TRUE(opened->GetClipArea());
        }
        ASSERT_TRUE(opened->Create(Name("b.png"), embedded, nullptr) && opened->GetBitmap(true));
        EXPECT_FALSE(opened->GetClipArea());
    }
}

TEST_F(Life, AHostsOwnKindIsEmbeddedWithItsBytes) {
    const std::vector<BYTE> file{'x', 'o', 'x'};
    Put("a.chart", file);
    const auto linked = MakePtr<Chart>(), embedded = MakePtr<Chart>(), created = MakePtr<Chart>();
    EXPECT_TRUE(linked->LinkFile(Name("a.chart")) && linked->UpdateLinked());
    // Linking and updating succeed without keeping the file's bytes. They are fetched only by the
    // conversion that follows.
    EXPECT_FALSE(linked->HasOriginal());
    EXPECT_TRUE(linked->ConvertToEmbedded() && created->Create(file, nullptr));
    EXPECT_TRUE(embedded->Create(Name("a.chart"), true, nullptr) && embedded->UpdateLinked());
    Save({linked, embedded, created});
    // The second round opens what was saved from charts that had themselves been opened, so bytes
    // lost while loading or saving again would show there. Each chart is loaded with DelayLoad
    // before its bytes are compared.
    for (int i = 0; i < 2; ++i) {
        const auto opened = Open<Chart>();
        for (const auto& chart : opened) {
            EXPECT_TRUE(chart->DelayLoad());
            EXPECT_EQ(chart->read, file);
        }
        Save({opened.begin(), opened.end()});
    }
}

TEST_F(Life, ADocumentTellsOfAPictureThatIsTooLarge) {
    PutPhoto("a.png", 60, 40);
    Save({Import("a.png", true)});
    const int64_t usual = TovixIMG::Codec::GetPixelLimit();
    // 60 x 40 is 2400 pixels, so the first limit just admits the picture and the second is one
    // short. The list loads either way. Only the damage noted in the archive tells them apart.
    for (const int limit : {2400, 2399}) {
        TovixIMG::Codec::SetPixelLimit(limit);
        TCCompressionArchive zip;
        const auto           session = Session::Create();
        Resources            pictures;
        session->SetMarshall(&zip);
        ASSERT_TRUE(zip.OpenArchive(Name("doc.zip")) && session->XMLLoadAllForksFromArchive());
        EXPECT_TRUE(CP_LoadList(session->GetFork("document", false), "pictures", pictures));
        EXPECT_EQ(zip.HasDamage(), limit == 2399);
    }
    TovixIMG::Codec::SetPixelLimit(usual);
}

TEST_F(Life, WithoutFiltersTheOnlyCopyStays) {
    BitmapResource picture;
    picture.Attach(Photo(40, 30).get(), false);
    // With no filters there is nothing to encode the attached pixels with. Unloading, turning and
    // reducing must therefore all leave them as they are, which is why the comparison is with the
    // unturned photograph.
    FilterManager::SetInstance(nullptr);
    picture.Unload();
    picture.ExifRotateLeft();
    picture.SetSubSamplingIndex(3, true, true, false);
    EXPECT_EQ(Distance(picture.GetBitmap(true), Photo(40, 30)), 0);
}

TEST_F(Life, APictureOutlastsItsDocumentAndItsFilter) {
    struct Room : TCCloakroom {
        // Counts the calls and leaves the storing to the base class, so the room works as usual.
        CPtr<Kernel::ITicket> Store(const Kernel::RefRawData* bytes, const CString& name) override {
            ++stored;
            return TCCloakroom::Store(bytes, name);
        }
        int stored = 0;
    };
    PutPhoto("a.png");
    std::vector<CGDIResourceManager> documents(1);
    documents[0].SetCloakroom(MakePtr<TCCloakroom>());
    const auto picture = filters.Import(&documents[0], Name("a.png"), true);
    ASSERT_TRUE(picture);
    const auto pasted = picture->Clone();
    // Growing the vector moves its first manager to a new address. The resources have to follow it
    // there, and once the managers are destroyed they must point to none instead of to freed
    // memory.
    documents.emplace_back(); // the first has moved
    for (const auto& one : {picture, pasted})
        EXPECT_EQ(one->GetManager(), &documents[0]);
    documents.clear();
    for (const auto& one : {picture, pasted})
        EXPECT_EQ(one->GetManager(), nullptr);
    const auto room = MakePtr<Room>();
    document.SetCloakroom(room);
    // The copy's former document and cloakroom are gone, yet its bytes must still reach the new
    // document's room, and in a single store.
    pasted->AttachToManager(&document);
    EXPECT_EQ(room->stored, 1);

    const GUID format = picture->GetFormat();
    filters.RemoveImportFilter(format);
    EXPECT_EQ(picture->GetImportFilter(), nullptr);
    EXPECT_EQ(picture->GetType(), DocResource::RasterType);
    EXPECT_LE(Distance(Draw(dynamic_cast<BitmapResource&>(*picture), {320, 240}), Photo(320, 240)), 2);
    PNGRegisterFilters(&filters); // as for another language
    EXPECT_TRUE(picture->GetImportFilter());
    // The filter is a new object after registering again. The picture has to find it by format, as
    // a pointer kept from before would lead to the one that was removed.
    EXPECT_EQ(picture->GetImportFilter(), filters.ImportFilterFromGuid(format));
}

TEST_F(Life, AnEmbeddedPictureOutlastsItsFile) {
    PutPhoto("a.png");
    const auto     file    = Get("a.png");
    const Resource picture = Import("a.png", true);
    for (const char* harm : {"echo damaged > a.png", "rm a.png"}) {
        Run(harm);
        // A failed update must leave the embedded bytes and the size untouched, whether the file
        // is unreadable or missing.
        EXPECT_FALSE(picture->UpdateLinked());
        // Named with its class to reach the base version, which has to fail here without giving up
        // the bytes already held.
        EXPECT_FALSE(picture->DocResource::ConvertToEmbedded());
        EXPECT_EQ(BytesOf(*picture), file);
        EXPECT_EQ(picture->GetSize(), CSize(320, 240));
    }
    EXPECT_FALSE(picture->ConvertToEmbedded());
    // With the file gone, only the call with true finds fault with the link of an embedded
    // picture.
    EXPECT_TRUE(picture->ValidateLink(false));
    EXPECT_FALSE(picture->ValidateLink(true));
    // Nothing here has made the folder, so the copying has to do that too.
    EXPECT_TRUE(picture->CopyResourceTo(Name("new/copy.png")));
    EXPECT_EQ(Get("new/copy.png"), file);
}

TEST_F(Life, AFullDiskLeavesTheBytesInMemoryAndTheOldDocument) {
    PutPhoto("a.bmp");
    const Resource picture = Import("a.bmp", true);
    Save({picture});
    const auto saved = Get("doc.zip");
    document.SetCloakroom(new TCCloakroom(Name("")));

    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered. A process without privileges can't raise its hard limit
    // again, so changing that would keep the old value from being restored.
    const rlimit small{1000, before.rlim_max};
    // Going over the limit raises a signal that ends the process by default. Ignored, it leaves
    // the write to fail with an error, much as on a full disk.
    const auto   handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    {
        const Setting quiet(Host().log, [](std::string_view) {});
        picture->AttachToManager(&document);
    }
    // The bytes can't be written out while the limit holds, so even a forced disposal has to keep
    // them in memory.
    picture->Dispose(true);
    TCCompressionArchive zip;
    zip.NewArchive();
    zip.AddFile("data/1.png", *picture->GetResourceData());
    const bool written = zip.SaveArchive(Name("doc.zip"));
    // The limit is lifted before anything is checked, so that the checks and their output can
    // write freely.
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);

    EXPECT_FALSE(written);
    EXPECT_EQ(Get("doc.zip"), saved);
    EXPECT_FALSE(picture->GetResourceData()->IsFlushed());
    // With room on the disk again the same call succeeds, so the earlier failure must not have
    // stopped later attempts.
    picture->Dispose(true);
    EXPECT_TRUE(picture->GetResourceData()->IsFlushed());
    EXPECT_EQ(BytesOf(*picture), Get("a.bmp"));
}

TEST_F(Life, ADamagedPictureIsNamedAndStaysInTheDocument) {
    PutPhoto("stored.png");
    PutPhoto("packed.bmp");
    for (const std::string name : {"stored.png", "packed.bmp"}) {
        Save({Import(name, true)});
        auto zip = Get("doc.zip");
        // One flipped bit in the middle of the archive, where the picture's data makes up most of
        // the bytes.
        zip[zip.size() / 2] ^= 0x10;
        Put("doc.zip", zip);

        std::string   log;
        const Setting logging(Host().log, [&](std::string_view line) { log += line; });
        const auto    opened = Open().at(0);
        EXPECT_THAT(log, testing::HasSubstr(name));
        EXPECT_FALSE(opened->ValidateEmbedded());
        const auto kept = BytesOf(*opened);
        EXPECT_GT(kept.size(), Get(name).size() / 4);
        // Saving again must keep the damaged bytes exactly, since they may be all that is left of
        // the picture.
        EXPECT_EQ(BytesOf(*Reopened(opened)), kept);

        // The undamaged file is still in place on the disk, and the repaired bytes are equal to
        // it.
        EXPECT_TRUE(opened->RepairEmbedded());
        EXPECT_EQ(BytesOf(*opened), Get(name));
    }

    // A damaged text within a tree keeps all but its bad digits.
    const std::string xml = R"(<a _class="BitmapResource" FileName="a.png" Data="=QUJD~UVG"/>)";
    const Setting     quiet(Host().log, [](std::string_view) {});
    // The ~ is no Base64 digit. It counts as zero bits and is not dropped, so only the first byte
    // of its group is spoilt and comes out as 1, while E and F keep their places. Dropping it
    // would shift all that follows.
    EXPECT_EQ(BytesOf(*FromXml(xml)), (std::vector<BYTE>{'A', 'B', 'C', 1, 'E', 'F'}));
}

TEST_F(Life, TheLogNamesAPictureOfADocumentThatIsNotWhole) {
    Run("convert -seed 1 -size 300x200 plasma:red-blue -quality 90 holiday.jpg");
    auto file = Get("holiday.jpg");
    // Overwrites 40 bytes in the middle. The remainder is at most 250, so no 0xFF gets in that a
    // JPEG decoder could take for the start of a marker.
    for (size_t i = 0, middle = file.size() / 2; i < 40; ++i)
        file[middle + i] = BYTE(i * 37 % 251);
    Put("holiday.jpg", file);
    std::string   log;
    // Keeps only the last line logged, which is the one that must end with the message. It is
    // cleared before each step so that an earlier line can't pass for a new one.
    const Setting logging(Host().log, [&](std::string_view line) { log = line; });
    const auto    opened = Reopened(Import("holiday.jpg", true));
    log.clear();
    EXPECT_TRUE(opened->GetBitmap(true));
    EXPECT_THAT(log, testing::EndsWith("holiday.jpg is not imported whole: part of it is damaged"));
    log.clear();
    EXPECT_TRUE(opened->GetPreview(CSize(50, 50), true));
    EXPECT_THAT(log, testing::HasSubstr("holiday.jpg"));
}

TEST_F(Life, ALostTicketAsksTheUser) {
    struct Lost : Kernel::ITicket {
        // Claims nine bytes but can't deliver them, as when the stored copy has disappeared.
        // Moving to another document must not make the resource forget that it had an original.
        CPtr<Kernel::RefRawData> GetData() const override { return nullptr; }
        size_t                   GetSize() const override { return 9; }
        CString                  GetName() const override { return {}; }
    };
    DocResource resource(&document);
    resource.SetResourceData(new Lost);
    Document other;
    resource.AttachToManager(&other);
    EXPECT_TRUE(resource.HasOriginal());

    // Answers are taken from the back, so the first question gets OK and the second Cancel. OK
    // lets the saving go on, Cancel ends it with an exception.
    std::vector<int> answers{IDCANCEL, IDOK};
    const Setting    user(Host().ask, [&](const CString&, int, unsigned id) {
        EXPECT_EQ(id, 561u);
        const int answer = answers.at(answers.size() - 1);
        answers.pop_back();
        return answer;
    });
    const auto       session = Session::Create();
    EXPECT_TRUE(resource.GetProperties(session->CreateProperty("a")));
    EXPECT_EQ(session->enums["BackupFile"], 1);
    EXPECT_THROW(resource.GetProperties(session->CreateProperty("b")), CArchiveException);
    // During an automatic save nobody may be asked. The list of answers is empty by now, so a
    // further question would throw from at().
    session->enums["AutoSaveStatus"] = 1;
    EXPECT_TRUE(resource.GetProperties(session->CreateProperty("c")));
    resource.SetManager(nullptr);
}

TEST_F(Life, PicturesShareOneProfileAndMayEachHaveAFork) {
    PutPhoto("a.png");
    PutPhoto("b.jpg");
    FilterManagerImportOptions options;
    Resources                  pictures;
    for (const char* name : {"a.png", "b.jpg"}) {
        // Loaded anew for each picture, so the single profile in the archive comes from comparing
        // contents and not from a shared pointer.
        options.profile = Kernel::RefRawData::Load(FromUtf8(wideProfile));
        pictures.push_back(Import(name, true, options));
    }
    Save(pictures, [](Session& session) { session.discreteResources = true; });
    // The first count is the profiles, the second the entries named by a single digit, which are
    // the forks of the two pictures.
    EXPECT_EQ(Run("unzip -Z1 doc.zip | grep -c icc; unzip -Z1 doc.zip | grep -cx '[0-9]'"), "1\n2\n");
    Run("unzip -p doc.zip '*.icc' | cmp - " + wideProfile);
    for (const Resource& opened : Open())
        EXPECT_TRUE(opened->HasICCProfile());

    auto& library = ICCProfileLibrary::GetInstance();
    // A profile found by its file name and one made from the bytes must be the same object. A file
    // that holds no profile gives none.
    EXPECT_EQ(library.MakeByFilename(FromUtf8(wideProfile)), library.Make(options.profile));
    EXPECT_FALSE(library.MakeByFilename(Name("a.png")));
    EXPECT_FALSE(Import("a.png", true)->HasICCProfile());
}

TEST_F(Life, AStreamedCopyIsAQuarterOnceAndShownAtFullSize) {
    PutPhoto("a.png", 400, 3);
    Run("mogrify -units pixelsperinch -density 150 a.png");
    const auto picture =
        boost::static_pointer_cast<BitmapResource>(filters.Import(&document, Get("a.png"), GUID()));
    // The picture is already at a quarter of its size in memory. Streaming must still reduce only
    // once from the original, to 100x1, and saving the opened copy again must not reduce it
    // further.
    picture->SetSubSamplingIndex(2, true, false, false);
    picture->ExifRotateRight();
    const auto streams = [](Session& session) { session.streaming = true; };
    for (const Resource& opened :
         {Reopened(picture, streams), Reopened(Reopened(Reopened(picture, streams), streams))}) {
        EXPECT_TRUE(opened->GetStreamed());
        EXPECT_EQ(filters.Load(BytesOf(*opened), nullptr)->Size(), CSize(100, 1));
        // The stored 100x1 is shown four times as large and turned, which gives 4x400. The short
        // side was 3 but comes back as 4, because one row is the least that can be stored. The
        // resolution stays that of the full size.
        EXPECT_EQ(opened->GetSize(), CSize(4, 400));
        EXPECT_EQ(opened->GetOriginalSize(), CSize(4, 400));
        EXPECT_EQ(opened->GetBitmap(true)->GetXResolution(), 150);
    }
}

// The layout of each version, written out
std::vector<BYTE> OlderArchive(int base, int own, const std::vector<BYTE>& file, const CBitmap* object) {
    return Archived([&](CArchive& out) {
        // The class and its base are versioned apart, and the class's number comes first. For base
        // 3 and own 3 there follow a flag, the path, another flag, the time and the data, then the
        // object only if the data is empty, and last the end mark.
        TCFF::SerializeSchema(out, 0, own);
        TCFF::SerializeSchema(out, 0, base);
        out << true << CString(u"C:\\pics\\old.png");
        if (base > 0)
            out << true;
        if (base == 6)
            out << false;
        const auto data = MakePtr<ResourceData>((char*)file.data(), int(file.size()), true);
        if (base > 1) {
            out << CTime(1000000);
            out.WriteObject(data.get());
        }
        if (base > 3)
            out << CString(u"old.png");
        if (base > 4) {
            out << DWORD(77);
            T2DPolyDblCurve().Serialize(out);
        }
        if (own >= 5)
            out << true;
        if (own == 6) {
            out.Write(&FormatId::Png, sizeof(GUID));
            FilterManager::Bitmap image = object ? object->Clone() : nullptr;
            FilterManager::SerializeImage(out, image, FormatId::Png, -1, 0);
            out << WORD(0);
        } else if (own != 3 || file.empty()) {
            out.WriteObject(object);
        }
        out << DWORD(0xE0F);
    });
}

void ReadOlder(const std::vector<BYTE>& bytes, BitmapResource& picture) {
    CMemFile file(bytes.data(), bytes.size());
    CArchive in(&file, CArchive::load);
    picture.Serialize(in);
    // A reader that takes too little or too much misses the end mark. It is reported as an archive
    // exception, which the damage test accepts and which fails the test of whole archives.
    if (DWORD end; in >> end, end != 0xE0F)
        AfxThrowArchiveException(CArchiveException::badIndex);
}

TEST_F(Life, OlderArchivesLoad) {
    PutPhoto("a.png", 24, 16);
    const auto photo = Photo(24, 16);
    photo->SetContainerFormat(FormatId::Png);
    const struct {
        int  base, own;
        bool hasFile;
    } cases[] = {{0, 0, false}, {1, 1, false}, {2, 2, false}, {3, 3, true}, {3, 3, false},
                 {4, 4, true},  {5, 5, false}, {6, 6, true},  {7, 6, false}};
    for (const auto [base, own, hasFile] : cases) {
        SCOPED_TRACE(FormatA("%d %d %d", base, own, hasFile));
        BitmapResource picture;
        ReadOlder(OlderArchive(base, own, hasFile ? Get("a.png") : std::vector<BYTE>(),
                               hasFile ? nullptr : photo.get()),
                  picture);
        EXPECT_EQ(Distance(picture.GetBitmap(true), photo), 0);
        // Up to base version 3 there is only the full path, so the title has to be cut from it, at
        // backslashes.
        EXPECT_EQ(picture.GetFileName().GetTitle(), u"old.png");
        EXPECT_EQ(picture.GetClipArea() != nullptr, base > 4);
    }

    CLtBitmap alpha(24, 16, 8, Kernel::ColourOrder::Grey);
    std::fill_n(alpha.GetBits(), alpha.GetTotalBytes(), 60);
    BitmapResource faded;
    // With both a file and an 8-bit grey object, the object is the file's alpha. After unloading,
    // the pixels are made again from bytes, so the alpha must have been kept with them.
    ReadOlder(OlderArchive(5, 5, Get("a.png"), &alpha), faded);
    faded.Unload();
    EXPECT_EQ(faded.GetBitmap(true)->GetAlphaAtPixel(3, 3), 60);
}

TEST_F(Life, HostileArchivesAndTreesEndInAnAnswerOrAnException) {
    const Setting quiet(Host().log, [](std::string_view) {});
    PutPhoto("a.png", 6, 4);
    const Resource picture = Import("a.png", true);
    picture->ExifRotateRight();
    // Nothing is expected of the values. Reading the size, reducing and drawing only have to come
    // back, whatever damage got through the loading. Null is a valid outcome.
    const auto use = [](const Resource& read) {
        if (read) {
            read->GetOriginalSize();
            read->SetSubSamplingIndex(1, true, true, false);
            read->DescribeType();
            Draw(*read, {8, 8});
        }
    };

    ForEachDamaged(Archived([&](CArchive& out) { out.WriteObject(picture.get()); }), 400,
                   [&](const auto& bytes) {
        try {
            use(Unarchive<BitmapResource>(bytes));
        } catch (const CException&) {
        }
    });
    ForEachDamaged(OlderArchive(5, 5, Get("a.png"), nullptr), 300, [&](const auto& bytes) {
        try {
            BitmapResource read;
            ReadOlder(bytes, read);
        } catch (const CException&) {
        }
    });

    const auto session    = Session::Create();
    session->saveDefaults = true;
    session->CreateProperty(nullptr)->AddAttribute("_class", "BitmapResource");
    picture->GetProperties(session->GetFork(nullptr, false));
    const std::string xml = session->WriteProperties(nullptr);
    // The undamaged tree must load first, with the 6x4 picture turned to 4x6. Otherwise the
    // damaged ones could all be refused early and show nothing.
    ASSERT_EQ(FromXml(xml)->GetSize(), CSize(4, 6));
    ForEachDamaged({reinterpret_cast<const BYTE*>(xml.data()), xml.size()}, 600, [&](const auto& bytes) {
        // Unlike the archives above, there is no handler here: a damaged tree has to give a
        // picture or null, and an exception would fail the test. The same goes for the damaged
        // documents at the end.
        use(FromXml({bytes.begin(), bytes.end()}));
    });
    // The values are well formed but out of range. The product of the two sides still fits into a
    // signed 64-bit number, but not at four bytes a pixel. The real data is cut out of the tree,
    // from its name up to the closing quote, so that loading gets as far as using these values.
    use(FromXml(
        R"(<a _class="BitmapResource" OriginalSize="2147483647 2147483647" OverrideRotation="-9" Streamed="1" ColourOrder="99" )" +
        xml.substr(xml.find("Data="), xml.find('"', xml.find("Data=") + 6) + 1 - xml.find("Data=")) + "/>"));

    Save({picture});
    ForEachDamaged(Get("doc.zip"), 200, [&](const auto& bytes) {
        Put("bad.zip", bytes);
        std::ranges::for_each(Open({}, "bad.zip"), use);
    });
}

} // namespace
} // namespace test
