// What the tints of a page's spot colours look like
#include "platform/base/Text.h"
#include "platform/postscript/Painter.h"

#include <qpdf/QPDF.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFWriter.hh>

namespace postscript {
namespace {

constexpr size_t mostSpots = 64;

std::vector<Object> FindSpots(QPDF& document) {
    std::vector<Object> found;
    for (Object& object : document.getAllObjects())
        if (object.isArray() && object.getArrayNItems() == 4 &&
            object.getArrayItem(0).isNameAndEquals("/Separation") && object.getArrayItem(1).isName())
            found.push_back(object);
    Require(found.size() <= mostSpots);
    return found;
}

// These have no plate of their own. Our startup of Ghostscript names the inks of the process so.
bool IsProcess(const std::string& name) { return name == "None" || name.starts_with("Tovix."); }

// It does so with the marks for every plate too.
constexpr std::string_view everyPlate = "Tovix.All";

// A driver that takes the boxes of a chart
struct ChartReader {
    const std::vector<SpotTints*> rows;
    const bool                    inks;
    size_t                        boxes = 0;

    static int Answer(int command, void* block, stPS_CONFIG* config) {
        ChartReader& chart = *static_cast<ChartReader*>(config->driver);
        if (command == Open) {
            (*static_cast<stPSDEVCAP**>(block))->components = chart.inks ? 4 : 3;
        } else if (command == Poly) {
            const stPSDVPOLY& box    = *static_cast<stPSDVPOLY*>(block);
            const CPoint      corner = std::ranges::min(box.points, {}, [](CPoint p) { return p.x + p.y; });
            const size_t      column = corner.x / unitsPerPoint, row = corner.y / unitsPerPoint;
            if (row < chart.rows.size() && column < 256) {
                chart.rows[row]->colours[column] = box.colour;
                ++chart.boxes;
            }
        }
        return 0;
    }
};

} // namespace

std::string MakeTintChart(std::span<const BYTE> pdf) try {
    constexpr std::string_view mark = "/Separation";
    const std::string_view     text(reinterpret_cast<const char*>(pdf.data()), pdf.size());
    if (text.find(mark) == text.npos)
        return {};
    QPDF document;
    Read(document, pdf);
    const std::vector<Object> spots = FindSpots(document);
    if (spots.empty())
        return {};

    std::string content;
    Object      names = Object::newDictionary();
    for (size_t row = 0; row < spots.size(); ++row) {
        names.replaceKey(FormatA("/S%d", int(row)), spots[row]);
        content += FormatA("/S%d cs ", int(row));
        for (int column = 0; column < 256; ++column)
            content += FormatA("%f scn %d %d 1 1 re f\n", column / 255., column, int(row));
    }
    Object page = QPDFPageDocumentHelper(document).getAllPages().at(0).getObjectHandle();
    page.replaceKey("/MediaBox", Object::newArray(Object::Rectangle(0, 0, 256, double(spots.size()))));
    page.replaceKey("/Resources", Object::newDictionary({{"/ColorSpace", names}}));
    page.replaceKey("/Contents", Object::newStream(&document, content));
    QPDFWriter writer(document);
    writer.setOutputMemory();
    writer.write();
    const auto chart = writer.getBufferSharedPointer();
    return {reinterpret_cast<const char*>(chart->getBuffer()), chart->getSize()};
} catch (const std::bad_alloc&) {
    throw;
} catch (const std::exception&) {
    return {};
}

SpotColours ReadTintChart(std::span<const BYTE> pdf, std::span<const BYTE> plainChart, bool inks) try {
    QPDF document;
    Read(document, pdf);
    SpotColours             spots;
    std::vector<SpotTints*> rows;
    for (Object& spot : FindSpots(document)) {
        rows.push_back(&spots[spot.getObjectID()]);
        rows.back()->ink.name = spot.getArrayItem(1).getName().substr(1);
    }
    ChartReader reader{rows, inks};
    stPS_CONFIG config{ChartReader::Answer, &reader};
    DeviceLink  device(config);
    device.StartPage();
    T2DDblRect page;
    if (!ReadPage(plainChart, device, page) || reader.boxes < 256 * rows.size())
        return {};

    for (SpotTints* const row : rows) {
        row->ink.full       = row->colours[255];
        row->ink.everyPlate = row->ink.name == everyPlate;
        if (row->ink.everyPlate)
            row->ink.name = "All";
        if (row->ink.everyPlate || !IsProcess(row->ink.name))
            for (int i = 0; i < 256; ++i) {
                row->colours[i].ink     = &row->ink;
                row->colours[i].percent = (i * 100 + 127) / 255;
            }
    }
    return spots;
} catch (const std::bad_alloc&) {
    throw;
} catch (const std::exception&) {
    return {};
}

} // namespace postscript
