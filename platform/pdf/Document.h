#pragma once

#include "platform/base/Errors.h"
#include "platform/codecs/Picture.h"
#include "platform/objects/RefCount.h"
#include "platform/pdf/Content.h"

namespace TovixPDF {

enum ErrorType { IoError = 2, ScopeError = 3, ValueError = 9, NonfatalError = 11 };

// Thrown for every type but NonfatalError, unless the handler has thrown something of its own
struct Error : CException {
    using CException::CException;
};

using ErrorHandler = void (*)(Document*, int type, const char* message);

// What SetParameter and SetValue know; HostCalls.h tells what it does.
namespace Key {
inline constexpr const char *Compatibility = "compatibility", *PdfX = "pdfx", *UserPassword = "userpassword",
                            *MasterPassword = "masterpassword", *Permissions = "permissions",
                            *OpenAction = "openaction", *FontOutline = "FontOutline",
                            *AutoSubsetting = "autosubsetting", *Warning = "warning",
                            *FontWarning = "fontwarning";
inline constexpr const char *Compress = "compress", *SubsetLimit = "subsetlimit",
                            *SubsetMinSize = "subsetminsize";
} // namespace Key

struct ImageOptions {
    enum Compression { Zip, Jpeg, Fax, Original };
    enum Mask { NoMask, OneBit, Soft, Fitting };

    // Jpeg yields to Zip where that is smaller, but for inks. Fax is for black and white, and Zip for
    // anything else. Original is Zip where the original cannot be taken.
    Compression compression = Zip;
    int         quality     = 85;

    Mask mask =
        NoMask;  // one bit hides where alpha is 0; Fitting is the least that holds the alpha and is allowed
    Ref    spot; // a grey picture in this ink
    double spotStrength = 1; // of its black
    Bytes  original;         // a JPEG or PNG file of these pixels, taken as it is when it is no larger
    bool   smooth = false;   // for readers that enlarge it

    // Of a picture in bands: so many pixels each way become one of the colours. Its mask keeps them all.
    int reduction = 1;

    // Of a picture that was made smaller, the whole one: a mask of one bit keeps its resolution, for thin
    // strokes would be lost. Empty: the mask is the picture's own.
    TovixIMG::Picture outline{};
};

// What of a picture in inks lies on the plate of a spot colour
struct Plate {
    Ref               spot;  // from Document::MakeSpotColour
    Colour            shown; // where there is no such ink, in process inks
    TovixPixels::View ink;   // a byte for each of the picture's pixels
};
using Plates = std::span<const Plate>;

// A picture that is too large to hold comes in bands of its width, from the top. The document takes nothing
// else until the last has come, and stores the picture once for each time.
class BandedImage {
public:
    virtual ~BandedImage() = default;

    virtual void    Add(const TovixIMG::Picture&, Plates = {}) = 0; // all have the same plates
    virtual Picture Finish()                                   = 0;
};

// The levels of some spot colours, and then of cyan, magenta, yellow and black
struct Mixture {
    std::vector<double> levels;
    Colour              shown; // what it looks like, in a device's space
};

// Where a link or bookmark leads. What is missing of the view stays as the reader has it.
struct Destination {
    int                page = 1; // counted from 1
    std::optional<int> left, top;
};

// A PDF file on its way to the disk: in memory are only the open page, and links, notes and fields. Lengths
// are points, y up. Narrow texts are UTF-8, and HostCalls.h lists the parameters and option lists. One thread
// at a time.
//
// What the chosen version or PDF/X level forbids is an error. An error in drawing or writing fails the
// document: Close reports that again, and the file is never made. An error in an argument leaves the document
// sound.
class Document {
public:
    explicit Document(ErrorHandler = nullptr);
    Document(const Document&)            = delete;
    Document& operator=(const Document&) = delete;
    ~Document(); // an open document leaves no file

    void SetParameter(std::string_view key, std::string_view value);
    void SetValue(std::string_view key, double);
    void SetInfo(std::string_view key, const CString&);

    // Bytes under a name, which is taken before a file's wherever one is read
    void CreateVirtualFile(const CString& name, Bytes);
    bool DeleteVirtualFile(const CString& name);

    bool Open(const CString& path, std::string_view options = {}); // false: the file cannot be created
    void Close(); // the file appears; parameters and handles are forgotten
    bool HasPassword() const;
    bool HasForeignPassword() const; // one with letters that versions before 1.7 have no codes for
    int  GetVersion() const;         // 13 to 17

    void     BeginPage(double width, double height, std::string_view options = {});
    void     EndPage(std::string_view options = {});
    bool     IsInPage() const;
    double   GetPageHeight() const;                       // of the open one
    int      GetPageNumber() const { return pageNumber; } // counted on from file to file
    Content& GetPage();

    // Handles; -1: it cannot be had, or is not allowed here. Layers of one name and visibility are one.
    int LoadIccProfile(const CString& name, std::string_view options = {});
    int DefineLayer(const CString& name, bool visible);

    // An ink with a plate of its own. Where there is none, it looks as the given colour of a device's space.
    Ref MakeSpotColour(const CString& name, const Colour& shown);

    // Mixtures, of one device's space, as colours of one space: all between them stays on the plates of its
    // inks, and looks like what lies between two where there are no such inks. No more than eight inks may be
    // in them. None: more than two need one ink each, if there is a spot colour among these.
    std::vector<Colour> MixInks(const std::vector<Ref>& spots, std::span<const Mixture>);

    // Glyphs takes any text, and is always embedded. Western names an installed font, and takes what CanShow
    // allows; under PDF/X it is Glyphs too. Null: the face cannot be embedded.
    enum class Encoding { Glyphs, Western };
    Font*       FindFont(const TovixFonts::FontFace::Ptr&, Encoding);
    static bool CanShow(const TovixFonts::FontFace&, std::u16string_view text); // as Western

    // Equal pictures with equal options are stored once. None: no pixels. One that has plates is always Zip.
    std::optional<Picture> AddImage(const TovixIMG::Picture&, const ImageOptions&, Plates = {});
    size_t                 GetMostPlates() const; // beside the process inks

    // Whether it would take fewer bytes than the other, each with its mask and packed as the options say
    bool IsSmaller(const TovixIMG::Picture&, const TovixIMG::Picture& other, const ImageOptions&) const;

    // Always as Zip, with a mask of one bit or a soft one where the options have any
    // Only one of those that are open at a time goes to the file as it comes; the others wait in memory.
    std::unique_ptr<BandedImage> StartImage(CSize, const ImageOptions&, bool waits = false);

    // Handles for the option lists of fields and media; -1 as above. A picture is centred in its box, or
    // fills it.
    int LoadFormFont(const CString& name);
    int LoadImage(const CString& file, ImageOptions::Mask);
    int MakeTemplate(int image, CSize size, CSize box, bool keepProportions);
    int CreateAction(std::string_view type, std::string_view options);

    // On the open page, whatever its transform
    void AddLink(const Box&, const Destination&);
    void AddWebLink(const Box&, const CString& address);
    void AddLaunchLink(const Box&, const CString& file);
    void AddNote(const Box&, const CString& contents, const CString& title, const CString& icon, bool open);
    void AddMedia(const Box&, std::string_view type, std::string_view options);
    void AddField(const Box&, const CString& name, std::string_view type, std::string_view options,
                  int turns = 0); // quarter ones, anticlockwise

    void AddFieldGroup(const CString& name, std::string_view options);
    int AddBookmark(const CString& title, int parent, const Destination&, bool open); // the top's parent is 0

    [[noreturn]] void Fail(ErrorType, const std::string& message);   // and the document with it
    [[noreturn]] void Refuse(ErrorType, const std::string& message); // only this call
    void              Warn(const std::string& message);

    // For what the file lacks though no call has failed: what PDF/X forbids, links, bookmarks and actions
    // that lead to pages which never came, and values that do not fit their fields. Each is one warning.
    void                     LeaveOut(const std::string& why);
    std::vector<std::string> TakeOmissions() { return std::exchange(omissions, {}); }

    // Nothing to the document: what its writers share, each page having a device of its own
    Kernel::CPtr<const Kernel::CRefCount> shared;

    struct Parts;

private:
    friend class Content;

    Picture AddLargeImage(const TovixIMG::Picture&, const ImageOptions&);

    ErrorHandler           handler;
    std::unique_ptr<Parts> parts;
    int                    pageNumber = 0;

    std::vector<std::string> omissions;
};

} // namespace TovixPDF
