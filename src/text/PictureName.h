#pragma once

#include "platform/base/Rect.h"
#include "platform/base/Text.h"

class CDC;
struct T2DLtGeneral;

namespace TovixGDI {

class CGDIFont;

CGDIFont MakePictureNameFont(int height);

// Of a file its name alone: whoever gets the page must not learn the folders of whoever made it.
CString GetShownPictureName(const CString& name);

// What the host is told
CString DescribeMissingPicture(const CString& name);
CString DescribeReducedPicture(const CString& name);
CString DescribeDamagedPicture(const CString& name);
CString DescribeUndrawnPicture(const CString& name); // for want of memory

// Writes the name of a missing picture into the box that stands for it, if that is large enough on the
// device: an eighth of an inch high. The device context is left as it was; that of a bitmap does not know the
// page's resolution, which is only believed if it may be one.
void DrawPictureName(CDC&, const CRect& box, const T2DLtGeneral& toDevice, const CString& name,
                     double pageDpi);

} // namespace TovixGDI
