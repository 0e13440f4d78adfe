#pragma once

#include "platform/objects/Object.h"

namespace TovixGDI {

// Asks whether the profile that a picture claims is right. The host shows it: Host().dialog gets a pointer to
// this model, with the number IDD, and answers true for Yes.
class CProfileMismatchDlg : public CObject {
    TOVIX_CLASS(CProfileMismatchDlg)

public:
    static constexpr int IDD = 2063;

    CProfileMismatchDlg(CString imageName, CString imageProfile, CString workingProfile,
                        bool offerApplyToAll);

    int  DoModal();      // IDOK for Yes, also when there is nobody to ask; IDCANCEL for No
    void OnInitDialog(); // DoModal calls it

    const CString imageName, imageProfile, workingProfile;
    const bool    offerApplyToAll; // false: the check box is hidden

    CString title, message, applyToAllCaption;
    bool    applyToAll = false; // the check box
};

} // namespace TovixGDI
