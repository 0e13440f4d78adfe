/*
 * Keeps the options for printing a document, with the enums for their choices and the text names
 * of these. The setters are virtual but for SetPrintAllLayers, so a derived class can step in on a
 * change. Some getters weigh several settings: an override hides the print mode, and the mode in
 * turn decides whether blanks, copies and page filling count. The mark sizes are virtual fractions
 * of an inch, from which GetMargin works out the room beside the page. A job starts from a
 * document's settings, adds its own values and is stamped by InitForPrint.
 */
#pragma once

#include "platform/base/Rect.h"
#include "platform/objects/EnumNames.h"
#include "platform/objects/FieldsFwd.h"
#include "platform/objects/Object.h"

#include <memory>
#include <utility>

namespace TovixGDI {

// Archives hold the number, so the values must keep their places. PI_ModeOverridden is what
// GetPrintOverMode answers while an override is set.
enum PI_PrintMode : int { PI_ModeNormal, PI_ModeTiled, PI_ModeFixed, PI_ModeMultiple, PI_ModeOverridden };

// PI_OverNone has to stay 0, because GetPrintOverMode tests the override as a truth value. Job
// records hold these numbers, and in old ones a leading number below 10 is read as an override.
enum PI_PrintOverride : int {
    PI_OverNone,
    PI_OverToFit,
    PI_OverThumbnails,
    PI_OverTiled,
    PI_OverOldNUp,
    PI_OverSideFoldBook,
    PI_OverSideFoldBooklet,
    PI_OverTopFoldBook,
    PI_OverTopFoldBooklet,
    PI_OverNUp,
    PI_OverNUpRepeat,
    PI_OverStepRepeat
};

// PI_MultiFullPage keeps sheets from being shared, so inserted blanks and copies do not count with
// it. A new object starts with PI_MultiRepeatToFill.
enum PI_PrintMultiStyles : int { PI_MultiStandard, PI_MultiRepeatToFill, PI_MultiFullPage };
// CropOn holds for both the edge and the all style; CropOnEdge and CropOnAll tell them apart.
enum PI_CropStyle : int { PI_CropNone, PI_CropEdge, PI_CropAll };
enum PI_SeparationStyle : int { PI_SeparateProcess, PI_SeparateSpot };

// How a flattened area is sent: as a whole, or only what its object covers, in strips or through a mask
enum PI_OutputImage : int { PI_ImageNormal, PI_ImageStripped, PI_ImageMasked };

// How a document is printed. Laying out the sheet and drawing the marks is left to the host; lengths are in
// application units.
class CDocPrintInfoBase : public TCObject {
    TOVIX_CLASS(CDocPrintInfoBase)
public:
    // Init is not virtual, so construction sets the members of this class only. ReInit is the one
    // that a derived class can extend to reset its own as well.
    CDocPrintInfoBase() { Init(); }

    void                                       Init();
    virtual void                               ReInit() { Init(); }
    virtual std::unique_ptr<CDocPrintInfoBase> Clone() const;

    // ---- The layout of the sheet

    virtual void SetPrintMode(PI_PrintMode); // ends an override
    // Leaves the print mode as it is, so that mode counts again once the override goes back to
    // PI_OverNone.
    virtual void SetPrintOverride(PI_PrintOverride value) { printOverride = value; }
    virtual void SetPrintMulti(PI_PrintMultiStyles value) { printMulti = value; }
    virtual void SetGaps(int x, int y) { gapX = x, gapY = y; }
    virtual void SetMargins(bool automatic, int left, int top, int right, int bottom); // -1: as it is
    virtual void SetTileOverlap(int value) { tileOverlap = value; }
    virtual void SetTileToPrintableOnly(bool on) { tileToPrintableOnly = on; }
    virtual void SetNumThumbnails(int); // below 1: ignored
    virtual void SetScale(double);      // up to 0.001: ignored
    virtual void SetBleed(int value) { bleedDistance = value; }
    virtual void SetBleedOn(bool on) { bleedOn = on; }
    virtual void Set_nUpPrint(int across, int down); // and the override that goes with it
    // These two change the counts only. Unlike Set_nUpPrint they do not switch the override on.
    virtual void Set_nUp_NumX(int value) { nUpAcross = value; }
    virtual void Set_nUp_NumY(int value) { nUpDown = value; }
    // Blanks and copies are kept in any mode, though their getters show them only while sheets are
    // shared.
    virtual void Set_InsertedBlanks(int value) { insertedBlanks = value; }
    virtual void Set_MM_Copies(int value) { copies = value; }
    virtual void SetFillPage(bool on) { fillPage = on; }
    virtual void SetWorkAndTurn(bool on) { workAndTurn = on; }
    virtual bool SetBestFit(bool on) { return std::exchange(bestFit, on); } // both answer the previous value
    virtual bool SetAskedBestFit(bool on) { return std::exchange(askedBestFit, on); }
    void         SetPrintAllLayers(bool on) { printAllLayers = on; }

    PI_PrintMode        GetPrintMode() const { return printMode; }
    // With PI_OverTiled over PI_ModeFixed the answer is PI_ModeOverridden, not PI_ModeTiled. Code
    // that asks for a particular mode therefore finds none while an override is set.
    PI_PrintMode        GetPrintOverMode() const { return printOverride ? PI_ModeOverridden : printMode; }
    PI_PrintOverride    GetPrintOverride() const { return printOverride; }
    PI_PrintMultiStyles GetPrintMulti() const { return printMulti; }

    int    GetGapX() const { return gapX; }
    int    GetGapY() const { return gapY; }
    bool   GetAutoMargin() const { return autoMargin; }
    int    GetMarginLeft() const { return marginLeft; }
    int    GetMarginTop() const { return marginTop; }
    int    GetMarginRight() const { return marginRight; }
    int    GetMarginBottom() const { return marginBottom; }
    int    GetTileOverlap() const { return tileOverlap; }
    bool   GetTileToPrintableOnly() const { return tileToPrintableOnly; }
    int    GetNumThumbnails() const { return thumbnails; }
    double GetScale() const { return scale; }
    int    GetBleed() const { return bleedDistance; }
    int    GetBleedDistance() const { return bleedDistance; }
    bool   GetBleedOn() const { return bleedOn; }
    // The bleed in force. GetBleed and GetBleedDistance answer the stored distance even while
    // bleed is off.
    int    GetCurrentBleed() const { return bleedOn ? bleedDistance : 0; }
    int    Get_nUp_NumX() const { return nUpAcross; }
    int    Get_nUp_NumY() const { return nUpDown; }
    // With PI_ModeFixed and 5 copies, Get_MM_Copies answers 5, but 1 as soon as PI_MultiFullPage
    // or an override is set. The stored numbers are untouched and come back with the mode.
    int    Get_InsertedBlanks() const { return SharesSheets() ? insertedBlanks : 0; }
    int    Get_MM_Copies() const { return SharesSheets() ? copies : 1; }
    // Filling the page counts only in PI_ModeNormal without an override, whatever the flag says.
    bool   GetFillPage() const { return fillPage && GetPrintOverMode() == PI_ModeNormal; }
    bool   GetWorkAndTurn() const { return workAndTurn; }
    bool   GetBestFit() const { return bestFit; }
    bool   GetAskedBestFit() const { return askedBestFit; }
    bool   GetPrintAllLayers() const { return printAllLayers; }

    // ---- Marks

    virtual void SetCrop(PI_CropStyle value) { crop = value; }
    virtual void SetJobInformation(bool on) { jobInformation = on; }
    virtual void SetRegMarks(bool on) { regMarks = on; }
    virtual void SetRegMarksNeg(bool on) { regMarksNeg = on; }
    virtual void SetRegMarkStyle(int value) { regMarkStyle = value; }
    // The switch has a key among the stored properties, but the rectangle, length and width below
    // have none and need setting for each object.
    virtual void SetCutterRegMarks(bool on) { cutterRegMarks = on; }
    virtual void SetCutterRegMarkRect(const CRect& rect) { cutterRect = rect; }
    virtual void SetCutterRegMarkLength(int value) { cutterLength = value; }
    virtual void SetCutterRegMarkWidth(int value) { cutterWidth = value; }
    virtual void SetColourBar(bool on) { colourBar = on; }
    virtual void SetShadeBar(bool on) { shadeBar = on; }

    PI_CropStyle GetCrop() const { return crop; }
    bool         CropOn() const { return crop != PI_CropNone; }
    bool         CropOnEdge() const { return crop == PI_CropEdge; }
    bool         CropOnAll() const { return crop == PI_CropAll; }
    bool         GetJobInformation() const { return jobInformation; }
    bool         GetRegMarks() const { return regMarks; }
    bool         GetRegMarksNeg() const { return regMarksNeg; }
    int          GetRegMarkStyle() const { return regMarkStyle; }
    bool         GetCutterRegMarks() const { return cutterRegMarks; }
    const CRect& GetCutterRegMarkRect() const { return cutterRect; }
    int          GetCutterRegMarkLength() const { return cutterLength; }
    int          GetCutterRegMarkWidth() const { return cutterWidth; }
    bool         GetColourBar() const { return colourBar; }
    bool         GetShadeBar() const { return shadeBar; }

    // The cutter marks are not asked about here, and GetMargin makes no room for them either.
    bool  GetPrintMarksOn() const { return jobInformation || colourBar || shadeBar || regMarks || CropOn(); }
    CRect GetMargin() const; // the room that the marks need on each side

    // At 72000 units an inch these five come to 12000, 9000, 18000, 18000 and 8000; the division
    // drops a fraction. All but the corner gap enter GetMargin, so a derived class that changes
    // one of them changes the margin too.
    virtual int GetCornerGap() const { return GetUPI() / 6; }
    virtual int GetCropGap() const { return GetUPI() / 8; }
    virtual int GetCropSize() const { return GetUPI() / 4; }
    virtual int GetBarWidth() const { return GetUPI() / 4; }
    virtual int GetTextHeight() const { return GetUPI() / 9; }
    // The reach of a crop mark from the page, 3/8 of an inch by default; not virtual, but it
    // follows its two virtual parts.
    int         GetCropExtra() const { return GetCropSize() + GetCropGap(); }
    int         GetUPI() const;

    // ---- What is left to the printer, and how the rest is flattened

    virtual void SetAllAsBitmap(bool on) { allAsBitmap = on; }
    virtual void SetAutoRasterise(bool on) { autoRasterise = on; } // all, when much of a page is transparent
    virtual void SetPolyClipTrans(bool on) { polyClipTrans = on; }
    virtual void SetExpandCurves(bool on) { expandCurves = on; }
    virtual void SetNoExtLineStyles(bool on) { noExtLineStyles = on; }
    // Takes a plain number without a check. One outside the enum makes all three queries below
    // false, and the render tree then gets no transparency handling.
    virtual void SetOutputImage(int value) { outputImage = PI_OutputImage(value); }
    // One member holds the choice, so each of these three ends the other two. Strips and masks
    // become Transparency::Strip and Transparency::Mask in the render tree's settings.
    virtual void SetNormalImage() { outputImage = PI_ImageNormal; }
    virtual void SetStripImage() { outputImage = PI_ImageStripped; }
    virtual void SetMaskImage() { outputImage = PI_ImageMasked; }
    // Reaches the render tree as maskStripSize, just as the resolution below becomes transAreaDpi.
    virtual void SetStripSize(int value) { stripSize = value; }
    virtual void SetTransparentRes(int dpi) { transparentRes = dpi; }
    virtual void SetOPIImages(bool on) { opiImages = on; }
    virtual void SetSuppressImages(bool on) { suppressImages = on; }

    bool GetAllAsBitmap() const { return allAsBitmap; }
    bool GetAutoRasterise() const { return autoRasterise; }
    bool GetPolyClipTrans() const { return polyClipTrans; }
    bool GetExpandCurves() const { return expandCurves; }
    bool GetNoExtLineStyles() const { return noExtLineStyles; }
    int  GetOutputImage() const { return outputImage; }
    bool GetNormalImage() const { return outputImage == PI_ImageNormal; }
    bool GetStripImage() const { return outputImage == PI_ImageStripped; }
    bool GetMaskImage() const { return outputImage == PI_ImageMasked; }
    int  GetStripSize() const { return stripSize; }
    int  GetTransparentRes() const { return transparentRes; }
    bool GetOPIImages() const { return opiImages; }
    bool GetSuppressImages() const { return suppressImages; }

    // ---- Separations. Trap lengths of up to 72 units are ignored, and so are per cents of up to 0.001.

    virtual void SetEnableSeps(bool on) { enableSeps = on; }
    virtual void SetConvertPantone(bool on) { convertPantone = on; }
    virtual void SetColourSeparationType(PI_SeparationStyle value) { separationType = value; }
    virtual void SetPaperType(CString value) { paperType = std::move(value); }
    virtual void SetTrappingOn(bool on) { trappingOn = on; }
    // Takes per cents, as the getter gives them, and not the thousandths that the member holds.
    virtual void SetGraphicTrapPercentage(double);
    virtual void SetGraphicTrapMax(int);
    virtual void SetTextTrapValue(int);
    virtual void SetTextThreshold(int);

    bool               GetEnableSeps() const { return enableSeps; }
    bool               GetConvertPantone() const { return convertPantone; }
    PI_SeparationStyle GetColourSeparationType() const { return separationType; }
    CString            GetPaperType() const { return paperType; }
    bool               GetTrappingOn() const { return trappingOn; }
    // A stored 12346 comes out as 12.346, and the rounding in the setter turns that into 12346
    // again.
    double             GetGraphicTrapPercentage() const { return graphicTrapPercentage * 0.001; }
    int                GetGraphicTrapMax() const { return graphicTrapMax; }
    int                GetTextTrapValue() const { return textTrapValue; }
    int                GetTextThreshold() const { return textThreshold; }

    // ---- The job

    void InitForPrint(const CString& title, const CString& appName); // and now, as the user writes it
    // Date, time, program name and title are those of the last InitForPrint. A job record does not
    // carry them, so a loaded job needs that call again.
    const CString& GetPrintDate() const { return printDate; }
    const CString& GetPrintTime() const { return printTime; }
    const CString& GetAppName() const { return appName; }
    const CString& GetTitle() const { return title; }

    virtual void       SetDbaseEntries(const CArray<int>&); // the records of a mail merge; none: one of -1
    const CArray<int>& GetDbaseEntries() const { return dbaseEntries; }
    int                GetDbNumEntriesToPrint() const { return int(dbaseEntries.size()); }
    // The index is a place in the list and not a record number. With the entries 7 and 9, index 1
    // answers 9. Index 0 is there even without a merge and then answers -1.
    int                GetDbRecordID(int index) const { return dbaseEntries.at(index); }

    // ---- Stored forms

    void Serialize(CArchive&) override;
    // These go by the keys in Fields, not by position as Serialize does. Members without a key are
    // left out.
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    // What only a job has. Loading takes the rest from the document's settings.
    virtual void _SaveForPrinting(CArchive&);
    // The source gives the document's settings and is not changed. A derived class that stores
    // more has to read it back in the order in which its _SaveForPrinting wrote it.
    virtual void _LoadForPrinting(const CDocPrintInfoBase& source, CArchive&);

private:
    // Static, since the list holds pointers to members rather than values; the object to work on
    // is passed to each operation on it.
    static TovixFields::List<CDocPrintInfoBase> Fields();

    bool SharesSheets() const;

    // None of the numbers, flags and enums below has an initialiser. The constructor sets them
    // through the list in Fields, so a new member has to be entered there or it starts out
    // undefined.
    PI_PrintMode        printMode;
    PI_PrintOverride    printOverride;
    PI_PrintMultiStyles printMulti;
    PI_CropStyle        crop;
    PI_OutputImage      outputImage;
    PI_SeparationStyle  separationType;

    int    thumbnails, gapX, gapY, marginLeft, marginTop, marginRight, marginBottom, tileOverlap;
    int    bleedDistance, nUpAcross, nUpDown, insertedBlanks, copies;
    double scale;
    bool   autoMargin, bleedOn, askedBestFit, bestFit, fillPage, workAndTurn, tileToPrintableOnly;
    bool   printAllLayers;

    bool  jobInformation, regMarks, regMarksNeg, cutterRegMarks, colourBar, shadeBar;
    int   regMarkStyle, cutterLength, cutterWidth;
    CRect cutterRect;

    bool allAsBitmap, autoRasterise, polyClipTrans, expandCurves, noExtLineStyles, opiImages, suppressImages;
    int  transparentRes, stripSize;

    bool    enableSeps, convertPantone, trappingOn;
    int     graphicTrapPercentage; // thousandths
    int     graphicTrapMax, textTrapValue, textThreshold;
    CString paperType;

    CString     printDate, printTime, appName, title;
    CArray<int> dbaseEntries;
};

} // namespace TovixGDI

// Names stand in the order of the enum's values, as "Tiled" at place 1 for PI_ModeTiled. A new
// value needs its name at the matching place, here and in the tables below.
template <>
struct Kernel::EnumTraits<TovixGDI::PI_PrintMode> {
    static constexpr const char* c_names[] = {"Normal", "Tiled", "Fixed", "Multiple", "Overridden", ""};
};

// Place 4 is "OldNUp", the override that Set_nUpPrint sets; "NUp" at 9 is a different one.
template <>
struct Kernel::EnumTraits<TovixGDI::PI_PrintOverride> {
    // clang-format off
    static constexpr const char* c_names[] = {
        "None", "ToFit", "Thumbnails", "Tiled", "OldNUp", "SideFoldBook", "SideFoldBooklet", "TopFoldBook",
        "TopFoldBooklet", "NUp", "NUpRepeat", "StepRepeat", ""};
    // clang-format on
};

template <>
struct Kernel::EnumTraits<TovixGDI::PI_PrintMultiStyles> {
    static constexpr const char* c_names[] = {"Standard", "RepeatToFill", "FullPage", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::PI_CropStyle> {
    static constexpr const char* c_names[] = {"None", "Edge", "All", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::PI_SeparationStyle> {
    static constexpr const char* c_names[] = {"Process", "Spot", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::PI_OutputImage> {
    static constexpr const char* c_names[] = {"Normal", "Stripped", "Masked", ""};
};
