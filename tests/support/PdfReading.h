// What other programs make of a PDF file
#pragma once

#include "platform/base/Text.h"
#include "platform/pixels/ColourRows.h"
#include "tests/support/Files.h"
#include "tests/support/PageMeasure.h"

#include <gtest/gtest.h>

namespace test {

struct PdfOnDisk {
    TempFolder        folder;
    const std::string path = folder.Path("Überall.pdf");

    // The output of a command that has the file in place of %s, with runs of white space as one blank
    std::string Ask(const std::string& command) const {
        std::string words;
        for (const char letter : Run(FormatA(command, path)).output)
            if (!isspace(BYTE(letter)))
                words += letter;
            else if (!words.ends_with(' '))
                words += ' ';
        return words;
    }

    // Both are needed: only the second knows the operators of a page.
    void ExpectSound(const std::string& password = {}) const {
        const Outcome structure = Run("qpdf --check --password='" + password + "' " + path);
        EXPECT_EQ(structure.status, 0) << structure.output;
        EXPECT_EQ(Ask("(pdftoppm -r 20 -upw '" + password + "' %s >/dev/null)"), "");
    }

    // Every object, with the pages' operators uncompressed
    std::string Source() const {
        return Ask("qpdf --qdf --no-original-object-ids %s - | tr -cd '[:print:]\\n'");
    }

    Kernel::CPtr<TovixGDI::CLtBitmap> Poppler(int dpi = 72) const {
        EXPECT_EQ(Ask(FormatA("pdftoppm -singlefile -png -r %d %%s %s", dpi, folder.Path("page"))), "");
        return LoadPng(folder.Path("page.png"));
    }
};

inline COLORREF ColourAt(const TovixPixels::View& view, int x, int y) {
    TovixPixels::Colour32 colour = 0;
    if (x < view.width && y < view.height)
        TovixPixels::ReadAsSeen(view, x, y, 1, &colour);
    else
        ADD_FAILURE() << "no pixel at " << x << ", " << y;
    return colour & 0xFFFFFF;
}

inline int CountOf(std::string_view text, std::string_view piece) {
    int count = 0;
    for (size_t at = 0; (at = text.find(piece, at)) != text.npos; at += piece.size())
        ++count;
    return count;
}

} // namespace test
