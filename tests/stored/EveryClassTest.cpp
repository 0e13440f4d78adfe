// Every class that documents store, through its three forms. Nothing here knows what the classes hold: their
// trees tell it.
#include "TovixGDI/Bitmaps.h"
#include "TovixGDI/Colours.h"
#include "TovixGDI/Devices.h"
#include "TovixGDI/Fills.h"
#include "TovixGDI/Host.h"
#include "TovixGDI/LineStyles.h"
#include "TovixGDI/Metafiles.h"
#include "TovixGDI/Pdf.h"
#include "TovixGDI/PhotoEditor.h"
#include "TovixGDI/PictureTubes.h"
#include "TovixGDI/Resources.h"
#include "TovixGDI/Strokes.h"
#include "TovixGDI/WinMetafiles.h"
#include "platform/objects/PropertyArchives.h"
#include "platform/pixels/PixelServices.h"
#include "tests/stored/Varied.h"
#include "tests/support/Archives.h"
#include "tests/support/Profiles.h"
#include "tests/support/PspFile.h"
#include "tests/support/Studio.h"
#include "tests/support/WideDocument.h"

#include <gmock/gmock.h>

#include <set>

namespace test {
namespace {

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;
using testing::IsEmpty;

// Drawn maps this area onto a page of 50 by 50 pixels, so one pixel covers 20 units each way.
constexpr CRect sheet(0, 0, 1000, 1000);

CPtr<CLtBitmap> MakePicture(int depth = 24) {
    const auto picture = MakePtr<CLtBitmap>(CSize(24, 16), depth);
    Kernel::CopyPixels(*picture, Noise(TovixPixels::Layout::Bgr24, 24, 16));
    return picture;
}

void DrawInto(CGDIMetafile& picture) {
    auto dc = picture.CreateDCW({0, 0, 100, 60}, 100, {}, {}, true);
    // A CDiBitmap is asked again through its own type, with two arguments, and that context
    // replaces the one from the general call.
    if (auto* dib = dynamic_cast<CDiBitmap*>(&picture))
        dc = dib->CreateDCW({0, 0, 100, 60}, 100);
    // Getting no context is no failure here: the object then goes through the forms as it was
    // made.
    if (!dc)
        return;
    dc->PatBlt(10, 10, 60, 30, 0x42); // black
    // The context moves into CloseDC, so all drawing has to come before this line.
    EXPECT_TRUE(picture.CloseDC(std::move(dc)));
}

// Gives a new object what it is there for.
void Fill(IPropHandler& object) {
    // The casts run from top to bottom and the first that fits decides, so a branch for a derived
    // class must stand above that of its base. An object that fits none stays as it is.
    if (auto* bitmap = dynamic_cast<CBitmap*>(&object)) {
        // A mono bitmap gets 8 bits a pixel, a CMYK one 40, the others 24. The colour order below
        // follows from the depth, so 40 has to stay the mark of CMYK alone.
        const int depth = dynamic_cast<CMonoBitmap*>(bitmap)   ? 8
                          : dynamic_cast<CCMYKBitmap*>(bitmap) ? 40
                                                               : 24;
        EXPECT_TRUE(bitmap->Create(24, 16, depth,
                                   depth == 40 ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr,
                                   Kernel::BitmapOrigin::Top));
        // The noise is Bgr24 whatever the depth of the bitmap, so for 8 and 40 bits the copy has
        // to change the layout too.
        Kernel::CopyPixels(*bitmap, Noise(TovixPixels::Layout::Bgr24, 24, 16));
    } else if (auto* resource = dynamic_cast<BitmapResource*>(&object)) {
        // The temporary pointer ends with the statement, so the picture lives on only through a
        // share that the resource takes.
        resource->Attach(MakePicture().get(), true);
    } else if (auto* brush = dynamic_cast<CStroke_Brush*>(&object)) {
        brush->AppendTexture(MakePicture().get());
    } else if (auto* style = dynamic_cast<CLineStyleStroke*>(&object)) {
        style->GetStroke().SetTexture(MakePicture().get());
    } else if (auto* metafile = dynamic_cast<CGDIMetafile*>(&object)) {
        DrawInto(*metafile);
    }
}

// Null: such an object cannot be drawn.
CPtr<CBitmap> Drawn(IPropHandler& object) {
    // Both objects of a comparison start on equal terms: a new white page, and black as the colour
    // where one is needed.
    CBitmapRC page;
    page.Create(CSize(50, 50), CBitmapRC::Depth32, sheet);
    page.Clear(0xFFFFFFFF);
    CFillSolid black;
    if (auto* fill = dynamic_cast<CFill*>(&object)) {
        if (auto* picture = dynamic_cast<CFillBitmap*>(fill)) // which its owner sets
            picture->SetBitmapForFill(MakePicture());
        // A transparency goes in as the third argument, over the black fill; any other fill is the
        // second argument, with nothing over it. The session ends with the branch, so the ellipse
        // must be drawn inside it.
        const CBrushSession brush(&page, fill->IsTransparency() ? &black : fill,
                                  fill->IsTransparency() ? fill : nullptr);
        page.Ellipse(sheet);
    } else if (auto* style = dynamic_cast<CLineStyle*>(&object)) {
        // The scale brings the line from 1000, 2000 and 9000, 6000 to 100, 200 and 900, 600, which
        // is inside the sheet. A width of 1000 becomes 100 units, or 5 pixels.
        page.PushWorldTransform(T2DLtScale(0.1)); // new lines are as wide as the sheet
        const CPenSession pen(&page, &black, style);
        page.LineTo(1000, 2000, 9000, 6000);
    } else if (auto* brush = dynamic_cast<CStroke_Brush*>(&object)) {
        // A brush is drawn through a stroke, so a local one carries it and Drawn calls itself with
        // that. The seed is fixed because whatever the stroke picks at random must fall alike for
        // both brushes compared.
        CLineStyleStroke stroke(2000);
        stroke.SetSeed(1);
        stroke.GetStroke().SetBrush(brush);
        return Drawn(stroke);
    } else if (const auto* bitmap = dynamic_cast<const CBitmap*>(&object)) {
        page.DrawBitmap(bitmap, sheet);
    } else if (const auto* resource = dynamic_cast<const BitmapResource*>(&object)) {
        page.DrawBitmapResource(resource, sheet);
    } else if (const auto* metafile = dynamic_cast<const CGDIMetafile*>(&object)) {
        page.PlayMetaFile(metafile, sheet);
    } else {
        // Such objects are judged by their values alone, as ExpectToLookAlike passes over null.
        return nullptr;
    }
    return page.DetachBitmap();
}

// Drawn may set a picture on the object it is given, so values that are to be compared must be
// taken before this call.
void ExpectToLookAlike(IPropHandler& a, IPropHandler& b) {
    const auto first = Drawn(a), second = Drawn(b);
    if (first && second) {
        EXPECT_TRUE(ColoursOf(first->GetView()) == ColoursOf(second->GetView())) << "it looks otherwise";
    }
}

// Writer and reader have an archive and a session each, so nothing passes between them but the
// bytes of the file. Null if the container cannot be opened or its forks cannot be loaded.
Object ThroughContainer(const IPropHandler& object) {
    TCCompressionArchive out, in;
    CMemFile             file;
    const auto writing = TCClassPropertySession::Create(), reading = TCClassPropertySession::Create();
    out.NewArchive(&file);
    writing->SetMarshall(&out);
    Write(*writing, object);
    // The archive is closed once the tree is stored and before the file is read. If storing fails,
    // the closing is skipped and the expectation fails.
    EXPECT_TRUE(SaveAsXMLToArchive(*writing, out) && out.CloseArchive());
    file.Seek(0, SEEK_SET);
    reading->SetMarshall(&in);
    if (!in.OpenArchive(&file) || !reading->XMLLoadAllForksFromArchive())
        return nullptr;
    Object     read        = Read(*reading);
    const bool hidesColour = dynamic_cast<const CColourIntPair*>(&object); // their classes share a place
    // Damage must be reported for a CColourIntPair and for no other class, so a report too many
    // fails as well as one too few. The object is returned either way.
    EXPECT_EQ(in.HasDamage(), hidesColour);
    return read;
}

// Null: nothing of the class stands there but its name.
Object ThroughArchive(const IPropHandler& object) {
    // These bytes stand before the class name. With a name of 10 letters, an object without data
    // takes 6 + 10 = 16 bytes, and the result is null.
    constexpr size_t        head = 6; // of a new class
    // The archive holds this one object, so its class is new there and the name is written out,
    // which the size check below relies on.
    const std::vector<BYTE> bytes =
        Archived([&](CArchive& archive) { archive.WriteObject(dynamic_cast<const CObject*>(&object)); });
    if (bytes.size() == head + std::string_view(object.GetRuntimeClassName()).size())
        return nullptr;
    CMemFile    file(bytes.data(), bytes.size());
    CGDIArchive archive(&file, CArchive::load);
    Object      read = Held(dynamic_cast<IPropHandler*>(archive.ReadObject()));
    // A class that reads less than it wrote leaves bytes over and fails here, even if its values
    // agree.
    EXPECT_EQ(archive.Left(), 0u);
    return read;
}

// What a picture tells once it has been decoded, and passwords, which are sealed anew each time
const std::set<std::string> changing{"Allocated", "Width",       "Height",        "bitDepth",
                                     "upi",       "OriginalRes", "ICCProfile",    "GridHeight",
                                     "GridWidth", "Password",    "MasterPassword"};

// What a class lets nobody change in a tree alone
const std::set<std::string> fixed{"_class",       "Width",     "Height",      "bitDepth",
                                  "Image",        "Format",    "Rows",        "Columns",
                                  "meta",         "Min",       "Bits",        "BitmapBitsPerPixel",
                                  "Data",         "Packet",    "Allocated",   "Embedded",
                                  "RelativePath", "Transform", "pantoneName", "Widths"};

// What archives have no place for, with all below it
const std::set<std::string> notInArchives{"alpha",
                                          "SchemeIndex",
                                          "isSpotColour", // colours
                                          "BlendMode",
                                          "HSLForBitmaps",
                                          "Smooth",
                                          "Filter",
                                          "TiledFrame",
                                          "CFrameParams",
                                          "ClipAreaOfFile",
                                          "repeat",
                                          "ReColour",
                                          "ColourAttributes",
                                          "TransparencyAttributes", // fills
                                          "Offset",
                                          "Pressure",
                                          "multiStyle", // lines
                                          "Params",
                                          "ProxyFileName",
                                          "MipMaps", // brushes
                                          "JitterX",
                                          "JitterY",
                                          "JitterSize",
                                          "JitterSizeController",
                                          "JitterOpacity",
                                          "JitterOpacityController",
                                          "WarpLine",
                                          "BBox",
                                          "upi",
                                          "XResolution",
                                          "YResolution", // meshes and pictures
                                          "CutterRegMarks",
                                          "NupAcross",
                                          "NupDown",
                                          "PrintAllLayers",
                                          "PrintOver"}; // printing

// Only the test with varied values asks this; ComesBackAsItWasMade sends these objects through
// archives too.
bool IsKeptByArchives(const IPropHandler& object) { // resources and settings have tests of their own
    return !dynamic_cast<const DocResource*>(&object) && !dynamic_cast<const PDFSettings*>(&object);
}

// By place, but for those that are expected
std::vector<std::string> Compare(const Values& wanted, const Values& read,
                                 const std::set<std::string>& expected = {}) {
    // Only the places of wanted are looked at, so one that read alone has is not reported. With an
    // empty read, each place that expected does not excuse becomes a difference.
    std::vector<std::string> differences;
    for (const auto& [place, value] : wanted) {
        const auto found = read.find(place);
        if (found != read.end() && found->second == value)
            continue;
        std::string name;
        bool        isExpected = false;
        // Cuts the place into names at each character that is no letter, digit or underscore; the
        // added slash ends the last one. From /Fill-0/Offset-0@x come Fill, 0, Offset, 0 and x.
        // One expected name among them is enough, so Offset also excuses whatever lies below it.
        for (const char letter : place + '/')
            if (isalnum(BYTE(letter)) || letter == '_')
                name += letter;
            else
                isExpected = expected.contains(std::exchange(name, {})) || isExpected;
        if (!isExpected)
            differences.push_back(place + "=" + value.substr(0, 40) + " -> " +
                                  (found == read.end() ? "none" : found->second.substr(0, 40)));
    }
    return differences;
}

// Runs a test on the classes that CRuntimeClass lists, so a new class is tested without being
// named here. The host's log is silenced meanwhile.
struct EveryClass : Studio {
    EveryClass() {
        Host().log = [](std::string_view) {};
    }

    // Each class gets a new object for the test. A class whose object is null or no IPropHandler
    // is left out.
    template <class Test>
    static void ForEach(Test test) {
        for (const CRuntimeClass* kind : CRuntimeClass::GetAll())
            if (const Object object = Held(dynamic_cast<IPropHandler*>(kind->CreateObject()))) {
                SCOPED_TRACE(kind->m_lpszClassName);
                if (auto* dashed = dynamic_cast<CLineStyleDashed*>(object.get()))
                    dashed->SetWidth(1000); // without a width its pattern is nothing
                test(*object);
            }
    }
};

TEST_F(EveryClass, ComesBackAsItWasMade) {
    ForEach([](IPropHandler& object) {
        // One object serves both rounds, first as new and then filled, so what the first round did
        // to it is still there in the second.
        for (const bool filled : {false, true}) {
            if (filled)
                Fill(object);
            const Values wanted   = ValuesOf(object);
            const Object archived = dynamic_cast<CDib*>(&object) ? nullptr : ThroughArchive(object);
            // All copies are made before the loop body runs, so what Drawn sets on object cannot
            // reach them. The tree is written without defaults while ValuesOf lists them, so a
            // default that reading does not bring back shows as a difference.
            for (const Object& read :
                 {test::FromXml(ToXml(object, false)), ThroughContainer(object), archived}) {
                ASSERT_TRUE(read || read == archived);
                if (!read)
                    continue;
                EXPECT_THAT(Compare(wanted, ValuesOf(*read), changing), IsEmpty());
                ExpectToLookAlike(*read, object);
            }
        }
    });
}

TEST_F(EveryClass, KeepsValuesThatNoNewObjectHas) {
    ForEach([](IPropHandler& object) {
        Fill(object);
        // Both are set beforehand so that the tree Vary starts from has their values.
        if (auto* const fill = dynamic_cast<CFill*>(&object)) {
            const CRGBColour        green(RGB(0, 200, 0));
            const CColourAttributes brighter(20, 10);
            fill->SetReColour(&green);
            fill->SetColourAttributes(&brighter);
        }
        Values       unchanged;
        const Object varied = Vary(object, unchanged);
        const Values wanted = ValuesOf(*varied);
        // Compared with nothing, each place that Vary could not change is a difference unless
        // fixed names it. A new property therefore fails here until GetOthers offers a value it
        // takes or fixed lists it.
        EXPECT_THAT(Compare(unchanged, {}, fixed), IsEmpty())
            << "takes no other value; does Varied.cpp know the names of its enumeration?";
        if (const Object archived = IsKeptByArchives(object) ? ThroughArchive(*varied) : nullptr) {
            std::set<std::string> missing = notInArchives;
            if (dynamic_cast<const CGDIBrush*>(&object))
                missing.insert("linestyle");
            EXPECT_THAT(Compare(wanted, ValuesOf(*archived), missing), IsEmpty());
        }
        // These two forms must keep the values that archives have no place for as well; only those
        // in changing are excused.
        for (const Object& read : {test::FromXml(ToXml(*varied, false)), ThroughContainer(*varied)}) {
            ASSERT_TRUE(read);
            EXPECT_THAT(Compare(wanted, ValuesOf(*read), changing), IsEmpty());
            ExpectToLookAlike(*read, *varied);
        }
    });
}

TEST_F(EveryClass, OfPicturesKeepsTurnsAndColours) {
    // The pictures are three wide to two high: 60 by 40 here and in the tube, 72000 by 48000 in
    // the drawing. The check of the turned size below rests on that.
    PutPhoto("photo.png", 60, 40);
    // The pixels are converted from the first profile to the second, which stays in photo.jpg, so
    // there is a profile for SetIgnoreICCProfile to act on. layers.lvx is a zip of a bare
    // document, the flattened picture and a preview.
    Run("convert photo.png -profile " + screenProfile + " -profile " + profileFolder +
        "colord/AdobeRGB1998.icc photo.jpg; cp photo.png flattened.png; convert photo.png preview.jpg;"
        "echo '<a/>' > document; zip -q layers.lvx document flattened.png preview.jpg");
    Put("tube.psptube", PspFile{.size   = {60, 40},
                                .layers = {{.picture = Photograph(60, 40), .hasAlpha = false}},
                                .cells  = {2, 2}}
                            .Write());
    TovixMetaFileRC drawing;
    {
        const CBrushSession brush(&drawing, RGB(255, 0, 0));
        drawing.Rectangle(CRect(0, 0, 72000, 48000));
        drawing.Rectangle(CRect(9000, 9000, 20000, 20000));
    }
    ASSERT_TRUE(ExportMetafile(drawing.DetachMetaFile().get(), Name("drawing.tmf")));
    WideDocument colours;
    document.colours = &colours;

    // Gathers the classes that are a BitmapResource. The loop below takes out those it tests and
    // the last line expects none left, so a new resource class fails until it is paired with a
    // file.
    std::set<const CRuntimeClass*> kinds;
    for (const CRuntimeClass* kind : CRuntimeClass::GetAll())
        if (const Object made = Held(dynamic_cast<IPropHandler*>(kind->CreateObject()));
            dynamic_cast<BitmapResource*>(made.get()))
            kinds.insert(kind);

    // Five pairs, each embedded or linked and with its profile used or ignored, make 20 pictures;
    // with three forms each, that is 60 copies.
    for (const auto& [kind, file] : {std::pair(&BitmapResource::classInfo, "photo.jpg"),
                                     {&BitmapResource::classInfo, "drawing.tmf"},
                                     {&PSPBitmapResource::classInfo, "photo.jpg"},
                                     {&PSPBitmapResource::classInfo, "tube.psptube"},
                                     {&LumvexResource::classInfo, "layers.lvx"}}) {
        kinds.erase(kind);
        for (const bool embedded : {true, false})
            for (const bool ignoring : {false, true}) {
                SCOPED_TRACE(FormatA("%s of %s, %s%s", kind->m_lpszClassName, file,
                                     embedded ? "embedded" : "linked", ignoring ? ", as it is" : ""));
                const Object object  = Held(dynamic_cast<IPropHandler*>(kind->CreateObject()));
                auto&        picture = dynamic_cast<BitmapResource&>(*object);
                picture.AttachToManager(&document);
                ASSERT_TRUE(picture.Create(TCFileName(Name(file)), false, nullptr));
                if (embedded) { // with the file's own bytes, whatever it is
                    ASSERT_TRUE(picture.EmbedOriginal());
                    picture.SetEmbedding(true);
                }
                picture.SetIgnoreICCProfile(ignoring);
                picture.ExifRotateRight();
                // Turned right, 60 by 40 becomes 40 by 60, and 40 * 3 / 2 = 60. Without this
                // check, copies could agree with a picture that was never turned.
                ASSERT_EQ(picture.GetSize().cy, picture.GetSize().cx * 3 / 2);
                for (const auto& [form, read] : {std::pair("tree", test::FromXml(ToXml(*object, false))),
                                                 {"container", ThroughContainer(*object)},
                                                 {"archive", ThroughArchive(*object)}}) {
                    SCOPED_TRACE(form);
                    auto& opened = dynamic_cast<BitmapResource&>(*read);
                    // The copy gets the same document before it is asked for pixels, as the
                    // picture did before Create.
                    opened.AttachToManager(&document);
                    EXPECT_EQ(opened.IsEmbedded(), embedded);
                    EXPECT_EQ(opened.GetIgnoreICCProfile(), ignoring);
                    EXPECT_EQ(opened.GetOriginalSize(), picture.GetOriginalSize());
                    // A distance of 0 leaves no room for a lost turn or for colours that went
                    // through another profile.
                    EXPECT_EQ(Distance(opened.GetBitmap(true), picture.GetBitmap(true)), 0);
                    // Four of the five pairs compare bytes too; photo.jpg in a plain
                    // BitmapResource is left to size and pixels. The std::string makes this a
                    // comparison of text, not of pointers.
                    if (file != std::string("photo.jpg") || kind != &BitmapResource::classInfo) {
                        EXPECT_EQ(BytesOf(opened), BytesOf(picture));
                    }
                }
            }
    }
    EXPECT_THAT(kinds, IsEmpty());
}

} // namespace
} // namespace test
