#pragma once

#include "platform/common/Fingerprint.h"
#include "platform/objects/RawData.h"
#include "platform/pdf/Document.h"
#include "platform/pdf/Finish.h"
#include "platform/pdf/Options.h"

#include <deque>
#include <variant>

// What a document holds. For the sources of this folder only.

namespace TovixPDF {

struct Font {
    // How well a glyph's text is known. A certain one stays, for what has been written relies on it.
    enum Rank : BYTE { Unused, Unknown, Hinted, Certain };

    struct Glyph {
        Rank  rank  = Unused;
        float width = 0; // in thousandths of an em
    };

    TovixFonts::FontFace::Ptr face;
    Document::Encoding        encoding;
    Ref                       object; // from its first use on

    std::vector<Glyph>          glyphs; // by code
    std::map<uint32_t, CString> texts;

    double Append(std::string& codes, const TextRun&, size_t index); // answers the width that readers know

    // Of glyphs that stand for a text together. False: with what readers know of each, they do not get it.
    bool Tells(std::span<const TovixFonts::GlyphPlace>, std::u16string_view text, bool byGlyph);

private:
    uint32_t ToNumber(const TovixFonts::GlyphPlace&) const;
    Glyph&   Use(uint32_t number);
};

// What handles stand for
struct Profile {
    Ref  object;
    bool inks;
};
struct Layer {
    Ref  object;
    bool visible;
};
struct FormFont {
    Ref                       object;
    TovixFonts::FontFace::Ptr face;
};
struct Action {
    std::string                dictionary;
    std::optional<Destination> place; // then it lacks its end
    CString                    scriptName;
    Ref                        object; // from its first use on
};

struct Annotation {
    Box                        box;
    std::string                entries;
    std::optional<Destination> place;
    bool                       acts = false;
    Ref                        object;
};

struct Page {
    explicit Page(Document& owner) : content(owner) {}

    Ref                                     object;
    Box                                     media;
    std::map<std::string, Box, std::less<>> boxes;
    Content                                 content;
    std::map<std::string, std::string>      keyed; // entries that a later option list may replace
    Ref                                     defaultRgb, defaultCmyk;
    std::vector<Annotation>                 annotations;
};

struct Bookmark {
    std::string      entries;
    Destination      place;
    bool             open   = true;
    int              parent = 0;
    std::vector<int> children;
};

// A node of the tree of fields that has others below it
struct FieldGroup {
    Ref              object, parent;
    std::string      type; // the kind of button whose widgets are its kids; empty: its kids are fields
    std::string      entries;
    CString          value;
    std::vector<Ref> kids;
};

const char*  GetSpaceName(Colour::Space); // "/DeviceRGB"
T2DLtGeneral Fit(const Picture&, const Box&,
                 bool keepProportions); // its unit square into the middle of the box

struct SpotInk {
    std::string   name;
    Colour::Space shown; // that it has where there is no such ink
};

struct Document::Parts {
    explicit Parts(Document& owner) : document(owner) {}

    Syntax New() { return Syntax(document); }

    // Levels
    bool IsX() const { return !pdfx.empty(); }
    int  GetVersion() const { return IsX() ? 13 : version; }
    void Need(int leastVersion, const char* what); // else it refuses the call
    void NeedRgb();
    void NeedTransparency();
    bool LeavesOut(const char* what); // under PDF/X, with a warning

    template <class Kind>
    int Keep(Kind thing) {
        handles.push_back(std::move(thing));
        return int(handles.size()) - 1;
    }
    template <class Kind>
    Kind& Find(int handle) {
        if (size_t(handle) >= handles.size() || !std::holds_alternative<Kind>(handles[handle]))
            document.Refuse(ValueError, FormatA("Handle %d is unknown, or of another kind", handle));
        return std::get<Kind>(handles[handle]);
    }

    Page&  GetPage();
    Ref    GetState(const Effects&);
    Ref    PutProfile(Bytes, int channels);
    Syntax MakeRamp(std::span<const double> first, std::span<const double> last);
    Syntax MakeRamps(std::span<const Content::Stop>);
    Ref    MakeMixedSpace(std::span<const Ref> spotColours, std::span<const size_t> inks, Colour::Space shown,
                          const Syntax& program);
    Ref    MakeSpace(Plates); // of these, and then of the process inks
    void   Check(const Destination&);
    bool   IsMissing(const std::optional<Destination>&); // with a word to the host
    Syntax MakeDestination(const Destination&);
    Ref    PutTemplate(Content&, double width, double height, const T2DLtGeneral& turn = {});
    Ref    GetAction(const Options& list, const char* trigger); // none: not named, or left out
    Kernel::CPtr<Kernel::RefRawData>
                Read(const CString& name); // null: there is no such virtual or regular file
    void        ApplyPageOptions(Page&, std::string_view);
    void        Annotate(const Box&, const Syntax& entries, bool acts, Ref reserved = {},
                         const std::optional<Destination>& = {});
    FieldGroup* GetFieldParent(const CString& name);

    // At the end; those that answer give entries of the catalogue or the page
    void   FinishFonts();
    Syntax KeepAnnotations(Page&);
    void   FinishAnnotations();
    Syntax FinishBookmarks();
    Syntax FinishFields();
    Syntax FinishHandles();
    Syntax FinishOpening();
    Ref    FinishInfo();

    Document& document;

    int         version = 17; // in tenths
    std::string pdfx;
    Finishing   finishing;
    bool        subsets     = true;
    double      subsetLimit = 100, leastSubset = 0; // per cent of the glyphs; KB of the file
    std::string openView;

    struct FontFile {
        CString                   path;
        TovixFonts::FontFace::Ptr face{}; // once it is loaded
    };
    std::map<CString, FontFile>    fontFiles; // by the names that were given to them
    std::map<std::string, CString> info;

    std::map<CString, Kernel::CPtr<Kernel::RefRawData>> virtualFiles;

    CString                 path;
    std::unique_ptr<Output> output;
    ObjectFile              file;
    bool                    failed = false;
    std::string             openMode, outputIntent, extensions;
    Ref                     pageTree, openAction, closeAction, srgb, plainFont;

    std::optional<Destination> openPlace; // of the open action, if it leads to one
    std::set<std::string>      told;      // what has been left out, and why

    std::optional<Page> page;
    std::vector<Ref>    pages;

    // Of each page. They are written last, for a link may lead to a page that never comes.
    std::vector<std::pair<Ref, std::vector<Annotation>>> annotations;

    std::deque<std::variant<Profile, Layer, FormFont, Action, Picture>> handles;

    std::map<Effects, Ref>                  states;
    std::map<std::vector<BYTE>, Ref>        profiles;
    std::map<std::pair<CString, bool>, int> layers;
    std::map<std::string, Ref>              spots;
    std::map<Ref, SpotInk>                  spotInks;
    std::map<Fingerprint, Picture>          pictures; // by pixels and options
    std::map<std::pair<TovixFonts::FontFace::Ptr, Encoding>, Font*>
                     fontsByFace; // null: it cannot be embedded
    std::deque<Font> fonts;
    bool             hasRgbImages = false, hasInkImages = false;

    std::vector<Bookmark>         bookmarks{1}; // the first is the root
    std::map<CString, FieldGroup> groups;
    std::set<CString>             fieldNames;
    std::vector<Ref>              topFields;
};

} // namespace TovixPDF
