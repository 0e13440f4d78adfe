/*
 * Turns objects into XML property trees and back, and makes from an object a variant whose values
 * differ wherever its class allows. Write and Read handle one fork of a session; ToXml and FromXml
 * wrap them for text. ValuesOf flattens such a text into a map from place to value, and With puts
 * one value back at a place. Vary joins these: it changes one place, reads an object from the text
 * and keeps it only if the value took. Gather, With and Vary must agree on how a place is spelled.
 */
#include "tests/stored/Varied.h"

#include "platform/base/Text.h"

#include <pugixml.hpp>

#include <algorithm>
#include <set>
#include <sstream>

namespace test {
namespace {

// Writing and reading must name the same fork, or reading finds no object.
constexpr const char* root = "document";

// A place is the path below the document element, each step with its index among siblings of the
// same name, then @ and the attribute. The Width of the second item in Steps is
// /Steps-0/item-1@Width.
void Gather(const pugi::xml_node& node, const std::string& place, Values& values) {
    // An empty element gets an entry too, with an empty class, so that Vary sees a part could
    // stand there.
    const bool isMissing = !node.first_attribute() && !node.first_child();
    if (isMissing || node.attribute(IClassProperty::CLASS_TAG))
        values[place + '@' + IClassProperty::CLASS_TAG] = node.attribute(IClassProperty::CLASS_TAG).value();
    for (const pugi::xml_attribute& attribute : node.attributes())
        if (attribute.name()[0] != '_')
            values[place + '@' + attribute.name()] = attribute.value();
    std::map<std::string, int> met;
    // The count is kept by name, so a child of another name in between does not shift the index;
    // With counts the same way.
    for (const pugi::xml_node& child : node.children())
        Gather(child, place + '/' + child.name() + '-' + std::to_string(met[child.name()]++), values);
}

std::string With(const std::string& xml, const std::string& place, const std::string& value) {
    pugi::xml_document document;
    document.load_string(xml.c_str());
    pugi::xml_node     node = document.document_element();
    std::istringstream steps(place.substr(0, place.find('@')));
    std::string        step;
    // The first getline drops the empty text before the leading slash. For /Steps-0/item-1 the
    // loop then sees Steps-0 and item-1; a place that starts with @ has no steps, and node stays
    // the document element.
    for (std::getline(steps, step, '/'); std::getline(steps, step, '/');) {
        const size_t      dash = step.rfind('-');
        const std::string name = step.substr(0, dash);
        pugi::xml_node    next = node.child(name.c_str());
        for (int index = std::stoi(step.substr(dash + 1)); index > 0; --index)
            next = next.next_sibling(name.c_str());
        // A step that is not there is added, which is how Vary can try a first item in an empty
        // list.
        node = next ? next : node.append_child(name.c_str());
    }
    const std::string   name      = place.substr(place.find('@') + 1);
    pugi::xml_attribute attribute = node.attribute(name.c_str());
    (attribute ? attribute : node.append_attribute(name.c_str())).set_value(value.c_str());
    std::ostringstream out;
    document.save(out, "", pugi::format_raw | pugi::format_no_declaration);
    return out.str();
}

// The names of all enumerations, and what else a text may have to be
const std::vector<std::string> texts{"All",
                                     "Alpha",
                                     "Alternate",
                                     "Ask",
                                     "AsteroidShip",
                                     "BSpline",
                                     "BarbFilledArrow",
                                     "Bell",
                                     "Beveled",
                                     "Bezier",
                                     "Bgr",
                                     "BigDiamond",
                                     "Blinds",
                                     "Bookmarks",
                                     "Boomerang",
                                     "Box",
                                     "Ccitt",
                                     "Cmyk Tiff",
                                     "Cmyk",
                                     "Colour",
                                     "Cover",
                                     "Crescent",
                                     "CurvedFilledArrow",
                                     "CurvedFilledArrowWithPoint",
                                     "CurvedSeeThroughArrowWithPoint",
                                     "Default",
                                     "Diamond",
                                     "DiamondFilled",
                                     "Direct",
                                     "Directional",
                                     "Dissolve",
                                     "DoubleArrowFilled",
                                     "DoubleBarb",
                                     "Edge",
                                     "Extended",
                                     "Fade",
                                     "FinishArrow",
                                     "FinishFilledArrow",
                                     "Fixed",
                                     "Flat",
                                     "Fly",
                                     "FullPage",
                                     "FullScreen",
                                     "Glitter",
                                     "Grayscale",
                                     "Grey",
                                     "GreyAlpha",
                                     "Ignore",
                                     "Jpeg",
                                     "Kymc",
                                     "Lanczos3",
                                     "Layers",
                                     "Left",
                                     "Linear",
                                     "LongFinishArrow",
                                     "Mask",
                                     "Masked",
                                     "Mitchell",
                                     "Mono",
                                     "MultiFinArrow",
                                     "Multiple",
                                     "NUp",
                                     "NUpRepeat",
                                     "Native",
                                     "Nearest",
                                     "None",
                                     "Normal",
                                     "OldNUp",
                                     "Overridden",
                                     "PDF 1.3",
                                     "PDF 1.4",
                                     "PDF 1.5",
                                     "PDF 1.7",
                                     "PDF/X-1",
                                     "PDF/X-1a",
                                     "PDF/X-3",
                                     "PacMan",
                                     "Pdf",
                                     "Png",
                                     "Process",
                                     "Projecting",
                                     "Push",
                                     "Random",
                                     "RepeatToFill",
                                     "Replace",
                                     "Rgb Tiff",
                                     "Rgb",
                                     "Right",
                                     "Round",
                                     "RoundFilled",
                                     "RoundSeeThrough",
                                     "Rounded",
                                     "SemiCircle",
                                     "SemiCircleFilled",
                                     "SepBlack",
                                     "SepCyan",
                                     "SepMagenta",
                                     "SepYellow",
                                     "Sequential",
                                     "SharpShield",
                                     "SharpTriangularArrowFilled",
                                     "SharpTriangularSeeThroughArrow",
                                     "Shield",
                                     "ShieldArrow",
                                     "SideFoldBook",
                                     "SideFoldBooklet",
                                     "SimpleFletch",
                                     "Sin",
                                     "Spline",
                                     "Spot",
                                     "Standard",
                                     "StepRepeat",
                                     "Strip",
                                     "Stripped",
                                     "ThickInner",
                                     "ThickInnerOuter",
                                     "ThickOuter",
                                     "ThinInnerOuter",
                                     "Thumbnails",
                                     "Tiled",
                                     "ToFit",
                                     "TopFoldBook",
                                     "TopFoldBooklet",
                                     "Transform",
                                     "Triangle",
                                     "TriangularArrow",
                                     "TriangularArrowFilled",
                                     "Uncover",
                                     "VerticalLine",
                                     "Wipe",
                                     "Zip",
                                     "0 0 1000 0 1000 1000",
                                     "2 1",
                                     "0.5",
                                     "{12345678-1234-1234-1234-123456789012}",
                                     "another"};

// The candidates come in the order in which they are tried. A value is numeric if strtod reads
// each word to its end; otherwise, and for an empty value, the whole list of texts is returned.
std::vector<std::string> GetOthers(const std::string& value) {
    std::istringstream words(value);
    std::string        up, down, word;
    bool               isNumber = !value.empty();
    // Each word moves by another amount, so equal numbers can become unequal. From 10 10 come 11
    // 12 and 5 5; from 0 0 come 1 2 and -1 -2, since half of zero would change nothing.
    for (int step = 1; words >> word; ++step) {
        char*        end;
        const double number = std::strtod(word.c_str(), &end);
        isNumber            = isNumber && !*end;
        up += FormatA("%g ", number + step);
        down += FormatA("%g ", number ? number / 2 : -step);
    }
    if (!isNumber)
        return texts;
    return {value == "0" ? "1" : "0", up, down, "7", "50", "1000"};
}

} // namespace

// Null gives a null Object, so callers can test the result of a failed cast or read.
Object Held(IPropHandler* object) {
    // A counted object must not be deleted outright, as others may hold shares in it. The deleter
    // therefore does nothing but hold one share, which is released when the deleter itself is
    // destroyed.
    if (const auto* const counted = dynamic_cast<const Kernel::CRefCount*>(object))
        return Object(object, [held = Kernel::CPtr<const Kernel::CRefCount>(counted)](IPropHandler*) {});
    return Object(object);
}

// The class name goes on the node beside the properties, because reading needs it to know what to
// create.
void Write(TCClassPropertySession& session, const IPropHandler& object) {
    IClassProperty* const node = session.CreateProperty(root);
    node->AddAttribute(IClassProperty::CLASS_TAG, object.GetOutputRuntimeClassName());
    EXPECT_TRUE(object.GetProperties(node));
}

Object Read(TCClassPropertySession& session) {
    IClassProperty* const node = session.GetFork(root, false);
    return node ? Held(node->ReadObject()) : nullptr;
}

std::string ToXml(const IPropHandler& object, bool withDefaults) {
    const auto session    = TCClassPropertySession::Create();
    session->saveDefaults = withDefaults;
    Write(*session, object);
    return session->WriteProperties(root);
}

// Null if the text cannot be read or yields no object, which Vary takes as a refused value.
Object FromXml(const std::string& xml) {
    const auto session = TCClassPropertySession::Create();
    return session->ReadProperties(root, xml) ? Read(*session) : nullptr;
}

Values ValuesOf(const IPropHandler& object) {
    pugi::xml_document document;
    // Defaults are included, so a property has its place in the map even while it holds its usual
    // value.
    document.load_string(ToXml(object, true).c_str());
    Values values;
    Gather(document.document_element(), {}, values);
    return values;
}

// One place after the other gets the first value that the class takes, and that leaves those before it.
Object Vary(const IPropHandler& object, Values& unchanged) {
    // A place with this many slashes gets no new parts. Classes that can hold one another could
    // otherwise make the tree grow without end.
    constexpr int         deepest = 4;
    std::string           xml     = ToXml(object, true);
    Object                varied  = FromXml(xml);
    std::set<std::string> seen;
    // The first map holds the original value of each place changed so far, the second the present
    // values of varied.
    Values                usual, own = ValuesOf(*varied);

    const auto change = [&](const std::string& place, const std::string& value) {
        const Object read = FromXml(With(xml, place, value));
        if (!read)
            return false;
        // The place joins usual before the check, so one check covers the new change and the
        // earlier ones.
        const auto [added, isNew] = usual.emplace(place, own[place]);
        Values now                = ValuesOf(*read);
        // Each changed place must still exist and differ from its original value. If a class turns
        // a tried 0 back into its usual 10, the value is refused; so is one that makes an earlier
        // place vanish or return to its original. An earlier place may still move to a third
        // value.
        if (!std::ranges::all_of(usual, [&](const auto& entry) {
                return now.contains(entry.first) && now[entry.first] != entry.second;
            })) {
            usual.erase(added);
            return false;
        }
        // The next text comes from the object, not from With, so it has the values as the class
        // took them and the places of any new part.
        varied = read;
        xml    = ToXml(*read, true);
        own    = std::move(now);
        return true;
    };
    // True means that the place needs no report, not that it changed: a class tag that has a name
    // already, or stands too deep, is left alone.
    const auto changeAny = [&](const std::string& place, const std::string& value) {
        if (!place.ends_with(IClassProperty::CLASS_TAG))
            return std::ranges::any_of(GetOthers(value), [&](auto& other) { return change(place, other); });
        std::string inList = place; // a missing part may be an empty list
        // This turns /Steps-0@_class into /Steps-0/item-0@_class.
        inList.insert(place.find('@'), "/item-0");
        return !value.empty() || std::ranges::count(place, '/') >= deepest ||
               std::ranges::any_of(CRuntimeClass::GetAll(), [&](const CRuntimeClass* kind) {
                   return change(place, kind->m_lpszClassName) || change(inList, kind->m_lpszClassName);
               });
    };
    for (auto next = own.begin(); next != own.end();) {
        // These are copies because change replaces own while both are still in use.
        const auto [place, value] = *next++;
        if (!seen.insert(place).second)
            continue;
        // After a success next may point into a map that is gone, and new places may have
        // appeared, so the walk starts over; seen skips the places already dealt with.
        if (changeAny(place, value))
            next = own.begin();
        else
            unchanged[place] = value;
    }
    return varied;
}

} // namespace test
