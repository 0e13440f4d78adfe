#include "platform/pdf/Parts.h"

#include "platform/icm/OlderProfiles.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <numeric>

namespace TovixPDF {
namespace {

// A keyword of the hosts, what the file calls it, and the version that brought it
struct Keyword {
    std::string_view word, name;
    int              since = 13;
};

constexpr Keyword versions[] = {
    {"1.3", "", 13}, {"1.4", "", 14}, {"1.5", "", 15}, {"1.6", "", 16}, {"1.7", "", 17}};
constexpr Keyword levels[]      = {{"none", ""},
                                   {"PDF/X-1:2001", "PDF/X-1:2001"},
                                   {"PDF/X-1a:2001", "PDF/X-1a:2001"},
                                   {"PDF/X-3:2002", "PDF/X-3:2002"}};
constexpr Keyword views[]       = {{"retain", ""}, {"fitpage", "/Fit"}, {"fitwidth", "/FitH"}};
constexpr Keyword modes[]       = {{"", ""},
                                   {"none", "/UseNone"},
                                   {"bookmarks", "/UseOutlines"},
                                   {"thumbnails", "/UseThumbs"},
                                   {"fullscreen", "/FullScreen"},
                                   {"layers", "/UseOC", 15}};
constexpr Keyword transitions[] = {
    {"replace", "/R"},     {"split", "/Split"},       {"blinds", "/Blinds"},       {"box", "/Box"},
    {"wipe", "/Wipe"},     {"dissolve", "/Dissolve"}, {"glitter", "/Glitter"},     {"fly", "/Fly", 15},
    {"push", "/Push", 15}, {"cover", "/Cover", 15},   {"uncover", "/Uncover", 15}, {"fade", "/Fade", 15}};
constexpr Keyword groupSpaces[] = {
    {"devicegray", "/DeviceGray"}, {"devicergb", "/DeviceRGB"}, {"devicecmyk", "/DeviceCMYK"}};

// Printing conditions that a name is enough for
constexpr std::u16string_view registeredIntents[] = {u"CGATS TR 001", u"FOGRA27",  u"FOGRA28",  u"FOGRA29",
                                                     u"FOGRA39",      u"JC200103", u"JC200104", u"JCN2002"};

// Those that steer nothing here: errors are always reported, and an outline file has all the widths.
constexpr std::string_view idleParameters[] = {Key::Warning, Key::FontWarning, "iccwarning", "FontPFM"};

const Keyword& Look(Document& document, std::span<const Keyword> table, std::string_view word) {
    const auto found = std::ranges::find(table, word, &Keyword::word);
    if (found == table.end())
        document.Refuse(ValueError, FormatA("Unknown keyword '%s'", word));
    return *found;
}

std::string Describe(const CFileException& failure) {
    return FormatA(failure.m_cause == CFileException::diskFull ? "The disk is full: '%s'"
                                                               : "Cannot write '%s'",
                   failure.m_strFileName);
}

CString GetDate() {
    const time_t now = time(nullptr);
    tm           date;
    gmtime_r(&now, &date);
    return Format(u"D:%04d%02d%02d%02d%02d%02dZ", date.tm_year + 1900, date.tm_mon + 1, date.tm_mday,
                  date.tm_hour, date.tm_min, date.tm_sec);
}

Box Within(const Box& box, const Box& outer) {
    const Box cut{std::max(box.left, outer.left), std::max(box.bottom, outer.bottom),
                  std::min(box.right, outer.right), std::min(box.top, outer.top)};
    return cut.Width() > 0 && cut.Height() > 0 ? cut : outer;
}

// PDF/X wants a trim box, within the bleed box, within the page.
void NestBoxes(Page& page) {
    const Box trim = page.boxes["TrimBox"] = Within(page.boxes["TrimBox"], page.media);
    for (auto& [name, box] : page.boxes)
        box = Within({std::min(box.left, trim.left), std::min(box.bottom, trim.bottom),
                      std::max(box.right, trim.right), std::max(box.top, trim.top)},
                     page.media);
}

} // namespace

const char* GetSpaceName(Colour::Space space) {
    return space == Colour::Rgb ? "/DeviceRGB" : space == Colour::Cmyk ? "/DeviceCMYK" : "/DeviceGray";
}

Document::Document(ErrorHandler onError) : handler(onError), parts(std::make_unique<Parts>(*this)) {}
Document::~Document() = default;

void Document::Warn(const std::string& message) {
    if (handler)
        handler(this, NonfatalError, message.c_str());
}

void Document::LeaveOut(const std::string& why) {
    if (parts->told.insert(why).second)
        Warn("Something is missing in the file, or not as asked: " + why);
    omissions.push_back(why);
}

void Document::Refuse(ErrorType type, const std::string& message) {
    if (handler)
        handler(this, type, message.c_str());
    throw Error(message);
}

void Document::Fail(ErrorType type, const std::string& message) {
    parts->failed = true;
    parts->output.reset();
    Refuse(type, message);
}

void Document::Parts::Need(int leastVersion, const char* what) {
    if (GetVersion() < leastVersion)
        document.Refuse(ValueError, FormatA("%s needs PDF 1.%d", what, leastVersion % 10));
}

void Document::Parts::NeedRgb() {
    if (pdfx.starts_with("PDF/X-1"))
        document.Fail(ValueError, pdfx + " allows no RGB colours");
}

void Document::Parts::NeedTransparency() {
    if (GetVersion() < 14)
        document.Fail(ValueError,
                      (IsX() ? pdfx : "PDF 1.3") + " allows no opacity, blend modes or soft masks");
}

bool Document::Parts::LeavesOut(const char* what) {
    if (IsX())
        document.LeaveOut(FormatA("%s allows no %s", pdfx, what));
    return IsX();
}

void Document::SetParameter(std::string_view key, std::string_view value) {
    Finishing& finishing = parts->finishing;
    const auto early     = [&](std::string_view name) {
        if (key == name && parts->output)
            Refuse(ScopeError, FormatA("Parameter '%s' must be set before the document begins", key));
        return key == name;
    };
    const auto setLevel = [&](auto& level,
                              auto  wanted) { // what is in the file was checked against the old one
        if (level != wanted && !parts->file.IsEmpty())
            Refuse(ScopeError,
                   FormatA("Parameter '%s' must be set before anything is put into the document", key));
        level = wanted;
    };
    if (key == Key::Compatibility) {
        setLevel(parts->version, Look(*this, versions, value).since);
    } else if (key == Key::PdfX) {
        setLevel(parts->pdfx, Look(*this, levels, value).name);
    } else if (early(Key::UserPassword)) {
        finishing.userPassword = value;
    } else if (early(Key::MasterPassword)) {
        finishing.ownerPassword = value;
    } else if (early(Key::Permissions)) {
        const CStringArray words = Tokenize(FromUtf8(value), u" ");
        size_t             known = 0;
        for (const auto& [word, flag] : {std::pair{u"noprint", &finishing.noPrint},
                                         {u"nomodify", &finishing.noModify},
                                         {u"nocopy", &finishing.noCopy},
                                         {u"noannots", &finishing.noAnnotations}}) {
            *flag = std::ranges::count(words, word) > 0;
            known += std::ranges::count(words, word);
        }
        if (known < words.size())
            Refuse(ValueError, FormatA("Unknown permission in '%s'", value));
    } else if (key == Key::OpenAction) {
        parts->openView = Look(*this, views, value).name;
    } else if (key == Key::FontOutline) {
        const size_t end = value.find("==");
        if (end == value.npos)
            Refuse(ValueError, FormatA("'%s' names no font file", value));
        parts->fontFiles[FromUtf8(value.substr(0, end))] = {FromUtf8(value.substr(end + 2))};
    } else if (key == Key::AutoSubsetting) {
        parts->subsets = value != "false";
    } else if (std::ranges::count(idleParameters, key) == 0) {
        Warn(FormatA("Unknown parameter '%s'", key));
    }
}

void Document::SetValue(std::string_view key, double value) {
    constexpr int                                        efforts[] = {0, 1, 1, 2, 3, 4, 5, 6, 6, 6};
    constexpr std::pair<std::string_view, double Box::*> sides[]   = {
          {"llx", &Box::left}, {"lly", &Box::bottom}, {"urx", &Box::right}, {"ury", &Box::top}};
    if (!std::isfinite(value))
        Refuse(ValueError, FormatA("Value '%s' is not finite", key));

    for (const char* box : {"TrimBox", "BleedBox", "CropBox"})
        for (const auto& [name, side] : sides)
            if (key == FormatA("%s/%s", box, name)) {
                Page& page                                                  = parts->GetPage();
                page.boxes.try_emplace(box, page.media).first->second.*side = value;
                return;
            }
    if (key == Key::Compress)
        parts->file.level = efforts[std::clamp(ToInt(value), 0, 9)];
    else if (key == Key::SubsetLimit)
        parts->subsetLimit = value;
    else if (key == Key::SubsetMinSize)
        parts->leastSubset = value;
    else
        Warn(FormatA("Unknown value '%s'", key));
}

void Document::SetInfo(std::string_view key, const CString& text) {
    if (key.empty() || key.starts_with("GTS_") ||
        (key == "Trapped" && text != u"True" && text != u"False" && text != u"Unknown"))
        Warn(FormatA("Information '%s' cannot be set to that", key));
    else
        parts->info[std::string(key)] = text;
}

void Document::CreateVirtualFile(const CString& name, Bytes bytes) {
    parts->virtualFiles[name] = Kernel::MakePtr<Kernel::RefRawData>(bytes.data(), bytes.size());
}

bool Document::DeleteVirtualFile(const CString& name) { return parts->virtualFiles.erase(name) > 0; }

Kernel::CPtr<Kernel::RefRawData> Document::Parts::Read(const CString& name) {
    if (const auto found = virtualFiles.find(name); found != virtualFiles.end())
        return found->second;
    std::error_code ignored;
    return std::filesystem::is_regular_file(TCSafeAnsiFilenameRead(name), ignored)
               ? Kernel::RefRawData::Load(name)
               : nullptr;
}

bool Document::Open(const CString& path, std::string_view list) {
    if (parts->output || parts->failed)
        Refuse(ScopeError, "The document before has not been closed");
    if (parts->IsX() && parts->finishing.IsEncrypted())
        Refuse(ValueError, parts->pdfx + " allows no passwords");
    if (parts->GetVersion() < 17 && HasForeignPassword())
        Warn("Some readers have no codes for the letters of a password before PDF 1.7");
    const Options  options(*this, DocumentList, list);
    const Keyword& mode = Look(*this, modes, options.GetKeyword("openmode"));
    parts->Need(mode.since, "That open mode");
    parts->openMode    = mode.name;
    parts->openAction  = parts->GetAction(options, "open");
    parts->closeAction = parts->GetAction(options, "close");
    if (parts->openAction)
        parts->openPlace =
            parts->Find<Action>(*options.GetList("action", TriggerList).GetWhole("open")).place;
    parts->finishing.linearize       = options.GetBool("linearize");
    parts->finishing.temporaryFolder = options.GetText("tempdirname");
    try {
        parts->output = std::make_unique<Output>(path, parts->finishing, parts->GetVersion());
    } catch (const CFileException& error) {
        return TellUnsaved(error);
    }
    parts->path     = path;
    parts->pageTree = parts->file.Reserve();
    parts->file.Open(
        [this, own = parts.get()](Bytes bytes) {
        try {
            if (own->output)
                own->output->Write(bytes);
        } catch (const CFileException& failure) {
            Fail(IoError, Describe(failure));
        }
        },
        FormatA("1.%d", parts->GetVersion() % 10));
    return true;
}

bool Document::HasPassword() const { return parts->finishing.IsEncrypted(); }
bool Document::HasForeignPassword() const { return parts->finishing.HasForeignLetters(); }
int  Document::GetVersion() const { return parts->GetVersion(); }

Ref Document::Parts::FinishInfo() {
    const CString now = GetDate();
    info.emplace("Producer", u"TovixGDI");
    info.emplace("CreationDate", now);
    if (IsX()) {
        info.emplace("ModDate", info["CreationDate"]);
        info["GTS_PDFXVersion"] = pdfx.starts_with("PDF/X-1") ? u"PDF/X-1:2001" : FromUtf8(pdfx);
        if (pdfx.starts_with("PDF/X-1a"))
            info["GTS_PDFXConformance"] = FromUtf8(pdfx);
        if (info["Title"].empty())
            info["Title"] = TCFileName(path).GetTitle();
        if (info["Trapped"] != u"True")
            info["Trapped"] = u"False";
    }
    Syntax entries = New() << "<<";
    for (const auto& [key, text] : info)
        key == "Trapped" ? entries << Name{key} << Name{ToUtf8(text)} : entries << Name{key} << Text{text};
    return file.Put(entries << ">>");
}

Syntax Document::Parts::FinishHandles() {
    std::vector<Ref>       all, hidden;
    std::map<CString, Ref> scripts; // in the order that a tree of names wants
    for (const auto& handle : handles)
        if (const Layer* layer = std::get_if<Layer>(&handle)) {
            all.push_back(layer->object);
            if (!layer->visible)
                hidden.push_back(layer->object);
        } else if (const Action* action = std::get_if<Action>(&handle); action && action->object) {
            Syntax dictionary = New() << action->dictionary;
            if (IsMissing(action->place))
                dictionary = New() << "null"; // as if nothing named it
            else if (action->place)
                dictionary << MakeDestination(*action->place) << ">>";
            file.Put(dictionary, action->object);
        } else if (action && !action->scriptName.empty() && !LeavesOut("scripts")) {
            scripts[action->scriptName] = file.Put(New() << action->dictionary); // nothing else would run it
        }

    Syntax entries = New();
    if (!all.empty())
        entries << "/OCProperties<</OCGs" << all << "/D<</Order" << all << "/OFF" << hidden << ">>>>";
    if (!scripts.empty()) {
        entries << "/Names<</JavaScript<</Names[";
        for (const auto& [name, script] : scripts)
            entries << Hex{u"\uFEFF" + name} << script;
        entries << "]>>>>";
    }
    return entries;
}

// Some readers take no more than the first of several actions, so a place and a view are one destination.
Syntax Document::Parts::FinishOpening() {
    if (openView.empty())
        return openAction ? New() << "/OpenAction" << openAction : New();
    const Destination start,
        &first  = openPlace && size_t(openPlace->page) <= pages.size() ? *openPlace : start;
    Syntax view = New() << "[" << pages[first.page - 1] << openView;
    if (openView == "/FitH")
        first.top ? view << *first.top : view << "null";
    view << "]";
    return openAction && !openPlace
               ? New() << "/OpenAction<</S/GoTo/D" << view << "/Next" << openAction << ">>"
               : New() << "/OpenAction" << view;
}

void Document::Close() {
    // Whatever happens, the next document starts afresh.
    struct Renewal {
        Document&              document;
        std::unique_ptr<Parts> fresh = std::make_unique<Parts>(document);

        ~Renewal() {
            fresh->virtualFiles = std::move(document.parts->virtualFiles);
            document.parts      = std::move(fresh);
        }
    } renewal{*this};

    if (!parts->output || parts->failed)
        Refuse(ScopeError,
               parts->failed ? "The document has failed, and no file was made" : "No document is open");
    if (parts->page)
        EndPage();
    const std::vector<Ref>& pages = parts->pages;
    if (pages.empty())
        Fail(ScopeError, "The document has no pages");
    if (parts->IsX() && parts->outputIntent.empty())
        Fail(ValueError, parts->pdfx + " needs an output intent");

    parts->file.Put(parts->New() << "<</Type/Pages/Count" << int(pages.size()) << "/Kids" << pages << ">>",
                    parts->pageTree);
    parts->FinishFonts();
    parts->FinishAnnotations();

    Syntax catalogue = parts->New() << "<</Type/Catalog/Pages" << parts->pageTree << parts->outputIntent;
    catalogue << parts->FinishBookmarks() << parts->FinishFields() << parts->FinishHandles()
              << parts->extensions;
    if (!parts->openMode.empty())
        catalogue << "/PageMode" << parts->openMode;
    catalogue << parts->FinishOpening();
    if (parts->closeAction && parts->GetVersion() >= 14)
        catalogue << "/AA<</WC" << parts->closeAction << ">>";
    else if (parts->closeAction)
        Warn("An action on closing needs PDF 1.4");

    const Ref root = parts->file.Put(catalogue << ">>"), info = parts->FinishInfo();
    try {
        parts->file.Close((parts->New() << "/Root" << root << "/Info" << info).text,
                          ToUtf8(parts->info["CreationDate"] + parts->info["Title"]));
        parts->output->Close();
    } catch (const CFileException& failure) {
        Fail(IoError, Describe(failure));
    }
}

bool     Document::IsInPage() const { return parts->page.has_value(); }
Content& Document::GetPage() { return parts->GetPage().content; }
double   Document::GetPageHeight() const { return parts->GetPage().media.top; }

Page& Document::Parts::GetPage() {
    if (!page)
        document.Refuse(ScopeError, "No page is open");
    return *page;
}

void Document::Parts::ApplyPageOptions(Page& target, std::string_view list) {
    const Options options(document, PageList, list);
    for (const auto& [key, profile] :
         {std::pair{"defaultrgb", &target.defaultRgb}, {"defaultcmyk", &target.defaultCmyk}})
        if (const std::optional handle = options.GetWhole(key)) {
            const Profile& found = Find<Profile>(*handle);
            if (!found.object || found.inks != (profile == &target.defaultCmyk) ||
                pdfx.starts_with("PDF/X-1"))
                document.Refuse(ValueError, FormatA("That profile cannot be the '%s' of this page", key));
            *profile = found.object;
        }
    if (options.Has("transparency")) {
        const Keyword& space = Look(document, groupSpaces, options.GetKeyword("transparency"));
        if (GetVersion() >= 14)
            target.keyed["/Group"] = FormatA("<</S/Transparency/CS%s>>", space.name);
    }
    if (const std::string word = options.GetKeyword("transition"); !word.empty()) {
        const Keyword& transition = Look(document, transitions, word);
        Need(transition.since, "That transition");
        target.keyed["/Trans"] = FormatA("<</S%s>>", transition.name);
    }
    if (const double seconds = options.GetNumber("duration", 0); seconds > 0)
        target.keyed["/Dur"] = (New() << seconds).text;

    Syntax actions = New();
    for (const auto& [trigger, key] : {std::pair{"open", "/O"}, {"close", "/C"}})
        if (const Ref action = GetAction(options, trigger))
            actions << key << action;
    if (!actions.text.empty())
        target.keyed["/AA"] = "<<" + actions.text + ">>";
}

void Document::BeginPage(double width, double height, std::string_view options) {
    if (!parts->output || parts->page)
        Refuse(ScopeError, parts->page     ? "The page before has not ended"
                           : parts->failed ? "The document has failed"
                                           : "No document is open");
    if (!(width > 0 && height > 0 && width <= INT32_MAX && height <= INT32_MAX))
        Refuse(ValueError, "A page needs a width and a height");
    Page page(*this);
    page.media = {0, 0, width, height};
    parts->ApplyPageOptions(page, options);
    page.object = parts->pages.emplace_back(parts->file.Reserve());
    ++pageNumber;
    parts->page.emplace(std::move(page));
}

void Document::EndPage(std::string_view options) {
    parts->ApplyPageOptions(parts->GetPage(), options);
    Page page = std::move(*parts->page);
    parts->page.reset();
    if (parts->failed)
        return;

    // Until the page is in the file, the document is not sound.
    parts->failed = true;
    for (auto& [name, box] : page.boxes)
        box = box.Normalized();
    if (parts->IsX())
        NestBoxes(page);
    if (parts->IsX() && page.content.UsesRgb() && !page.defaultRgb)
        page.defaultRgb = parts->srgb =
            parts->srgb ? parts->srgb : parts->PutProfile(TovixICM::Bytes(TovixICM::SrgbOfVersion2()), 3);

    // A page that is blended in light shows mixed inks, and some readers then no longer take them apart.
    if (const auto group = page.keyed.find("/Group"); page.content.MixesInks() && group != page.keyed.end() &&
                                                      group->second.find("DeviceRGB") != std::string::npos)
        page.keyed.erase(group);

    // Else transparent inks would be mixed in RGB by some readers.
    if (parts->GetVersion() >= 14 && page.content.UsesInks() && !page.content.UsesRgb())
        page.keyed.try_emplace("/Group", "<</S/Transparency/CS/DeviceCMYK>>");

    Syntax spaces = parts->New();
    if (page.defaultRgb)
        spaces << "/DefaultRGB[/ICCBased" << page.defaultRgb << "]";
    if (page.defaultCmyk)
        spaces << "/DefaultCMYK[/ICCBased" << page.defaultCmyk << "]";

    Syntax entries = parts->New() << "<</Type/Page/Parent" << parts->pageTree << "/MediaBox" << page.media;
    for (const auto& [name, box] : page.boxes)
        entries << Name{name} << box;
    for (const auto& [key, value] : page.keyed)
        entries << key << value;
    // For readers a page lies on nothing, but paper is white.
    Syntax paper = parts->New();
    if (page.content.SeesPaper())
        paper << "q 1 g" << page.media.left << page.media.bottom << page.media.Width() << page.media.Height()
              << "re f Q\n";
    Stream      drawing{{}, {paper.GetBytes().begin(), paper.GetBytes().end()}};
    const Bytes drawn = page.content.Finish();
    drawing.bytes.insert(drawing.bytes.end(), drawn.begin(), drawn.end());
    entries << "/Contents" << parts->file.Pack(std::move(drawing));
    entries << page.content.GetResources(spaces) << parts->KeepAnnotations(page) << ">>";
    parts->file.Put(entries, page.object);
    parts->failed = false;
}

Ref Document::Parts::GetState(const Effects& effects) {
    if (const auto known = states.find(effects); known != states.end())
        return known->second;
    if (Effects{effects.overprint} != effects)
        NeedTransparency();
    Syntax state = New() << (effects.overprint ? "<</OP true/op true/OPM 1" : "<</OP false/op false/OPM 0");
    if (GetVersion() >= 14)
        state << "/ca" << effects.fillOpacity / 255.0 << "/CA" << effects.strokeOpacity / 255.0 << "/BM"
              << Name{effects.blendMode};
    return states[effects] = file.Put(state << ">>");
}

Syntax Document::Parts::MakeRamp(std::span<const double> first, std::span<const double> last) {
    const auto levelsOf = [](std::span<const double> levels) {
        return std::vector(levels.begin(), levels.end());
    };
    return New() << "<</FunctionType 2/Domain[0 1]/N 1/C0" << levelsOf(first) << "/C1" << levelsOf(last)
                 << ">>";
}

Syntax Document::Parts::MakeRamps(std::span<const Content::Stop> stops) {
    if (stops.size() == 2)
        return MakeRamp(stops[0].colour.Levels(), stops[1].colour.Levels());
    Syntax              ramps = New();
    std::vector<double> bounds;
    std::vector<int>    ends;
    for (size_t i = 1; i < stops.size(); ++i) {
        ramps << MakeRamp(stops[i - 1].colour.Levels(), stops[i].colour.Levels());
        if (i > 1)
            bounds.push_back(stops[i - 1].place);
        ends.insert(ends.end(), {0, 1});
    }
    return New() << "<</FunctionType 3/Domain[0 1]/Functions[" << ramps << "]/Bounds" << bounds << "/Encode"
                 << ends << ">>";
}

Ref Document::MakeSpotColour(const CString& name, const Colour& shown) {
    std::string ink = ToUtf8(name);
    if (ink.empty()) // those without one must not share a plate
        for (const double level : shown.Levels())
            ink += FormatA("%.0f ", level * 100);
    Colour none{shown.space};
    if (shown.space != Colour::Cmyk)
        none.levels.fill(1);
    const Syntax space = parts->New() << "[/Separation" << Name{ink} << GetSpaceName(shown.space)
                                      << parts->MakeRamp(none.Levels(), shown.Levels()) << "]";
    Ref& object = parts->spots[space.text];
    if (!object)
        parts->spotInks[object = parts->file.Put(space)] = {ink, shown.space};
    return object;
}

std::vector<Colour> Document::MixInks(const std::vector<Ref>& spots, std::span<const Mixture> mixtures) {
    const Mixture &     first = mixtures.front(), &last = mixtures.back();
    std::vector<size_t> used;
    for (size_t i = 0; i < first.levels.size(); ++i)
        if (std::ranges::any_of(mixtures, [&](const Mixture& mixture) { return mixture.levels[i] > 0; }))
            used.push_back(i);
    std::vector<Colour> colours;
    if (used.empty() || used[0] >= spots.size()) {
        std::ranges::transform(mixtures, std::back_inserter(colours), &Mixture::shown);
        return colours;
    }
    if (used.size() > 1 && mixtures.size() > 2)
        return {};
    Colour colour{Colour::Spot, {}, spots[used[0]], unsigned(used.size())};
    if (used.size() > colour.levels.size())
        Fail(ValueError, "Too many inks are mixed");
    for (const Mixture& mixture : mixtures) {
        for (size_t i = 0; i < used.size(); ++i)
            colour.levels[i] = mixture.levels[used[i]];
        colours.push_back(colour);
    }
    if (used.size() == 1)
        return colours;
    const Colour &from = colours.front(), &to = colours.back();

    // Where there are no such inks: the one that changes most tells how far the way from the first to the
    // last is gone, and each channel follows it in a straight line.
    size_t guide = 0;
    for (size_t i = 0; i < used.size(); ++i)
        if (std::abs(to.levels[i] - from.levels[i]) > std::abs(to.levels[guide] - from.levels[guide]))
            guide = i;
    const double way      = to.levels[guide] - from.levels[guide];
    const auto   channels = int(first.shown.Levels().size());
    Syntax       look     = parts->New() << "{" << int(used.size() - 1 - guide) << "index";
    for (int i = 0; i < channels; ++i) {
        const double start = first.shown.levels[i],
                     slope = way == 0 ? 0 : (last.shown.levels[i] - start) / way;
        look << "dup" << slope << "mul" << start - slope * from.levels[guide] << "add exch";
    }
    look << "pop";
    for (size_t i = 0; i < used.size(); ++i)
        look << channels + 1 << "-1 roll pop";
    look << "}";

    const Ref space = parts->MakeMixedSpace(spots, used, first.shown.space, look);
    for (Colour& mixed : colours)
        mixed.spot = space;
    return colours;
}

// Of some inks, which count on from the spot colours to cyan, magenta, yellow and black. The program leads to
// the space in which they are shown.
Ref Document::Parts::MakeMixedSpace(std::span<const Ref> spotColours, std::span<const size_t> inks,
                                    Colour::Space shown, const Syntax& program) {
    std::vector<Name> names;
    Syntax            colorants = New();
    for (const size_t ink : inks)
        if (ink < spotColours.size()) {
            names.push_back({spotInks.at(spotColours[ink]).name});
            colorants << names.back() << spotColours[ink];
        } else {
            names.push_back({std::array{"Cyan", "Magenta", "Yellow", "Black"}[ink - spotColours.size()]});
        }
    Syntax space = New() << "[/DeviceN" << names << GetSpaceName(shown);
    Ref&   known = spots[space.text + program.text];
    if (!known) {
        const auto limits = [](size_t count) {
            std::vector<int> pairs(2 * count);
            for (size_t i = 1; i < pairs.size(); i += 2)
                pairs[i] = 1;
            return pairs;
        };
        const Ref function = file.Pack(New() << "/FunctionType 4/Domain" << limits(inks.size()) << "/Range"
                                             << limits(Colour{shown}.Levels().size()),
                                       program.GetBytes());
        known              = file.Put(space << function << "<</Colorants<<" << colorants << ">>>>]");
        spotInks[known]    = {{}, shown};
    }
    return known;
}

// Where there are no such inks, each adds its look to the process inks: so do the parts of what was blended.
Ref Document::Parts::MakeSpace(Plates plates) {
    std::vector<Ref>    spotColours;
    std::vector<size_t> inks(plates.size() + 4);
    std::iota(inks.begin(), inks.end(), 0);
    Syntax look = New() << "{";
    for (const Plate& plate : plates)
        spotColours.push_back(plate.spot);
    for (size_t i = plates.size(); i-- > 0;) {
        look << "5 -1 roll"; // above the process inks, of which black is the last
        for (int ink = 3; ink >= 0; --ink)
            if (const double level = plates[i].shown.levels[ink]; level > 0)
                look << "dup" << level << "mul" << 6 - ink << "-1 roll add" << 5 - ink << "1 roll";
        look << "pop";
    }
    return MakeMixedSpace(spotColours, inks, Colour::Cmyk, look << "}");
}

// Readers of older files know no more than eight inks in one space.
size_t Document::GetMostPlates() const { return parts->GetVersion() < 16 ? 4 : 28; }

Ref Document::Parts::PutProfile(Bytes bytes, int channels) {
    return file.Pack(New() << "/N" << channels, bytes);
}

int Document::LoadIccProfile(const CString& name, std::string_view list) {
    const bool intent = Options(*this, ProfileList, list).GetKeyword("usage") == "outputintent";
    Syntax     entries =
        parts->New() << "/OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/OutputConditionIdentifier";
    if (intent && std::ranges::count(registeredIntents, name) > 0) {
        parts->outputIntent =
            (entries << Text{name} << "/RegistryName(http://www.color.org)/Info" << Text{name} << ">>]").text;
        return parts->Keep(Profile{{}, true});
    }

    const auto bytes   = parts->virtualFiles.contains(name) ? parts->Read(name) : nullptr;
    HPROFILE   profile = bytes ? TovixICM::OpenMemory({bytes->GetData(), bytes->GetData() + bytes->GetSize()})
                               : TovixICM::Open(name);
    if (parts->GetVersion() < 15 && TovixICM::HaveSameBytes(profile, TovixICM::Srgb()))
        profile = TovixICM::SrgbOfVersion2();

    const bool inks    = TovixICM::Space(profile) == TovixICM::Signature("CMYK"),
               printer = TovixICM::Class(profile) == TovixICM::Signature("prtr");
    if ((!inks && TovixICM::Space(profile) != TovixICM::Signature("RGB ")) ||
        TovixICM::Class(profile) == TovixICM::Signature("link") ||
        TovixICM::Version(profile) > (parts->GetVersion() < 15 ? 2 : 4) || (intent && !(inks && printer)))
        return -1;
    Ref& object = parts->profiles[{TovixICM::Bytes(profile).begin(), TovixICM::Bytes(profile).end()}];
    if (!object)
        object = parts->PutProfile(TovixICM::Bytes(profile), inks ? 4 : 3);
    if (intent)
        parts->outputIntent = (entries << "(Custom)/Info" << Text{TCFileName(name).GetName()}
                                       << "/DestOutputProfile" << object << ">>]")
                                  .text;
    return parts->Keep(Profile{object, inks});
}

int Document::DefineLayer(const CString& name, bool visible) {
    if (parts->GetVersion() < 15)
        return -1;
    const auto [known, isNew] = parts->layers.try_emplace({name, visible});
    if (isNew)
        known->second = parts->Keep(
            Layer{parts->file.Put(parts->New() << "<</Type/OCG/Name" << Text{name} << ">>"), visible});
    return known->second;
}

} // namespace TovixPDF
