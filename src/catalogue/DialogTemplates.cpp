/*
 * Supplies the control lists of six dialogs from constant tables. Each table row names a control
 * by id, kind and text id, and a last table ties a dialog number to its rows. GetDialogTemplate
 * looks the number up and turns the rows into DialogControl values, loading the texts as it goes.
 * No state is kept between calls, so each call reads the strings afresh.
 */
#include "src/filters/DialogTemplates.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/scan/SourceManager.h"
#include "src/eps/FilterEPS.h"
#include "src/filters/ProfileMismatchDlg.h"
#include "src/filters/RasterExportDialog.h"
#include "src/oldfilters/LeadFileFilter.h"

#include <span>

namespace TovixGDI {

namespace {

using enum DialogControl::Kind;

// Holds a text id and not the text itself, because strings are loaded at run time and the tables
// are compile-time constants.
struct Row {
    int                 id;
    DialogControl::Kind kind;
    // 0 means that the control has no text of its own, as for the compression combo box; it then
    // gets an empty string.
    unsigned            text = 0; // in the string table
};

// The order of the rows is the order of the controls in the result, and the radio buttons come
// after the group they belong to. The ids do not rise with the rows (24147 and 24148 stand before
// 24144), so sorting by id would mix up the sequence.
constexpr Row exportRows[] = {{24149, Group, TextId::ColourFormat},
                              {ControlId::FormatRadio, Radio, TextId::OneBit},
                              {24147, Radio, TextId::FourBits},
                              {24148, Radio, TextId::EightBits},
                              {24144, Radio, TextId::Bits24},
                              {24145, Radio, TextId::Bits32},
                              {24146, Radio, TextId::Inks},
                              {25765, Group, TextId::Size},
                              {ControlId::Width, Number, TextId::Width},
                              {ControlId::Height, Number, TextId::Height},
                              {ControlId::Resolution, Combo, TextId::Resolution},
                              {0, Label, TextId::Dpi},
                              {ControlId::Memory, ReadOnly, TextId::MemoryNeeded},
                              {ControlId::CompressionGroup, Group, TextId::Compression},
                              {ControlId::CompressionLabel, Label, TextId::ExportCompression},
                              {ControlId::Compression, Combo},
                              {25274, Group, TextId::Palette},
                              {ControlId::PaletteRadio, Radio, TextId::WebSafe},
                              {25214, Radio, TextId::Optimised},
                              {25215, Radio, TextId::GreyPalette},
                              {25216, Radio, TextId::NoPalette},
                              {24442, Group, TextId::Dithering},
                              {ControlId::DitherRadio, Radio, TextId::NoDithering},
                              {25231, Radio, TextId::Ordered},
                              {24434, Radio, TextId::ErrorDiffusion},
                              {24723, Group, TextId::Options},
                              {ControlId::Transparent, Check, TextId::TransparentBackground},
                              {ControlId::Interlace, Check, TextId::Interlace},
                              {ControlId::IccProfile, Check, TextId::IccProfile},
                              {IDOK, Button, TextId::Ok},
                              {IDCANCEL, Button, TextId::Cancel}};

// Yes and No sit on IDOK and IDCANCEL, so the answer has to be told by those ids and not by IDYES
// and IDNO.
constexpr Row profileRows[] = {{ControlId::Fourth, Label, TextId::ProfileQuestion},
                               {ControlId::Third, Check, TextId::ProfileApplyToAll},
                               {IDOK, Button, TextId::Yes},
                               {IDCANCEL, Button, TextId::No}};

// ControlId::First to Fourth are shared between the tables: First is a list here and a combo box
// in scanRows. Such an id means something only together with its dialog number.
constexpr Row epsRows[] = {{0, Title, TextId::EpsTitle},
                           {ControlId::First, List, TextId::EpsResolution},
                           {ControlId::Second, List, TextId::EpsColourSpace},
                           {IDOK, Button, TextId::Ok},
                           {IDCANCEL, Button, TextId::Cancel}};

constexpr Row aviRows[] = {{0, Title, TextId::VideoTitle},
                           {ControlId::First, List, TextId::VideoCompressor},
                           {ControlId::Second, Number, TextId::VideoQuality},
                           {IDOK, Button, TextId::Ok},
                           {IDCANCEL, Button, TextId::Cancel}};

constexpr Row scannerRows[] = {{0, Title, TextId::ScannerTitle},
                               {ControlId::First, List, TextId::Scanner},
                               {IDOK, Button, TextId::Ok},
                               {IDCANCEL, Button, TextId::Cancel}};

// Here the ids run First, Third, Fourth, Second. Moving a row changes its place in the result, but
// code that finds the control by id is not affected.
constexpr Row scanRows[] = {{0, Title, TextId::ScanTitle},
                            {ControlId::First, Combo, TextId::Resolution},
                            {ControlId::Third, List, TextId::ScanColours},
                            {ControlId::Fourth, List, TextId::ScanFrom},
                            {ControlId::Second, Number, TextId::ScanPages},
                            {IDOK, Button, TextId::Ok},
                            {IDCANCEL, Button, TextId::Cancel}};

// The spans point into the tables above, which live as long as the program, so nothing is copied.
// A new dialog needs both its own table and an entry here.
const std::pair<int, std::span<const Row>> templates[] = {
    {CRasterExportDialog::IDD, exportRows}, {CProfileMismatchDlg::IDD, profileRows},
    {CEPSImportOptions::IDD, epsRows},      {AviCompressorDialog::IDD, aviRows},
    {ScannerChoice::IDD, scannerRows},      {ScanSettings::IDD, scanRows}};

} // namespace

// A dialog number without an entry is no error: the result is then an empty vector.
std::vector<DialogControl> GetDialogTemplate(int dialog) {
    std::vector<DialogControl> controls;
    // The search does not stop at a match, so each number must stand in the table once; two
    // entries with one number would have their rows joined.
    for (const auto& [number, rows] : templates)
        if (number == dialog)
            for (const Row& row : rows)
                controls.push_back({row.id, row.kind, row.text ? LoadLocalisedString(row.text) : CString()});
    return controls;
}

} // namespace TovixGDI
