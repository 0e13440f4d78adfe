#pragma once

#include "src/composite/CompositeRC.h"
#include "src/movies/MotionDevice.h"

#include <atomic>
#include <type_traits>
#include <unordered_map>

class TCProgress;

namespace TovixGDI {

// The render context of animations. For each object of a frame the host gives SetAnimationInfo and
// SetMotionTransform, and then, unless CanRecyclePlace answers true, draws it between StartObject and
// EndObject.
class CMotionRC : public CCompositeRC {
public:
    using FlashTweenEnvelope = CTweenOptions::FlashTweenEnvelope;

    explicit CMotionRC(const CRect& page);
    ~CMotionRC() override;

    // ---- The movie

    virtual bool Create() = 0;
    bool         Create(std::unique_ptr<CDevice>) override; // false unless it is a CMotionDevice

    // Shows the objects given since the last call, for one frame or for `frames`. The progress may be null.
    virtual void EndAnimationFrame(TCProgress*, bool single, int frames, bool stopAtLast,
                                   bool stopAtFirst)      = 0;
    virtual void SetFrameActions(const CString&)          = 0; // for the first frame of every later such call
    virtual void PlayBackgroundSound(const CString& file) = 0;
    virtual bool HasFailed() { return false; }
    virtual void WriteFile(const TCFileName&) = 0;

    void           SetAbort() { stopped = true; } // no more frames, for good; from any thread
    double         GetFPS() const { return rate; }
    CMotionDevice* GetMotionDevice() {
        return static_cast<CMotionDevice*>(GetDevice());
    } // null before Create

    // Kept here, since a motion device keeps none. The movie's colours and pictures of inks go through it.
    void                       SetColourTransform(const CGDIColourTransform*) override;
    const CGDIColourTransform* GetColourTransform() const override {
        return ForSurface(movieColours.get(), false);
    }

    // ---- Objects, as the device has them

    virtual void SetAnimationInfo(int id, const CString& name, void** hostData);
    virtual void SetMotionTransform(const MotionTransform&);
    virtual void SetMaskDepth(int depth, int hostValue); // -1: it is no mask
    virtual void SetMorphDrawing(bool); // as the next, it holds for all of an object: until after EndObject
    virtual void SetButtonDrawing(bool);
    virtual void StartObject();
    virtual void EndMorphDrawStep(); // each takes one frame, and the last all that are left
    // Up, over, down, and the area that answers. A look that is missing is the one before it, and without an
    // area the first look answers.
    virtual void EndButtonDrawStep();
    virtual void EndObject();

    // Both take only the rectangle's size: the clip lies at the object's origin. Scripts reach the timeline
    // of the movie in an object that is named "clip" as clip._subobject._submovie._subobject.
    virtual void DrawMovieClip(const CRect&, const TCFileName& video);
    virtual void DrawSWFClip(const CRect&, const TCFileName& movie);

    // The present motion transform is the camera's, with its position in the middle of the view. The first
    // rectangle of an export is the view at scale 1.
    virtual void DrawKeyframeCamera(const CRect&, int);

    // True: it has been placed as it was first drawn. It is known by its number alone, so ask only where its
    // drawing, name and scripts are still the same.
    virtual bool                     CanRecyclePlace(int id);
    virtual void                     MapAnimationID(int id, const MotionPlacement&);
    virtual CArray<MotionPlacement>* GetMotionPlacement() { return &placements; }

    virtual double GetTweenPosition(const MotionTransform&, double time, FlashTweenEnvelope); // 0 to 1

protected:
    // The angle is the path's, in radians.
    virtual CPoint GetMotionCurveLocation(const MotionTransform&, double* angle, double time);

    std::atomic<bool>       stopped = false;
    double                  rate    = 0;
    CRect                   page;
    MotionTransform         camera;      // at first it shows the page as it is
    T2DLtGeneral            cameraFrame; // from the page to the first camera's rectangle
    CArray<MotionPlacement> placements;

private:
    struct Measures;

    template <class... Parameters>
    void Forward(void (CMotionDevice::*)(Parameters...), std::type_identity_t<Parameters>...);

    Kernel::CPtr<const CGDIColourTransform>  movieColours;
    bool                                     cameraSeen = false;
    std::unordered_map<int, MotionPlacement> firstPlacements; // by animation ID
    std::unique_ptr<Measures>                measures;
};

} // namespace TovixGDI
