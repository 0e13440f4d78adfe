/*
 * Puts the question about a picture's profile into words and has the host ask it. The constructor
 * keeps the names, OnInitDialog builds the texts from them, and DoModal does that before it runs
 * the dialog, so the host finds the model filled in.
 */
#include "src/filters/ProfileMismatchDlg.h"

#include "platform/base/Host.h"
#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"

namespace TovixGDI {

TOVIX_ABSTRACT_CLASS_IMPL(CProfileMismatchDlg, nullptr, 0)

CProfileMismatchDlg::CProfileMismatchDlg(CString name, CString claimed, CString working, bool offer)
    : imageName(std::move(name)),
      imageProfile(claimed.empty() ? LoadLocalisedString(TextId::UnknownProfile) : std::move(claimed)),
      workingProfile(std::move(working)), offerApplyToAll(offer) {}

// The product's name becomes a fourth argument, so that nothing in it is taken for a placeholder.
void CProfileMismatchDlg::OnInitDialog() {
    constexpr std::u16string_view product = u"%=ProductName%";
    CString                       text    = LoadLocalisedString(TextId::ProfileQuestion);
    // This happens before the names are inserted, so a picture's name that contains the same mark
    // stays as it is. Each turn removes one mark and adds none, so the loop ends.
    for (size_t at; (at = text.find(product)) != text.npos;)
        text.replace(at, product.size(), u"%4");

    const CString& name = Host().productName;
    message =
        FormatMessage(text, {imageName, imageProfile, workingProfile, name.empty() ? u"TovixGDI" : name});
    title             = LoadLocalisedString(TextId::ProfileTitle);
    applyToAllCaption = LoadLocalisedString(TextId::ProfileApplyToAll);
}

int CProfileMismatchDlg::DoModal() {
    OnInitDialog();
    // No answer from RunDialog counts as Yes.
    return RunDialog(this, IDD).value_or(true) ? IDOK : IDCANCEL;
}

} // namespace TovixGDI
