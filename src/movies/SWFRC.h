#pragma once

#include "src/movies/MotionRC.h"
#include "src/movies/SWFDevice.h"

#include <array>
#include <map>
#include <unordered_set>

namespace TovixGDI {

// Exports a document as a Flash movie, 740 units to the pixel:
//
//     CSWFScoutExporter writer;
//     writer.Init();
//     const CArray<int> order = {7};
//     CSWFRC context(&writer, &order, page, 24, RGB(255, 255, 255), false, 8, 0);
//     context.Create();
//     const CBrushSession red(&context, RGB(200, 0, 0));
//     context.SetAnimationInfo(7, u"ball", nullptr);
//     context.SetMotionTransform(motion);
//     context.StartObject();
//     context.Ellipse(box);
//     context.EndObject();
//     context.EndAnimationFrame(nullptr, false, 48, true, false);
//     if (!context.HasFailed())
//         context.WriteFile(name);
//
// Players draw no line thinner than a pixel. To have one as light as elsewhere, fill a narrow shape. On a
// page in pixels, lines of an odd width lie half a pixel beside those of bitmaps, as in PDF: for crisp ones,
// draw in units of half a pixel, along the middle of the pixels.
class CSWFRC : public CMotionRC {
public:
    // The writer, which has been initialised, and the animation IDs are borrowed. An ID's place in the list
    // is its object's depth; an object whose ID is missing there is not shown. The image setting stores
    // pictures without loss when it is 0, and from 1 to 100 as JPEG of that quality, which makes photographs
    // many times smaller.
    //
    // Each step that a morph shows lies one depth higher than the last, also in later runs of frames. So list
    // its ID as many times in a row as it shows steps in the whole movie; a step that is held counts once.
    //
    // The stage is measured in whole pixels of 740 units. A page in inches, such as 300 x 250 pixels of 750
    // units, becomes 304 x 253, and its pictures are resampled.
    CSWFRC(CSWFExporter*, const CArray<int>* animationIDs, const CRect& page, double framesPerSecond,
           COLORREF background, bool transparent, SWFVersion, int imageSetting);
    ~CSWFRC() override;

    using CMotionRC::Create;
    bool Create() override;
    void Render(CRenderer*) override;
    void StartObject() override;
    void EndAnimationFrame(TCProgress*, bool single, int frames, bool stopAtLast, bool stopAtFirst) override;
    void SetFrameActions(const CString& source) override { frameActions = source; }
    void PlayBackgroundSound(const CString& file) override;
    bool HasFailed() override; // version 4 was asked for and cannot hold the movie; the user is told

    // Throws CFileException. What was drawn without a later EndObject and EndAnimationFrame is not in the
    // movie: then HadError answers true afterwards.
    void WriteFile(const TCFileName&) override;

    T2DLtGeneral GetRasterTransform() const override { return GetCurrentTransform() + toPixels; }
    int          GetRasterDpi() const override { return 96; }
    double       GetDeviceDpi() const override { return GetRasterDpi(); }
    double       GetThinnestLine() const override { return CSWFDevice::unitsPerPixel; }
    double       GetDashUnit() const override { return CSWFDevice::unitsPerPixel; }
    using CMotionRC::GetDeviceClipRect;
    CRect GetDeviceClipRect() const override; // beyond which nothing is made
    CSize GetTransparentBitmapSize(const CRect&, double) const override;
    CRect AlignToPixels(const CRect& onDevice) const override;
    bool  FlattensBlendMode(Fill::BlendMode) const override;
    bool  NeedVectorText(const CString&, const CWordArray*) const override { return true; }

    // The device makes masks only of curves, so polygons reach it as such.
    using CMotionRC::PushClipArea;
    void PushClipArea(const T2DArrayPoint*, const CArray<int>* counts = nullptr,
                      const ClipParameters* = nullptr) override;

protected:
    void DoPolyCurve(const T2DPolyCurve&) override;
    void DoDrawBitmapResource(const IPictureResource&, const CBitmap&, const CRect&) override;
    bool IsCompatibleColourSpace(const CBitmap*) const override { return true; }

    double GetVisiblePixels() const override { return 1. / CSWFDevice::unitsPerTwip; } // a file has no finer

    CRect        GetShownArea() const override;
    PictureLimit GetPictureLimit() const override;

    RoadRules        GetRoadRules(bool isCurve) const override;
    const CGDIBrush* GetBrushForDevice(const CGDIBrush*) override;
    const CGDIPen*   GetPenForDevice(const CGDIPen*) override;

private:
    // An object at one time, as the writer is given it
    struct Pose {
        CPoint             move;
        double             scaleX = 1, scaleY = 1, skew = 0;
        int                rotation = 0;
        std::array<int, 4> colour   = {};

        bool operator==(const Pose&) const = default;
    };

    struct OnStage {
        int  sprite = -1;
        Pose pose;
        bool inThisFrame = true, isForOneFrame = false;
    };

    CRect  GetStageAnd(int stagesBeside) const;
    CRect  GetPixels(const CRect& onDevice) const;
    double Tween(const MotionTransform&, double time, FlashTweenEnvelope, double start, double end);
    int    GetRotation(const MotionTransform&, double time, double pathAngle);
    Pose   GetPose(const MotionTransform&, double share);
    void   LookThroughCamera(Pose&, double share);
    void   PositionPlacedSprite(const MotionPlacement&, int sprite, int depth, double share);
    void   RemoveFromStage(bool (*leaves)(const OnStage&));

    CSWFExporter*      writer;
    const CArray<int>* animationIDs;
    COLORREF           background;
    bool               transparent;
    SWFVersion         version;
    int                imageSetting;

    CompositeSettings       settings;
    T2DLtGeneral            toTwips, toPixels;
    std::unique_ptr<CDC>    memoryDC; // for measuring text
    CString                 frameActions;
    bool                    isPage = false; // what is being rendered, and not objects that may move
    Kernel::CPtr<CGDIBrush> foldedBrush;
    Kernel::CPtr<CGDIPen>   foldedPen;

    std::map<int, OnStage>       stage; // by depth
    std::unordered_set<int>      usedDepths;
    std::unordered_map<int, int> morphSteps; // shown so far, by animation ID
};

} // namespace TovixGDI
