#include "src/filters/DialogTemplates.h"

#include "platform/base/Resources.h"
#include "platform/scan/SourceManager.h"
#include "src/eps/FilterEPS.h"
#include "src/filters/ProfileMismatchDlg.h"
#include "src/filters/RasterExportDialog.h"
#include "src/filters/Texts.h"
#include "src/oldfilters/LeadFileFilter.h"

#include <span>

namespace TovixGDI {

namespace {

using enum DialogControl::Kind;

struct Row {
    int                 id;
    DialogControl::Kind kind;
    unsigned            text = 0; // in the string table
};

constexpr Row exportRows[] = {
    {24149, Group, 20240},    {24143, Radio, 20241}, {24147, Radio, 20242},
    {24148, Radio, 20243},    {24144, Radio, 20244}, {24145, Radio, 20245},
    {24146, Radio, 20246},    {25765, Group, 20247}, {25766, Number, 20248},
    {25768, Number, 20249},   {24453, Combo, 20250}, {0, Label, 20251},
    {25770, ReadOnly, 20252}, {24374, Group, 20253}, {24375, Label, FilterText::ExportCompression},
    {24373, Combo},           {25274, Group, 20254}, {26313, Radio, 20255},
    {25214, Radio, 20256},    {25215, Radio, 20257}, {25216, Radio, 20258},
    {24442, Group, 20259},    {25148, Radio, 20260}, {25231, Radio, 20261},
    {24434, Radio, 20262},    {24723, Group, 20263}, {26036, Check, 20264},
    {24867, Check, 20265},    {26037, Check, 20266}, {1, Button, 20267},
    {2, Button, 20268}};

constexpr Row profileRows[] = {{2003, Label, FilterText::ProfileQuestion},
                               {2002, Check, FilterText::ProfileApplyToAll},
                               {1, Button, 20269},
                               {2, Button, 20270}};

constexpr Row epsRows[] = {
    {0, Title, 20271}, {2000, List, 20272}, {2001, List, 20273}, {1, Button, 20267}, {2, Button, 20268}};

constexpr Row aviRows[] = {
    {0, Title, 20274}, {2000, List, 20275}, {2001, Number, 20276}, {1, Button, 20267}, {2, Button, 20268}};

constexpr Row scannerRows[] = {
    {0, Title, 20277}, {2000, List, 20278}, {1, Button, 20267}, {2, Button, 20268}};

constexpr Row scanRows[] = {{0, Title, 20279},   {2000, Combo, 20250},  {2002, List, 20281},
                            {2003, List, 20282}, {2001, Number, 20280}, {1, Button, 20267},
                            {2, Button, 20268}};

const std::pair<int, std::span<const Row>> templates[] = {
    {CRasterExportDialog::IDD, exportRows}, {CProfileMismatchDlg::IDD, profileRows},
    {CEPSImportOptions::IDD, epsRows},      {AviCompressorDialog::IDD, aviRows},
    {ScannerChoice::IDD, scannerRows},      {ScanSettings::IDD, scanRows}};

} // namespace

std::vector<DialogControl> GetDialogTemplate(int dialog) {
    std::vector<DialogControl> controls;
    for (const auto& [number, rows] : templates)
        if (number == dialog)
            for (const Row& row : rows)
                controls.push_back({row.id, row.kind, row.text ? LoadLocalisedString(row.text) : CString()});
    return controls;
}

} // namespace TovixGDI
