// Probes, previews, bitmaps and resources
#include "TovixGDI/Colours.h"
#include "src/filters/TMetaFileFilter.h"
#include "tests/eps/Samples.h"
#include "tests/support/Damage.h"
#include "tests/support/Profiles.h"
#include "tests/support/Stored.h"
#include "tests/support/Studio.h"
#include "tests/support/WideDocument.h"

using namespace test;
using testing::SizeIs;

namespace {

// A page of 72 by 36 points, one inch by a half: red in the upper 18 points, blue in the lower.
// Turned, mirrored or shifted pictures fail to match it.
const File halfRed =
    Program("1 0 0 setrgbcolor 0 18 72 18 rectfill 0 0 1 setrgbcolor 0 0 72 18 rectfill showpage");

// Looks at a quarter and three quarters of the height, the middle of either band, so it serves
// pictures of any size. A missing picture ends this function but not the test that called it.
void ExpectRedAboveBlue(const CBitmap* picture) {
    ASSERT_TRUE(picture);
    EXPECT_EQ(GetColour(picture->GetSourceView(), picture->Width() / 2, picture->Height() / 4), red);
    EXPECT_EQ(GetColour(picture->GetSourceView(), picture->Width() / 2, picture->Height() * 3 / 4),
              RGB(0, 0, 255));
}

// Every test starts with plain.eps in its folder; previews, imports and stored copies are made
// from there.
struct Eps : Studio {
    Eps() { Put("plain.eps", halfRed); }

    // As "binary.eps"
    File WithPreview(const std::string& option) {
        // Each call writes binary.eps anew, so a test that needs the former one has to keep the
        // returned bytes.
        Run("epstool --quiet " + option + " plain.eps binary.eps");
        return Get("binary.eps");
    }

    CPtr<TMetaFileResource> ImportDrawing(const std::string& name, bool embed) {
        // Null both when the import fails and when it gives another kind of resource, such as a
        // bitmap.
        return boost::dynamic_pointer_cast<TMetaFileResource>(filters.Import(&document, Name(name), embed));
    }

    // Through an archive and through a tree
    template <class Kind>
    std::vector<CPtr<Kind>> GetStoredCopies(const CPtr<Kind>& resource) {
        // The first copy goes through a CArchive, the second is saved with the document and opened
        // again, so a test sees what each way of storing keeps.
        const auto unarchived =
            Unarchive<Kind>(Archived([&](CArchive& out) { out.WriteObject(resource.get()); }));
        Save({resource});
        return {unarchived, Open<Kind>().at(0)};
    }

    FilterEPS filter;
};

} // namespace

TEST_F(Eps, TheBoxIsFoundByEachClasssRule) {
    const struct {
        std::string          text;
        std::optional<CRect> box;
        // Whether Verify accepts the file. It wants the box in the head, whereas EPSGetData also
        // follows (atend) to the trailer, so the third case has a box and is refused all the same.
        bool                 inHead;
    } cases[] = {
        {"%!PS\r%%BoundingBox: -1 2 30 40\r", CRect(-1, 2, 30, 40), true},
        {"\4%!PS\r\n%" + std::string(300, 'x') + "\r\n%%BoundingBox: 1 2 3 4", CRect(1, 2, 3, 4), true},
        {"%!PS\n%%BoundingBox: (atend)\nshowpage\n%%Trailer\n%%BoundingBox: 1 2 3 4\n", CRect(1, 2, 3, 4),
         false},
        {"%!PS\nshowpage\n", std::nullopt, false},
        {"%PS\n%%BoundingBox: 1 2 3 4\n", std::nullopt, false}};
    for (const auto& [text, box, inHead] : cases) {
        SCOPED_TRACE(text);
        EPSData data;
        // A box is compared only when one was found, so a leftover value in data cannot pass for a
        // result.
        EXPECT_EQ(EPSGetData(data, AsFile(text)) ? std::optional(data.box) : std::nullopt, box);
        Put("a.eps", AsFile(text));
        EXPECT_EQ(EPSResource().Verify(Name("a.eps")), inHead);
    }
}

TEST_F(Eps, AskingForTheSizeStartsNoChild) {
    // Copied into a string, because the pointer from getenv need not survive the setenv that
    // follows.
    const std::string path = getenv("PATH");
    setenv("PATH", "/nowhere", 1);
    ImageInfo     usual, fine;
    EPSImportInfo settings(300, Kernel::ColourOrder::Cmyk);
    EXPECT_TRUE(filters.GetInfo(Name("plain.eps"), usual));
    // One inch by a half at 300 dots gives 300 by 150. Four inks of 8 bits make the 32 bits per
    // pixel below.
    EXPECT_TRUE(filter.GetInfo(halfRed, fine, nullptr, &settings));
    // Shows that the changed path does its work: drawing needs the interpreter, which is not
    // found, while both sizes came without it.
    EXPECT_FALSE(Imported(halfRed));
    // Restored before the checks, and before the last case, which does need the interpreter.
    setenv("PATH", path.c_str(), 1);
    EXPECT_EQ(CSize(usual.width, usual.height), CSize(100, 50));
    EXPECT_EQ(CSize(fine.width, fine.height), CSize(300, 150));
    EXPECT_EQ(fine.xResolution, 300);
    EXPECT_EQ(fine.bitsPerPixel, 32);

    ImageInfo ofInk; // without a box it has to be run
    EXPECT_TRUE(filter.GetInfo(Program(redPage, ""), ofInk, nullptr, &settings));
    EXPECT_EQ(CSize(ofInk.width, ofInk.height), CSize(300, 150));
}

TEST_F(Eps, BitmapsKeepThePhysicalSize) {
    // 6144 dots per inch would give a picture 6144 wide. It comes with half of that, and the
    // resolution is halved too, so it still measures one inch.
    for (const auto& [dpi, width, resolution] : {std::tuple(150, 150, 150), {6144, 3072, 3072}}) {
        EPSImportInfo settings(dpi);
        const auto    bitmap = filter.Load(Name("plain.eps"), nullptr, &settings);
        ExpectRedAboveBlue(bitmap.get());
        EXPECT_EQ(bitmap->Size(), CSize(width, width / 2));
        EXPECT_EQ(bitmap->GetXResolution(), resolution);
    }
    // The first size has the drawing's own ratio, the second stretches it; both come from memory
    // and from the file.
    for (const CSize size : {CSize(40, 20), CSize(120, 240)}) // the second would fit better if it were turned
        for (const auto& bitmap :
             {filter.Load(halfRed, size, nullptr), filter.Load(Name("plain.eps"), size, nullptr)}) {
            ExpectRedAboveBlue(bitmap.get());
            EXPECT_EQ(bitmap->Size(), size);
            // Close to the upper right corner, so a margin left around the drawing would show.
            EXPECT_EQ(GetColour(bitmap->GetSourceView(), size.cx - 2, 1), red);
        }
}

TEST_F(Eps, APreviewIsFilledAlsoWhereNoCommentEndsTheHead) {
    std::string text(halfRed.begin(), halfRed.end());
    // The comment is 14 characters long with its line end. If it were not there, erase would throw
    // and the test could not pass for nothing.
    text.erase(text.find("%%EndComments\n"), 14);
    Filter::Previews previews;
    filter.GetPreview(AsFile(text), previews, {200, 200}, nullptr);
    ASSERT_THAT(previews, SizeIs(1));
    // 190 is near the right edge and 5 near the left, so the drawing takes the full width of the
    // preview; the rows lie in its red and blue half.
    EXPECT_EQ(GetColour(previews[0]->GetSourceView(), 190, 60), red);
    EXPECT_EQ(GetColour(previews[0]->GetSourceView(), 5, 140), RGB(0, 0, 255));
}

// Its margins, the feet of its letters and the round ends of its lines too
TEST_F(Eps, ABitmapShowsTheWholePage) {
    // The box does not start at zero, so an offset that is forgotten shows. The letters reach
    // below their baseline, and the round caps add 10 points at either end of the line, which then
    // goes from 30 to 190.
    Put("logo.eps", AsFile("%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 10 30 210 130\n%%EndComments\n"
                           "/Helvetica findfont 36 scalefont setfont 20 50 moveto (gypsy) show\n"
                           "20 setlinewidth 1 setlinecap 40 105 moveto 180 105 lineto stroke showpage\n"));
    // Ghostscript's own rendering is the measure, cropped to the box and at the same 144 dots: 200
    // by 100 points become 400 by 200 pixels.
    Run("gs -q -dEPSCrop -r144 -sDEVICE=png16m -dTextAlphaBits=4 -dGraphicsAlphaBits=4 -o seen.png logo.eps");
    EPSImportInfo settings(144);
    const auto    drawn = filter.Load(Name("logo.eps"), nullptr, &settings);
    const auto    seen  = filters.Load(Name("seen.png"));
    ASSERT_TRUE(drawn && seen);
    ASSERT_EQ(drawn->Size(), seen->Size());
    tagExportInfo onWhite;
    // The reference is opaque, so the drawing is laid on white before the two are compared.
    onWhite.SetTransparent(false);
    const auto paper = FilterManager::CreateExportBitmap(drawn.get(), &onWhite, &filter);
    // A mean square of 100 is a typical difference of 10 levels out of 255: enough for edges
    // smoothed in another way, too little for a missing part.
    EXPECT_LT(MeanSquaredError(paper->GetSourceView(), seen->GetSourceView()), 100);

    filters.SetVectorImport(VectorImport::AsBitmap);
    const auto  resource = boost::dynamic_pointer_cast<BitmapResource>(Import("logo.eps", true));
    // Asked before the bitmap is loaded, and again afterwards: a layout made with the first answer
    // must stay right.
    const CSize told     = resource->GetOriginalSize();
    ASSERT_TRUE(resource->GetBitmap(true));
    EXPECT_EQ(resource->GetOriginalSize(), told);
    EXPECT_EQ(resource->GetBitmap(true)->Size(), told);
}

TEST_F(Eps, TheUsersChoiceIsKept) {
    bool          confirm = true;
    // The model comes as a pointer inside the any, so the handler writes straight into the
    // options. confirm is captured by reference, and changing it below changes the next answer.
    const Setting asking(Host().dialog, [&](std::any& model, int) {
        std::any_cast<CEPSImportOptions*>(model)->SetResolution(confirm ? 200 : 72);
        std::any_cast<CEPSImportOptions*>(model)->SetColourOrder(Kernel::ColourOrder::Cmyk);
        return confirm;
    });
    const auto    bitmap = filter.Load(Name("plain.eps"), nullptr, nullptr);
    ASSERT_TRUE(bitmap);
    // The drawing is one inch wide, so the chosen 200 dots give 200 pixels.
    EXPECT_EQ(bitmap->Width(), 200);
    EXPECT_EQ(bitmap->GetColourOrder(), Kernel::ColourOrder::Cmyk);
    // From here the handler still writes 72 before it cancels. The 200 found further down shows
    // that a cancelled choice is thrown away.
    confirm = false;
    EXPECT_FALSE(filter.Load(Name("plain.eps"), nullptr, nullptr));
    std::string   log;
    const Setting logging(Host().log, [&](std::string_view text) { log += text; });
    EXPECT_FALSE(filters.Load(Name("plain.eps")));
    EXPECT_THAT(log, testing::EndsWith("plain.eps is not imported: it was cancelled"));
    EXPECT_EQ(dynamic_cast<EPSImportInfo&>(*filter.GetImportInfo()).resolution, 200);

    const auto kept = test::FromXml<EPSImportInfo>(test::AsXml(*filter.GetImportInfo()));
    ASSERT_TRUE(kept);
    EXPECT_EQ(std::pair(kept->resolution, kept->colourOrder), std::pair(200, Kernel::ColourOrder::Cmyk));
    // XML carries the choice, but this second way does not, and the resolution is back at 96.
    EXPECT_EQ(FromObject<EPSImportInfo>(AsObject(*kept))->resolution, 96);
}

TEST_F(Eps, AUserWhoCancelsIsNotAskedAgainByEveryDrawing) {
    int           questions = 0;
    // The comma counts the question first and then answers it with false, which is Cancel.
    const Setting asking(Host().dialog, [&](std::any&, int) { return ++questions, false; });
    filters.SetVectorImport(VectorImport::AsBitmap);
    const auto linked = boost::dynamic_pointer_cast<BitmapResource>(Import("plain.eps", false));
    ASSERT_TRUE(linked);
    for (int drawing = 0; drawing < 3; ++drawing)
        linked->GetBitmap(true);
    // Three drawings, one question: the refusal is remembered with the resource.
    EXPECT_EQ(questions, 1);
    EXPECT_TRUE(linked->GetBitmap(true)); // as wide as the usual settings make it
    // An update is a new request by the user, so it asks again in spite of the earlier refusal.
    linked->UpdateLinked();
    EXPECT_EQ(questions, 2);
    // An embedded import has to have its picture now, so cancelling gives no resource at all,
    // unlike the linked one above.
    EXPECT_FALSE(Import("plain.eps", true));
    EXPECT_EQ(questions, 3);

    const Setting agreeing(Host().dialog, [&](std::any&, int) { return ++questions, true; });
    const auto    chosen = boost::dynamic_pointer_cast<BitmapResource>(Import("plain.eps", false));
    EXPECT_TRUE(chosen->GetBitmap(true));
    EXPECT_EQ(questions, 4);
    // The duplicate has the answer from the original, so it can load its bitmap again after Unload
    // without a fifth question.
    BitmapResource duplicate(*chosen);
    duplicate.Unload();
    EXPECT_TRUE(duplicate.GetBitmap(true));
    EXPECT_EQ(questions, 4);
}

TEST_F(Eps, FilesImportByTheirPaths) {
    tagImportInfo wishes;
    wishes.SetDpi({144, 144});
    // Without a third argument ImportEPS gives a bitmap, with one a drawing. One inch at the
    // wished 144 dots is 144 pixels.
    const auto bitmap = ImportEPS(Name("plain.eps"), &wishes);
    ExpectRedAboveBlue(bitmap.get());
    EXPECT_EQ(bitmap->Size(), CSize(144, 72));
    for (const auto& drawing :
         {ImportEPS(Name("plain.eps"), &wishes, nullptr), filter.LoadTMF(Name("plain.eps"), &wishes)}) {
        ASSERT_TRUE(drawing);
        ExpectRedAboveBlue(Played(*drawing, {0, 0, 72, 36}).get());
    }
}

TEST_F(Eps, TheLogTellsWhyThereIsNoDrawing) {
    Put("empty.eps", {});
    Put("page.pdf", AsFile("%PDF-1.4\n" + std::string(200, ' ')));
    Put("bare.eps", Program("showpage"));
    Put("endless.eps", Program("{} loop"));
    Run("convert -size 3x2 xc:red picture.png");
    std::string   log;
    // The bar after every message makes a message that is told twice, or split in two, differ from
    // the expected text.
    const Setting logging(Host().log, [&](std::string_view text) { log.append(text) += "|"; });
    // Each file is imported as a drawing and as a bitmap, and both must log the same. exchange
    // empties the log in between, so the second cannot pass with the first one's text.
    const auto    expect = [&](const std::string& name, const std::string& cause, const std::string& before) {
        SCOPED_TRACE(name);
        const std::string told = before + ToUtf8(Name(name)) + " is not imported: " + cause + "|";
        EXPECT_FALSE(ImportEPS(Name(name), nullptr, nullptr));
        EXPECT_EQ(std::exchange(log, {}), told);
        EXPECT_FALSE(ImportEPS(Name(name), nullptr)); // as a bitmap
        EXPECT_EQ(std::exchange(log, {}), told);
    };
    expect("missing.eps", "there is no such file", "");
    expect("empty.eps", "it is empty", "");
    expect("page.pdf", "it is no PostScript", "");
    expect("picture.png", "it is no PostScript", "");
    expect("bare.eps", "its PostScript gives no picture", "");
    EXPECT_FALSE(filters.Import(&document, Name("bare.eps"), true));
    EXPECT_EQ(std::exchange(log, {}),
              ToUtf8(Name("bare.eps")) + " is not imported: its PostScript gives no picture|");
    const std::string notDrawn  = "A PostScript file is not drawn: gs ",
                      noPicture = "its PostScript gives no picture";
    // One second keeps the endless loop short. The former limit is returned and put back
    // afterwards, as it holds for the other tests too.
    const int limit             = TovixPostScript::SetTimeLimit(1);
    // Two messages in this order: why the interpreter gave up, then what that means for the file.
    expect("endless.eps", noPicture, notDrawn + "took longer than 1 seconds|");
    TovixPostScript::SetTimeLimit(limit);

    const std::string path = getenv("PATH");
    setenv("PATH", "/nowhere", 1);
    expect("plain.eps", noPicture, notDrawn + "is not installed|");
    setenv("PATH", path.c_str(), 1);

    // Bytes have no name to tell, so the message speaks of "A picture".
    EXPECT_FALSE(ImportEPS(Get("page.pdf"), nullptr, nullptr));
    EXPECT_EQ(log, "A picture is not imported: it is no PostScript|");
}

TEST_F(Eps, TheLogTellsOfFilesThatAreCutShort) {
    const auto withHeader = [](const std::string& body, int missing) {
        const File        program  = Program(body);
        // Seven fields of four bytes make 28, which is also where the PostScript starts. The
        // length that is told exceeds the real one by missing, as if the end of the file had been
        // lost.
        const DWORD       header[] = {0xC6D3D0C5, 28, DWORD(program.size() + missing), 0, 0, 0, 0};
        const BYTE* const start    = reinterpret_cast<const BYTE*>(header);
        File              file(start, start + sizeof header);
        file.insert(file.end(), program.begin(), program.end());
        return file;
    };
    const std::string box = "%%BoundingBox: 0 0 72 36\n", page = "%%Page: 1 1\n";
    // 4 by 2 pixels of 8 bits need 8 bytes, or 16 digits. "00FF00" gives three bytes and so ends
    // early; the whole picture further down has all 16 digits.
    const std::string picture =
        redPage + "72 36 scale 4 2 8 [4 0 0 2 0 0] { currentfile 4 string readhexstring pop } image\n";
    // In this encoding a 7 announces 8 plain bytes, of which "abc" brings just three.
    const std::string packed =
        redPage + "72 36 scale 4 2 8 [4 0 0 2 0 0] currentfile /RunLengthDecode filter image\n\7";
    // The first six lack something at the end, each found by another sign. The others look similar
    // and are complete: the loop leaves three operands behind, but before the page, and the wrong
    // header is outweighed by the %%EOF that is there.
    const struct {
        const char* what;
        File        file;
        bool        isCut;
    } cases[] = {
        {"digits of a picture", Program(picture + "00FF00"), true},
        {"bytes of a picture", Program(packed + "abc"), true},
        {"an operand", Program(redPage + "0 setgray 12 3"), true},
        {"a page", Program("/end-page { showpage } def\n" + page + redPage), true},
        {"a trailer", Program(redPage, box + "%%Pages: (atend)\n"), true},
        {"the header's length", withHeader(redPage, 9), true},

        {"nothing more", Program(redPage), false},
        {"a whole picture", Program(picture + "00FF00FF00FF00FF"), false},
        {"a page of a program's own word",
         Program("/end-page { showpage } def\n" + page + redPage + "end-page"), false},
        {"a trailer without an end", Program(redPage + "\n%%Trailer", box + "%%Pages: (atend)\n"), false},
        {"operands that were left", Program("1 1 3 { pop 7 } for " + redPage), false},
        {"quit", Program(redPage + "quit"), false},
        {"a program that closes its file", Program(redPage + "currentfile closefile"), false},
        {"a wrong header", withHeader(redPage + "\n%%EOF", 9), false}};
    std::string   log;
    const Setting logging(Host().log, [&](std::string_view text) { log += text; });
    for (const auto& [what, file, isCut] : cases) {
        SCOPED_TRACE(what);
        // Even a file that is cut short gives its drawing; the log is the one difference.
        EXPECT_TRUE(ImportEPS(file, nullptr, nullptr));
        EXPECT_EQ(std::exchange(log, {}),
                  isCut ? "A PostScript file ends before its page does, and is drawn as far as it goes" : "");
    }

    // By its name, where that is known
    Put("cut.eps", Program(redPage + "0 setgray 12 3"));
    const std::string told =
        ToUtf8(Name("cut.eps")) + " ends before its page does, and is drawn as far as it goes";
    EXPECT_TRUE(ImportEPS(Name("cut.eps"), nullptr, nullptr));
    EXPECT_EQ(std::exchange(log, {}), told);
    // A linked drawing may be read at a later time than an embedded one, so the metafile is
    // fetched before the log is compared. Either way the message comes once.
    for (const bool embed : {true, false}) {
        const auto drawing = ImportDrawing("cut.eps", embed);
        ASSERT_TRUE(drawing && drawing->GetMetafile());
        EXPECT_EQ(std::exchange(log, {}), told) << embed;
    }
}

TEST_F(Eps, PreviewsComeFromFileAndMemory) {
    // The first option adds no preview, so the picture has to be drawn; the other two store one in
    // the file.
    for (const char* option : {"--copy", "--add-tiff6p-preview", "--add-metafile-preview"}) {
        SCOPED_TRACE(option);
        const File       file = WithPreview(option);
        Filter::Previews previews;
        filter.GetPreview(file, previews, {60, 30}, nullptr);
        // Appends to the same list, so two previews are expected: one from memory, one from the
        // file.
        filter.GetPreview(Name("binary.eps"), previews, {60, 30}, nullptr);
        EXPECT_THAT(previews, SizeIs(2));
        for (const auto& preview : previews)
            ExpectRedAboveBlue(preview.get());
        // With a preview in front, the PostScript no longer starts the file, and still has to be
        // found.
        EXPECT_TRUE(Imported(file));
    }
}

TEST_F(Eps, AResourceKeepsItsBytesAndItsStoredPreview) {
    for (const bool tiff : {true, false}) {
        const File file     = WithPreview(tiff ? "--add-tiff6p-preview" : "--add-metafile-preview");
        const auto resource = MakePtr<EPSResource>(&document);
        ASSERT_TRUE(resource->Verify(Name("binary.eps")) &&
                    resource->Create(Name("binary.eps"), true, nullptr));
        for (const auto& copy : GetStoredCopies(resource)) {
            ASSERT_TRUE(copy);
            // The whole file is kept, header and preview included, and not just the program.
            EXPECT_EQ(BytesOf(*copy), file);
            EXPECT_EQ(copy->GetEPSBbox(), CRect(0, 0, 72, 36));
            // Offset and length refer to those kept bytes, so the same span of the original file
            // must hold the program.
            const auto program =
                std::span(file).subspan(copy->GetPostscriptOffset(), copy->GetPostscriptLength());
            EXPECT_THAT(std::string(program.begin(), program.end()),
                        testing::AllOf(testing::StartsWith("%!"), testing::HasSubstr("showpage")));
            // A TIFF preview comes back as a bitmap and a metafile preview as a metafile, so
            // exactly one of the two ways is looked at for each file.
            EXPECT_EQ(copy->GetBitmap() != nullptr, tiff);
            ExpectRedAboveBlue(tiff ? copy->GetBitmap()
                                    : PlayMetaFileToBitmap(copy->GetMetafile(), {72, 36}).get());
        }
    }
}

TEST_F(Eps, DrawingsImportAsResources) {
    WithPreview("--add-tiff6p-preview");
    ASSERT_TRUE(ExportMetafile(Imported(halfRed).get(), Name("own.tmf")));
    for (const auto& [name, format] : {std::pair("binary.eps", FormatId::Eps), {"own.tmf", FormatId::Tmf}})
        for (const bool embed : {true, false}) {
            SCOPED_TRACE(FormatA("%s %d", name, embed));
            const auto resource = ImportDrawing(name, embed);
            ASSERT_TRUE(resource);
            EXPECT_EQ(resource->GetContainerFormat(), format);
            auto copies = GetStoredCopies(resource);
            // The copies are made first, then the resource itself is unloaded and joins them: it
            // has to get its drawing back when it is asked for the box.
            resource->Unload();
            copies.push_back(resource);
            for (const auto& copy : copies) {
                ASSERT_TRUE(copy);
                // In thousandths of a point, so 72 by 36 points.
                EXPECT_EQ(copy->GetBBox().Size(), CSize(72000, 36000));
                ExpectRedAboveBlue(copy->GetPreview({80, 80}, false).get());
            }
        }

    filters.SetVectorImport(VectorImport::AsBitmap);
    for (const char* name : {"binary.eps", "own.tmf"})
        ExpectRedAboveBlue(Draw(*Import(name, true)).get());
}

// Its frame was made from the marks, so they must go on to fill it.
TEST_F(Eps, ADrawingOfAnOlderDocumentKeepsItsBox) {
    Put("dot.eps", Program("30 6 10 10 rectfill showpage"));
    // The document's y runs downwards from zero at the bottom of the page: a dot from 6 to 16
    // points high lies between -16000 and -6000.
    const CRect page(0, -36000, 72000, 0), marks(30000, -16000, 40000, -6000);
    EXPECT_EQ(ImportDrawing("dot.eps", false)->GetBBox(), page);
    // The attribute decides: with FitsPage the box is the page, without it the 10 by 10 points of
    // the dot.
    for (const auto& [key, wanted] : {std::pair("FitsPage=\"1\"", page), {"", marks}}) {
        const auto opened = Studio::FromXml<TMetaFileResource>(
            FormatA("<a _class=\"TMetaFileResource\" FileName=\"%s\" Embedded=\"0\" EPS=\"1\" %s/>",
                    ToUtf8(Name("dot.eps")), key));
        ASSERT_TRUE(opened);
        for (const auto& copy : GetStoredCopies(opened)) {
            EXPECT_EQ(copy->GetBBox(), wanted);
            // Importing again for a finer ink device must go by the same rule as the first time,
            // or the drawing would jump in its frame.
            copy->ReloadForRC(600, 600, true);
            EXPECT_EQ(copy->GetBBox(), wanted);
        }
    }
}

TEST_F(Eps, ADrawingTellsWhatItIsAndGivesPreviews) {
    ASSERT_TRUE(ExportMetafile(Imported(halfRed).get(), Name("own.tmf")));
    for (const char* name : {"plain.eps", "own.tmf"}) {
        SCOPED_TRACE(name);
        const auto resource = ImportDrawing(name, false);
        ImageInfo  info;
        ASSERT_TRUE(resource->GetImageInfo(info));
        // Pixels divided by resolution are inches; the small tolerance is for sizes rounded to
        // whole pixels.
        EXPECT_NEAR(double(info.width) / info.xResolution, 1, 0.02);
        EXPECT_FALSE(resource->DescribeFormat().empty());
        EXPECT_GT(resource->GetDataSize(), 0u);

        const auto preview = resource->GetPreviewImage(100);
        ExpectRedAboveBlue(preview.get());
        // 100 limits the longer side, and the ratio of 2 to 1 gives the 50.
        EXPECT_EQ(preview->GetSize(), CSize(100, 50));
    }
    Filter::Previews thumbnails;
    TMetaFileFilter().GetPreview(Name("own.tmf"), thumbnails, {80, 80});
    ExpectRedAboveBlue(thumbnails.at(0).get());
}

TEST_F(Eps, UnloadingLosesNoEmbeddedDrawing) {
    // The four come by different ways: a metafile without a file, bytes of a metafile, bytes of
    // PostScript, and an imported file.
    const auto attached = MakePtr<TMetaFileResource>();
    attached->Attach(Imported(halfRed));
    DocResource::RawData file;
    ASSERT_TRUE(ExportMetafile(attached->GetMetafile(), file));
    const auto unnamed = boost::dynamic_pointer_cast<TMetaFileResource>(
        filters.Import(&document, file->GetBytes(), FormatId::Tmf));
    const auto pasted =
        boost::dynamic_pointer_cast<TMetaFileResource>(filters.Import(&document, halfRed, u"eps"));
    ASSERT_TRUE(pasted);
    const auto renamed = ImportDrawing("plain.eps", true);
    // No file has this name, so after Unload the drawing can come back only from the bytes in the
    // resource.
    renamed->SetFileName(u"Our logo");

    for (const auto& resource : {attached, unnamed, pasted, renamed})
        for (const auto& copy : GetStoredCopies(resource)) {
            // A PostScript box exists where PostScript was imported, and is 72 points wide there;
            // the two metafiles have an empty one.
            EXPECT_EQ(copy->GetEPSBbox().Width(), resource == renamed || resource == pasted ? 72 : 0);
            // The drawing is dropped and then asked for, so each copy has to rebuild it from what
            // was stored.
            copy->Unload();
            ExpectRedAboveBlue(copy->GetPreview({80, 80}, false).get());
        }
}

TEST_F(Eps, AResourceIsImportedAgainForAFinerOrAnInkDevice) {
    const auto resource = ImportDrawing("plain.eps", true);
    resource->ReloadForRC(600, 600, false);
    const TMetaFile* const fine = resource->GetMetafile();
    EXPECT_EQ(fine->GetXDPI(), 600);
    resource->ReloadForRC(300, 300, false);
    // The same pointer shows that nothing was imported again: 600 dots are good enough for a
    // device of 300.
    EXPECT_EQ(resource->GetMetafile(), fine);
    // Resolution would still do here, so it is the ink alone that calls for a new import.
    resource->ReloadForRC(300, 300, true);
    EXPECT_EQ(resource->GetMetafile()->GetColourOrder(), Kernel::ColourOrder::Cmyk);
}

// By its own profile, and by the host's remapper
TEST_F(Eps, AResourceThatIsImportedAgainKeepsItsColours) {
    WideDocument colours;
    document.colours = &colours;
    std::string hex;
    // 32 bytes to a line. The doubled percent sign in the format prints one, so every line of
    // digits is a comment to PostScript, the first byte's included.
    for (int count = 0; const BYTE byte : ReadFile(screenProfile))
        hex += FormatA(count++ % 32 ? "%02X" : "\n%% %02X", byte);
    Put("own.eps", Program("%%BeginICCProfile: (screen) -1 Hex" + hex + "\n%%EndICCProfile\n" + redPage));
    const auto import = [&](bool again) {
        const auto resource = ImportDrawing("own.eps", true);
        // 600 dots are finer than the first import, which forces a second one before the colour is
        // read.
        if (again)
            resource->ReloadForRC(600, 600, false);
        return GetColour(resource->GetPreview({72, 36}, false)->GetSourceView(), 36, 18);
    };
    const COLORREF converted = import(false);
    // Had the profile been ignored both times, the next check would hold as well; a colour other
    // than plain red shows that it was used.
    EXPECT_NE(converted, red);
    EXPECT_EQ(import(true), converted);

    // Set after the checks of the profile, since it turns every colour blue and would hide what
    // the profile does. The second import has to go through it too.
    document.SetTMFRemapper([](const CColour*, void*) -> CColour* { return new CRGBColour(RGB(0, 0, 255)); },
                            nullptr);
    for (const bool again : {false, true})
        EXPECT_EQ(import(again), RGB(0, 0, 255));
}

TEST_F(Eps, HostileHeadersPointNowhereOutsideTheFile) {
    // Damaged files may give many messages, which are swallowed here.
    const Setting quiet(Host().log, [](std::string_view) {});
    for (const char* option : {"--add-tiff4-preview --dpi 10", "--add-metafile-preview --dpi 10"})
        ForEachDamaged(WithPreview(option), 400, [](const File& file) {
            EPSData data;
            // The result is not looked at: offset and length must stay within the file also when
            // it is refused.
            EPSGetData(data, file);
            FilterEPS::IsEPS(file);
            // Added as size_t, so that two large values do not wrap round to a small sum and pass.
            EXPECT_LE(size_t(data.postscriptOffset) + data.postscriptLength, file.size());
        });
}
