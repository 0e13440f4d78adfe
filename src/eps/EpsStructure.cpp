/*
 * Finds the PostScript program, the previews and the page box in an EPS file, with or without a
 * binary header in front. The constructor splits the bytes into views, FindBoundingBox scans the
 * comments of the PostScript view, and GetProgram gives what the interpreter is to run, under a
 * new EPSF head where the file lacks one. The views point into the caller's bytes, which must
 * outlive the object. The two functions that take a path read just the start of the file and turn
 * file errors into a negative answer.
 */
#include "src/eps/EpsStructure.h"

#include "platform/base/ByteReader.h"
#include "platform/objects/File.h"
#include "platform/postscript/Interpreter.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr DWORD  binaryMark = 0xC6D3D0C5;
// Seven numbers of 4 bytes: the mark, then an offset and a length for each of the three parts.
constexpr size_t headerSize = 28;

std::optional<CRect> ParseBox(std::string_view numbers) {
    const CString     text = FromCodePage(numbers.substr(0, 256), 1252);
    TCParseStringList list(text);
    // Braces evaluate from left to right, so the numbers are read in order. INT32_MIN stands for
    // one that could not be read, and a single such one discards the box.
    const std::array  read{list.GetNextLong(), list.GetNextLong(), list.GetNextLong(), list.GetNextLong()};
    if (std::ranges::count(read, INT32_MIN))
        return {};
    return CRect(read[0], read[1], read[2], read[3]);
}

} // namespace

EpsStructure::EpsStructure(Bytes file) : postscript(file) {
    ByteReader header(file);
    if (file.size() < headerSize || header.U32() != binaryMark)
        return;
    // Clamped so that subspan stays within the file. With 1000 bytes, offset 200 and length 900,
    // left is 800: the view gets 800 bytes and isCut is set.
    postscriptOffset    = DWORD(std::min<size_t>(header.U32(), file.size()));
    const size_t length = header.U32(), left = file.size() - postscriptOffset;
    postscript = file.subspan(postscriptOffset, std::min(length, left));
    isCut      = length > left;
    for (Bytes* preview : {&metafile, &tiff})
        if (const DWORD offset = header.U32(), length = header.U32();
            offset && !header.Part(offset, length).IsBad())
            *preview = file.subspan(offset, length);
}

std::optional<CRect> EpsStructure::FindBoundingBox(Search search) const {
    constexpr std::string_view keyword = "%%BoundingBox:";
    std::string_view           rest(reinterpret_cast<const char*>(postscript.data()), postscript.size());
    rest.remove_prefix(std::ranges::find_if(rest, [](char c) { return c >= ' ' && c <= '~'; }) -
                       rest.begin());
    if (!rest.starts_with("%!"))
        return {};

    while (!rest.empty()) {
        const std::string_view line(
            rest.begin(), std::ranges::find_if(rest, [](char c) { return c == '\r' || c == '\n'; }));
        rest.remove_prefix(line.size());
        // CR, LF and the pair CR LF each end one line; at the end of the text nothing more is
        // removed.
        rest.remove_prefix(rest.starts_with("\r\n") ? 2 : !rest.empty());

        if (!line.starts_with('%')) {
            if (search == Search::HeadComments)
                break;
        } else if (const size_t at = line.find(keyword); at != line.npos) {
            // A head search ends at the first line with the keyword, whatever it says. A search of
            // the whole file passes over one that defers to the end and takes the later box.
            if (search == Search::HeadComments || line.find("(atend)") == line.npos)
                return ParseBox(line.substr(at + keyword.size()));
        }
    }
    return {};
}

EpsStructure::Bytes EpsStructure::GetProgram(std::vector<BYTE>& storage) const {
    const Bytes            program = TovixPostScript::FindProgram(postscript);
    const std::string_view text(reinterpret_cast<const char*>(program.data()), program.size());
    if (text.substr(0, text.find_first_of("\r\n")).find("EPSF") != text.npos &&
        FindBoundingBox(Search::HeadComments))
        return program;
    const std::optional<CRect> box = FindBoundingBox(Search::WholeFile);
    // Where no document is embedded, find gives npos, the largest value, so the comparison is
    // false and the box is used.
    if (program.empty() || !box || box->IsRectEmpty() ||
        text.find("%%BeginDocument") < text.rfind("%%BoundingBox:"))
        return program; // the box may be that of a picture inside it

    const std::string head =
        FormatA("%%!PS-Adobe-3.0 EPSF-3.0\n%%%%BoundingBox: %d %d %d %d\n%%%%EndComments\n", box->left,
                box->top, box->right, box->bottom);
    storage.assign(head.begin(), head.end());
    storage.insert(storage.end(), program.begin(), program.end());
    return storage;
}

bool IsPostScriptFile(const CString& path) try {
    CFile file;
    BYTE  head[256];
    if (!file.Open(path, CFile::modeRead | CFile::shareDenyNone))
        return false;
    // The first 256 bytes of the PostScript have to suffice. A failure to seek or read throws and
    // ends as false.
    file.Seek(FindPostScript(path).offset, SEEK_SET);
    return !TovixPostScript::FindProgram({head, file.Read(head, sizeof head)}).empty();
} catch (const CFileException&) {
    return false;
}

PostScriptStretch FindPostScript(const CString& path) try {
    CFile      file(path, CFile::modeRead | CFile::shareDenyNone);
    BYTE       head[headerSize];
    ByteReader header({head, file.Read(head, sizeof head)});
    if (header.U32() != binaryMark)
        return {};
    const DWORD offset = header.U32(), length = header.U32();
    // The stretch holds signed numbers, so larger values give the default one, as does a header
    // too short to read.
    return header.IsBad() || std::max(offset, length) > INT32_MAX
               ? PostScriptStretch()
               : PostScriptStretch{int32_t(offset), int32_t(length)};
} catch (const CFileException&) {
    return {};
}

} // namespace TovixGDI
