// What the tints of a page's spot colours look like
#include "platform/base/Text.h"
#include "platform/postscript/Painter.h"

#include <qpdf/QPDF.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFWriter.hh>

namespace TovixPostScript {
namespace {

constexpr size_t mostInks = 64;

// A colour space and the names of its inks
struct NamedInks {
    Object              space;
    std::vector<Object> names;
};

std::vector<NamedInks> FindInks(QPDF& document) {
    std::vector<NamedInks> found;
    size_t                 count = 0;
    for (Object& object : document.getAllObjects()) {
        if (!object.isArray() || object.getArrayNItems() < 4)
            continue;
        Object named = object.getArrayItem(1);
        if (object.getArrayItem(0).isNameAndEquals("/Separation"))
            found.push_back({object, {named}});
        else if (object.getArrayItem(0).isNameAndEquals("/DeviceN") && named.isArray())
            found.push_back({object, named.getArrayAsVector()});
        else
            continue;
        count += found.back().names.size();
        Require(count <= mostInks && std::ranges::all_of(found.back().names, &Object::isName));
    }
    return found;
}

// These have no plate of their own. Our startup of Ghostscript names the inks of the process so.
bool IsProcess(const std::string& name) { return name == "None" || name.starts_with("Tovix."); }

// It does so with the marks for every plate too.
constexpr std::string_view everyPlate = "Tovix.All";

// A driver that takes the boxes of a chart
struct ChartReader {
    const std::vector<InkTints*> rows;
    const bool                   inks;
    size_t                       boxes = 0;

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
    const std::string_view text(reinterpret_cast<const char*>(pdf.data()), pdf.size());
    if (text.find("/Separation") == text.npos && text.find("/DeviceN") == text.npos)
        return {};
    QPDF document;
    Read(document, pdf);
    std::string content;
    Object      names = Object::newDictionary();
    int         row   = 0;
    for (const NamedInks& inks : FindInks(document)) {
        const std::string name = FormatA("/S%d", row);
        names.replaceKey(name, inks.space);
        content += name + " cs ";
        for (size_t ink = 0; ink < inks.names.size(); ++ink, ++row)
            for (int column = 0; column < 256; ++column) {
                for (size_t i = 0; i < inks.names.size(); ++i)
                    content += FormatA("%f ", i == ink ? column / 255. : 0.);
                content += FormatA("scn %d %d 1 1 re f\n", column, row);
            }
    }
    if (row == 0)
        return {};
    Object page = QPDFPageDocumentHelper(document).getAllPages().at(0).getObjectHandle();
    page.replaceKey("/MediaBox", Object::newArray(Object::Rectangle(0, 0, 256, double(row))));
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

SpotColours ReadTintChart(std::span<const BYTE> pdf, std::span<const BYTE> plainChart, bool inks,
                          const PSDVSPACES& spaces) try {
    QPDF document;
    Read(document, pdf);
    SpotColours            spots;
    std::vector<InkTints*> rows;
    for (const NamedInks& inks : FindInks(document)) {
        std::vector<InkTints>& tints = spots[inks.space.getObjectID()];
        tints.resize(inks.names.size());
        for (size_t i = 0; i < tints.size(); ++i) {
            tints[i].ink.name = Object(inks.names[i]).getName().substr(1);
            rows.push_back(&tints[i]);
        }
    }
    ChartReader reader{rows, inks};
    stPS_CONFIG config{ChartReader::Answer, &reader, false, spaces};
    DeviceLink  device(config);
    device.StartPage();
    T2DDblRect page;
    if (!ReadPage(plainChart, device, page) || reader.boxes < 256 * rows.size())
        return {};

    for (InkTints* const row : rows) {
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

} // namespace TovixPostScript
