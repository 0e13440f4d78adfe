// Actions, links, notes, media and bookmarks

#include "platform/pdf/Parts.h"

namespace TovixPDF {
namespace {

// An address holds only printable ASCII.
std::string EncodeAddress(const CString& address) {
    std::string encoded;
    for (const BYTE byte : ToUtf8(address))
        encoded += byte > ' ' && byte < 0x7F ? std::string(1, char(byte)) : FormatA("%%%02X", byte);
    return encoded;
}

Syntax NameFile(Document::Parts& parts, const CString& name) {
    return parts.New() << "<</Type/Filespec/F" << Literal{ToUtf8(name)} << "/UF" << Text{name};
}

Syntax MakeWebAction(Document::Parts& parts, const CString& address) {
    return parts.New() << "<</S/URI/URI" << Literal{EncodeAddress(address)} << ">>";
}

Syntax MakeLaunchAction(Document::Parts& parts, const CString& file) {
    return parts.New() << "<</S/Launch/F" << NameFile(parts, file) << ">>>>";
}

Ref Embed(Document::Parts& parts, const CString& name) {
    const auto bytes = parts.Read(name);
    if (!bytes)
        parts.document.Refuse(IoError, FormatA("Cannot read '%s'", name));
    const Ref stream =
        parts.file.PutAsItIs({"/Type/EmbeddedFile", {bytes->GetData(), bytes->GetData() + bytes->GetSize()}});
    return parts.file.Put(NameFile(parts, TCFileName(name).GetTitle()) << "/EF<</F" << stream << ">>>>");
}

bool Overlap(const Box& a, const Box& b) {
    return a.left < b.right && b.left < a.right && a.bottom < b.top && b.bottom < a.top;
}

} // namespace

void Document::Parts::Check(const Destination& place) {
    if (place.page < 1)
        document.Refuse(ValueError, FormatA("There is no page %d", place.page));
}

bool Document::Parts::IsMissing(const std::optional<Destination>& place) {
    const bool missing = place && size_t(place->page) > pages.size();
    if (missing)
        document.LeaveOut(FormatA("page %d is not in the file", place->page));
    return missing;
}

Syntax Document::Parts::MakeDestination(const Destination& place) {
    Syntax array = New() << "[" << pages.at(place.page - 1) << "/XYZ";
    for (const std::optional<int>& side : {place.left, place.top})
        side ? array << *side : array << "null";
    return array << "null]";
}

int Document::CreateAction(std::string_view kind, std::string_view list) {
    const Options options(*this, ActionList, list);
    const CString type     = MakeLower(FromUtf8(kind));
    const auto    required = [&](const char* key) {
        if (!options.Has(key))
            Refuse(ValueError, FormatA("An action of type '%s' needs the option '%s'", kind, key));
        return options.GetText(key);
    };
    Syntax                     action = parts->New();
    std::optional<Destination> target;
    if (type == u"goto") {
        required("destination");
        const Options place = options.GetList("destination", DestinationList);
        const auto    side  = [&](const char* key) {
            return place.Has(key) ? std::optional(ToInt(place.GetNumber(key, 0))) : std::nullopt;
        };
        parts->Check(target.emplace(place.GetWhole("page").value_or(1), side("left"), side("top")));
        action << "<</S/GoTo/D";
    } else if (type == u"uri") {
        action << MakeWebAction(*parts, required("url"));
    } else if (type == u"submitform") {
        action << "<</S/SubmitForm/F<</FS/URL/F" << Literal{EncodeAddress(required("url"))} << ">>>>";
    } else if (type == u"launch") {
        action << MakeLaunchAction(*parts, required("file"));
    } else if (type == u"javascript") {
        action << "<</S/JavaScript/JS" << Text{required("script")} << ">>";
    } else if (type == u"resetform") {
        action << "<</S/ResetForm>>";
    } else {
        Refuse(ValueError, FormatA("Unknown type of action '%s'", kind));
    }
    return parts->Keep(
        Action{action.text, target, type == u"javascript" ? options.GetText("scriptname") : CString()});
}

Ref Document::Parts::GetAction(const Options& list, const char* trigger) {
    const std::optional handle = list.GetList("action", TriggerList).GetWhole(trigger);
    if (!handle)
        return {};
    Action& action = Find<Action>(*handle);
    if (!LeavesOut("actions") && !action.object)
        action.object = file.Reserve();
    return action.object;
}

void Document::Parts::Annotate(const Box& box, const Syntax& entries, bool acts, Ref reserved,
                               const std::optional<Destination>& place) {
    Page& open = GetPage();
    open.annotations.push_back(
        {box.Normalized(),
         (New() << "<</Type/Annot/Rect" << box.Normalized() << "/P" << open.object << entries).text, place,
         acts, reserved});
}

// Only now are the page's boxes known.
Syntax Document::Parts::KeepAnnotations(Page& ended) {
    const auto bleed = ended.boxes.find(ended.boxes.contains("BleedBox") ? "BleedBox" : "TrimBox");
    std::erase_if(ended.annotations, [&](const Annotation& annotation) {
        return IsX() && (annotation.acts || Overlap(annotation.box, bleed->second)) &&
               LeavesOut(annotation.acts ? "actions" : "annotations inside the bleed box");
    });
    if (ended.annotations.empty())
        return New();
    annotations.emplace_back(file.Reserve(), std::move(ended.annotations));
    return New() << "/Annots" << annotations.back().first;
}

void Document::Parts::FinishAnnotations() {
    for (const auto& [array, ofPage] : annotations) {
        std::vector<Ref> objects;
        for (const auto& [box, entries, place, acts, object] : ofPage) {
            if (IsMissing(place))
                continue;
            Syntax all = New() << entries;
            if (place)
                all << "/Dest" << MakeDestination(*place);
            objects.push_back(file.Put(all << ">>", object));
        }
        file.Put(New() << objects, array);
    }
}

void Document::AddLink(const Box& box, const Destination& place) {
    parts->GetPage();
    parts->Check(place);
    parts->Annotate(box, parts->New() << "/Subtype/Link/Border[0 0 0]", false, {}, place);
}

void Document::AddWebLink(const Box& box, const CString& address) {
    parts->Annotate(box, parts->New() << "/Subtype/Link/Border[0 0 0]/A" << MakeWebAction(*parts, address),
                    true);
}

void Document::AddLaunchLink(const Box& box, const CString& file) {
    parts->Annotate(box, parts->New() << "/Subtype/Link/Border[0 0 0]/A" << MakeLaunchAction(*parts, file),
                    true);
}

void Document::AddNote(const Box& box, const CString& contents, const CString& title, const CString& icon,
                       bool open) {
    std::string name = icon.empty() ? "Note" : "";
    for (const char* known : {"Comment", "Help", "Insert", "Key", "NewParagraph", "Note", "Paragraph"})
        if (CompareNoCase(icon, FromUtf8(known)) == 0)
            name = known;
    if (name.empty())
        LeaveOut(FormatA("readers have no icon '%s' for notes", name = ToUtf8(icon)));
    parts->Annotate(box,
                    parts->New() << "/Subtype/Text/C[1 1 0]/Name" << Name{name} << "/Open"
                                 << (open ? "true" : "false") << "/Contents" << Text{contents} << "/T"
                                 << Text{title},
                    false);
}

void Document::AddMedia(const Box& where, std::string_view type, std::string_view list) {
    const Options options(*this, MediaList, list);
    const Box     box  = where.Normalized();
    const CString name = options.GetText("file");
    parts->GetPage();
    if (type != "Movie" && type != "Screen" && type != "RichMedia")
        Refuse(ValueError, FormatA("Unknown type of annotation '%s'", type));
    if (parts->LeavesOut("media"))
        return;
    parts->Need(type == "Movie" ? 13 : type == "Screen" ? 15 : 17, "That kind of media annotation");
    if (name.empty())
        Refuse(ValueError, "A media annotation needs the option 'file'");

    const Ref self    = parts->file.Reserve();
    Syntax    entries = parts->New() << "/Subtype" << Name{type} << "/F 4/Border"
                                  << std::vector{0.0, 0.0, std::max(options.GetNumber("linewidth", 0), 0.0)};
    if (options.Has("title"))
        entries << (type == "RichMedia" ? "/Contents" : "/T") << Text{options.GetText("title")};
    Content appearance(*this);
    Picture poster;
    if (const std::optional handle = options.GetWhole("poster")) {
        poster = parts->Find<Picture>(*handle);
        appearance.Draw(poster, Fit(poster, {0, 0, box.Width(), box.Height()}, false));
    }
    entries << "/AP<</N" << parts->PutTemplate(appearance, box.Width(), box.Height()) << ">>";

    const CString mimeType = options.GetText("mimetype");
    if (type == "Movie") { // readers play it from beside the document
        entries << "/Movie<</F";
        parts->virtualFiles.contains(name) ? entries << Embed(*parts, name)
                                           : entries << NameFile(*parts, name) << ">>";
        if (poster.object && !poster.isTemplate)
            entries << "/Poster" << poster.object;
        entries << ">>";
    } else if (type == "Screen") {
        entries << "/A<</S/Rendition/OP 0/AN" << self << "/R<</S/MR/C<</S/MCD/P<</TF(TEMPACCESS)>>/D"
                << Embed(*parts, name);
        if (!mimeType.empty())
            entries << "/CT" << Literal{ToUtf8(mimeType)};
        entries << ">>>>>>";
    } else {
        const char* const kind  = mimeType.starts_with(u"video")   ? "/Video"
                                  : mimeType.starts_with(u"audio") ? "/Sound"
                                                                   : "/Flash";
        const Ref         asset = Embed(*parts, name);
        entries << "/RichMediaContent<</Assets<</Names[" << Text{TCFileName(name).GetTitle()} << asset
                << "]>>/Configurations[<</Subtype" << kind << "/Instances[<</Subtype" << kind << "/Asset"
                << asset << ">>]>>]>>/RichMediaSettings<</Activation<</Condition/XA>>>>";
        parts->extensions = "/Extensions<</ADBE<</BaseVersion/1.7/ExtensionLevel 3>>>>";
    }
    parts->Annotate(box, entries, true, self);
}

int Document::AddBookmark(const CString& title, int parent, const Destination& place, bool open) {
    std::vector<Bookmark>& all = parts->bookmarks;
    if (size_t(parent) >= all.size())
        Refuse(ValueError, FormatA("There is no bookmark %d", parent));
    parts->Check(place);
    all.push_back({(parts->New() << "/Title" << Text{title}).text, place, open, parent});
    all[parent].children.push_back(int(all.size()) - 1);
    return int(all.size()) - 1;
}

// A child comes after its parent, so going backwards needs no recursion. What leads to a missing page stays
// only for the sake of those below it.
Syntax Document::Parts::FinishBookmarks() {
    std::vector<Ref> objects(bookmarks.size());
    std::vector<int> shown(bookmarks.size()); // below each, when it is open
    for (size_t i = bookmarks.size() - 1; i > 0; --i) {
        const int parent = bookmarks[i].parent;
        if (!IsMissing(bookmarks[i].place))
            bookmarks[i].entries += (New() << "/Dest" << MakeDestination(bookmarks[i].place)).text;
        else if (!objects[i])
            continue;
        for (Ref* const object : {&objects[i], &objects[parent]})
            if (!*object)
                *object = file.Reserve();
        shown[parent] += 1 + (bookmarks[i].open ? shown[i] : 0);
    }
    if (!objects[0])
        return New();

    for (size_t i = 0; i < bookmarks.size(); ++i) {
        auto& [own, place, open, parent, children] = bookmarks[i];
        std::erase_if(children, [&](int child) { return !objects[child]; });
        for (size_t n = 0; n < children.size(); ++n) {
            Syntax ties = New() << "/Parent" << objects[i];
            if (n > 0)
                ties << "/Prev" << objects[children[n - 1]];
            if (n + 1 < children.size())
                ties << "/Next" << objects[children[n + 1]];
            bookmarks[children[n]].entries += ties.text;
        }
        Syntax entries = New() << "<<" << own;
        if (!children.empty())
            entries << "/First" << objects[children.front()] << "/Last" << objects[children.back()]
                    << "/Count" << (open ? shown[i] : -shown[i]);
        if (objects[i])
            file.Put(entries << ">>", objects[i]);
    }
    return New() << "/Outlines" << objects[0];
}

} // namespace TovixPDF
