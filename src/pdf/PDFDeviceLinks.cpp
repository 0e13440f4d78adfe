// The PDF device: links, notes and bookmarks

#include "src/pdf/PDFDevice.h"

namespace TovixGDI {

// Places links, notes and bookmarks in the PDF document: rectangles and points given in page
// coordinates are turned into PDF coordinates and handed to GetDocument(). Clickable areas go
// through MapBox, which maps two corners and swaps their heights, since PDF counts y upwards and
// wants the lower left corner first. Jump targets go through MapTarget and are then converted
// against the target page's rectangle, or against GetTrimOrigin if the caller gives none or an
// empty one.
TovixPDF::Box CPDFDevice::MapBox(const CRect& rect, const CRect& onPage) const {
    const CRect       placed = GetMapping().ApplyTo(rect, false);
    const T2DDblPoint first  = ConvertToPdf(placed.TopLeft(), onPage),
                      second = ConvertToPdf(placed.BottomRight(), onPage);
    return {first.x, second.y, second.x, first.y};
}

// A context's transform says where on the paper the page lies.
const CRect& CPDFDevice::GetTrimOrigin() const {
    return GetCurrentTransform() == T2DLtGeneral() ? trimBox : page;
}

// This page's context says nothing of another one.
CPoint CPDFDevice::MapTarget(CPoint target, const CRect* itsPage) const {
    return itsPage && !itsPage->IsRectEmpty() ? (scale + translation).ApplyTo(target) : MapPoint(target);
}

void CPDFDevice::AddLocalLink(CRect rect, int pageNumber) {
    GetDocument().AddLink(MapBox(rect, page), {pageNumber});
}

void CPDFDevice::AddAnchorLink(CRect rect, CPoint target, int pageNumber, const CRect* targetPage) {
    const CRect       onPage = targetPage && !targetPage->IsRectEmpty()
                                   ? (scale + translation).ApplyTo(*targetPage, false)
                                   : GetTrimOrigin();
    const T2DDblPoint place  = ConvertToPdf(MapTarget(target, targetPage), onPage);
    GetDocument().AddLink(MapBox(rect, page), {pageNumber, ToInt(place.x), ToInt(place.y + 1)});
}

void CPDFDevice::AddWebLink(CRect rect, CString url) {
    // At most one closing backslash goes: an address that ends in two keeps the first.
    if (url.ends_with(u'\\'))
        url.pop_back();
    GetDocument().AddWebLink(MapBox(rect, page), url);
}

void CPDFDevice::AddLaunchLink(CRect rect, CString file) {
    GetDocument().AddLaunchLink(MapBox(rect, page), file);
}

void CPDFDevice::AddNote(CPoint position, CSize inPoints, const CString& contents, const CString& title,
                         const CString& iconName, bool open) {
    // The size goes through the scale alone, since a shift must not change an extent. The position
    // becomes the upper left corner, and the height is taken off downwards from it.
    const T2DDblSize  size   = scale.ApplyTo(T2DDblSize(inPoints));
    const T2DDblPoint corner = ConvertToPdf(MapPoint(position));
    GetDocument().AddNote({corner.x, corner.y - size.cy, corner.x + size.cx, corner.y}, contents, title,
                          iconName, open);
    TellOmissions();
}

int CPDFDevice::AddBookMark(CString text, int parent, int pageNumber, bool open) {
    return GetDocument().AddBookmark(text, parent, {pageNumber}, open);
}

int CPDFDevice::AddBookMarkAt(const CString& text, int parent, int pageNumber, T2DDblPoint place, bool open) {
    // A place below zero is moved onto the edge: (-3, 700) becomes (0, 700).
    return GetDocument().AddBookmark(
        text, parent, {pageNumber, std::max(ToInt(place.x), 0), std::max(ToInt(place.y), 0)}, open);
}

int CPDFDevice::AddBookMark(CString text, int parent, int pageNumber, CPoint target, bool open,
                            const CRect* targetPage) {
    const CRect& onPage = targetPage && !targetPage->IsRectEmpty() ? *targetPage : GetTrimOrigin();
    return AddBookMarkAt(text, parent, pageNumber, ConvertToPdf(MapTarget(target, targetPage), onPage), open);
}

int CPDFDevice::AddPageBookMark(CString text, int parent, int pageNumber, bool open, CRect pageRect) {
    // The page size is set before the origin is converted, and it stays set after this call.
    SetCurrentPageSize(pageRect);
    return AddBookMarkAt(text, parent, pageNumber, ConvertToPdf(CPoint()), open);
}

} // namespace TovixGDI
