#pragma once

#include "platform/common/Locks.h"
#include "platform/geometry/Counts.h"
#include "platform/geometry/Curve.h"
#include "src/attributes/AttributeStack.h"
#include "src/pixelops/BlendMode.h"
#include "src/render/Device.h"

#include <deque>
#include <functional>

class T2DMesh_Net;

namespace TovixGDI {

class CClip;
class CColourMapper;
class CFilterParams;
class CGDIBrush;
class CLayerEffects; // the host's
class CPath;

struct RenderContextLayer {
    CRect           rect;
    int             opacity          = 255;
    bool            knockout         = false;
    bool            isolatedBlending = false;
    Fill::BlendMode blendMode        = Fill::Normal;
};

struct MeshTransformPair {
    const T2DMesh_Net* mesh       = nullptr;
    int                transforms = 0; // world transforms pushed since the mesh was
};

struct CInvalidArea {
    CRect area;
    bool  combineWithNext = false;
};

using InvalidAreas = std::deque<CInvalidArea>; // the newest first

// The lowest layer of every render context: it owns the device and keeps the drawing state in stacks.
// What is pushed is borrowed, and must outlive its time there. Where a stack needs an attribute, null stands
// for the one that does nothing. A pop without a push changes nothing and answers null.
class CRenderContextStack {
public:
    CRenderContextStack();
    virtual ~CRenderContextStack();
    CRenderContextStack(const CRenderContextStack&)            = delete;
    CRenderContextStack& operator=(const CRenderContextStack&) = delete;

    // What has been pushed and not popped stays in force when the next page is rendered, and must still live;
    // but clips do not. A renderer must pop what it pushes. A bitmap's context drops everything.
    virtual bool Create(std::unique_ptr<CDevice>);
    virtual void Init();    // after Create: pushes the attributes that lie below the host's
    virtual void Destroy(); // deletes the device and empties every stack

    virtual const CDevice* GetDevice() const { return device.get(); }
    virtual CDevice*       GetDevice() { return device.get(); }

    // Between the two, nothing is drawn behind the caller's back. They nest, and answer the depth.
    virtual int ForceSynchronousRender() { return 0; }
    virtual int ReleaseSynchronousRender() { return 0; }

    // Paint. A new context has neither brush nor pen: nothing shows before one is pushed. It is borrowed:
    // after PushBrush(CGDIBrush::CreateSolidBrush(red).get()) the brush is gone, and drawing crashes. The
    // sessions of Sessions.h keep their own.
    virtual void             PushPen(const CGDIPen*);
    virtual const CGDIPen*   PopPen();
    virtual const CGDIPen*   CurrentPen() const { return stacks.pens.Top(); }
    virtual void             PushBrush(const CGDIBrush*);
    virtual const CGDIBrush* PopBrush();
    virtual const CGDIBrush* CurrentBrush() const { return stacks.brushes.Top(); }
    virtual void             PushEdge(const CGDIPen*); // a brush stroke, not soft; plain lines do nothing
    virtual const CGDIPen*   PopEdge();
    virtual const CGDIPen*   CurrentEdge() const { return stacks.edges.Top(); }
    virtual void             PushFont(const CGDIFont*);
    virtual const CGDIFont*  PopFont();
    virtual const CGDIFont*  CurrentFont() const { return stacks.fonts.Top(); }
    virtual void             PushPath(const CPath*);
    virtual const CPath*     PopPath();
    virtual const CPath*     CurrentPath() const { return stacks.paths.Top(); }
    virtual void             PushPaperTexture(const CFill*, int flag);
    virtual const CFill*     PopPaperTexture();
    virtual bool             CurrentPaperTexture(const CFill** texture, int& flag) const; // false: none

    virtual bool              IsNoFill() const;  // of the current brush
    virtual const CLineStyle* LineStyle() const; // of the current pen

    // Colour. The mapper changes the colours of metafiles that are played, not those of brushes and pens. On
    // a page in inks, what is recoloured is in tints of the inks: darker and stronger than those of RGB.
    virtual void                 PushColourMapper(const CColourMapper*);
    virtual const CColourMapper* PopColourMapper();
    virtual const CColourMapper* CurrentColourMapper() const { return stacks.colourMappers.Top(); }
    virtual void                 PushReColour(const CColour*);
    virtual const CColour*       PopReColour();
    virtual const CColour*       CurrentReColour() const { return stacks.reColours.Top(); }
    virtual void                 PushShade(int); // not for gradients and picture fills: see CFill::SetShade
    virtual int                  PopShade();
    virtual int                  CurrentShade() const { return stacks.shades.Top(); }
    virtual void                 PushImageAdjustments(const CFilterParams*);
    virtual const CFilterParams* PopImageAdjustments(); // queued drawing is finished first
    virtual const CFilterParams* CurrentImageAdjustments() const { return stacks.imageAdjustments.Top(); }
    virtual void                 PushDrawMode(const CDrawMode*);
    virtual const CDrawMode*     PopDrawMode(); // queued drawing is finished first
    virtual const CDrawMode*     CurrentDrawMode() const { return stacks.drawModes.Top(); }

    virtual void                     PushColourAttributes(const CColourAttributes*);
    virtual const CColourAttributes* PopColourAttributes();
    virtual const CColourAttributes* CurrentColourAttributes() const; // null when they change nothing

    virtual void                           PushTransparencyAttributes(const CTransparencyAttributes*);
    virtual const CTransparencyAttributes* PopTransparencyAttributes();
    virtual const CTransparencyAttributes* CurrentTransparencyAttributes() const;

    virtual void                       SetColourTransform(const CGDIColourTransform*);
    virtual const CGDIColourTransform* GetColourTransform() const; // null without a device

    // Groups. Layers are recorded by a TovixMetaFileRC; other contexts draw as if there were none.
    virtual void                 PushLayerEffects(const CLayerEffects*);
    virtual const CLayerEffects* PopLayerEffects();
    virtual void                 PushLayer(const RenderContextLayer&);
    virtual void                 PopLayer();
    virtual void                 PushAnimationObjectID(int32_t);
    virtual int32_t              PopAnimationObjectID();
    virtual int32_t              GetCurrrentAnimationObjectID() const { return stacks.animationIds.Top(); }

    // Clip rectangles, in device pixels
    virtual void         PushClip(const CClip*);
    virtual const CClip* PopClip();
    virtual const CClip* GetTopClip() const { return stacks.clips.Top(); }
    virtual CRect        GetFrameClipRect() const; // what all clips have in common
    virtual void         SetDeviceClipRect(const CRect&);
    virtual CRect        GetDeviceClipRect() const;
    void                 GetDeviceClipRect(CRect& rect) const { rect = GetDeviceClipRect(); }
    void                 AddDeviceClipRegion(const CRect&);
    void                 RemoveDeviceClipRegions();

    // Clip areas, in logical coordinates. Without points all is hidden until the pop; without counts there is
    // one polygon.
    virtual void PushClipArea(const T2DArrayPoint*, const CArray<int>* counts = nullptr,
                              const ClipParameters* = nullptr);
    virtual void PushClipCurveArea(const T2DPolyCurve&, const ClipParameters* = nullptr) = 0;
    virtual void PopClipArea();
    virtual void UpdateClipArea(); // gives the device what the areas have in common

    // Transforms: the last world transform pushed applies first, the view transform last. Outside the
    // mapping mode there is another stack of world transforms, and no view.
    virtual void         SetViewTransform(const T2DLtGeneral&);
    virtual void         SetWorldTransform(const T2DLtGeneral&); // in place of the whole stack
    virtual void         PushWorldTransform(const T2DLtGeneral&);
    virtual T2DLtGeneral PopWorldTransform(); // the last one stays; the answer is then the identity
    virtual void         SetCurrentTransform();
    virtual bool         SetMapMode(bool mapping); // answers the previous mode
    virtual bool         IsMapping() const { return mapping; }

    virtual T2DLtGeneral        GetCurrentTransform() const { return currentTransform; }
    virtual T2DLtGeneral        GetInverseTransform() const { return GetCurrentTransform().GetInverse(); }
    virtual T2DLtGeneral        GetWorldTransform() const { return stacks.mappedWorld.Top().combined; }
    virtual T2DLtGeneral        GetViewTransform() const { return viewTransform; }
    virtual const T2DLtGeneral& GetTopWorldTransform() const { return GetWorldStack().Top().own; }
    unsigned                    GetWorldTransformStackSize() const { return GetWorldStack().Size(); }

    // Would whole logical units be seen in that box, as on a page in pixels? What is flattened, bent or
    // outlined there is in finer ones.
    bool NeedsFineUnits(const CRect&) const;

    // Warps. A null mesh hides those below it.
    virtual void                                     PushMesh(const T2DMesh_Net*);
    virtual const T2DMesh_Net*                       PopMesh();
    virtual const T2DMesh_Net*                       GetTopMesh() const { return stacks.meshes.Top().mesh; }
    virtual const AttributeStack<MeshTransformPair>& GetMeshStack() const { return stacks.meshes; }

    // What has to be drawn again, in the coordinates that the view transform takes
    virtual void AddInvalidRegion(const CRect&, bool combineWithNext, bool alignToView, bool addToDevice);
    virtual void RemoveInvalidRegions(bool alsoFromDevice);
    virtual const InvalidAreas& GetInvalidStack() const { return invalidAreas; }
    virtual void                SetInvalidStack(const InvalidAreas& areas) { invalidAreas = areas; }

protected:
    struct PaperTexture {
        const CFill* fill = nullptr;
        int          flag = 0;
    };

    struct WorldTransform {
        T2DLtGeneral own;
        T2DLtGeneral combined; // with those below
    };

    // What a clip area has in common with those below, after the world transform
    struct CombinedClipArea {
        std::shared_ptr<const T2DPolyPolygon> polygons; // shared with the device: a pop must not need memory
        CRect                                 box;      // of these, for what is asked for each object
        T2DFill                               rule = T2DFill::EvenOdd;
        std::shared_ptr<const T2DPolyPolygon> exact; // the same in units that may be finer
        int                                   perUnit = 1;
    };

    struct Stacks {
        Stacks();

        AttributeStack<const CGDIPen*>                 pens, edges;
        AttributeStack<const CGDIBrush*>               brushes;
        AttributeStack<const CGDIFont*>                fonts;
        AttributeStack<const CPath*>                   paths;
        AttributeStack<PaperTexture>                   paperTextures;
        AttributeStack<const CColourMapper*>           colourMappers;
        AttributeStack<const CColour*>                 reColours;
        AttributeStack<int>                            shades;
        AttributeStack<const CColourAttributes*>       colourAttributes;
        AttributeStack<const CTransparencyAttributes*> transparencyAttributes;
        AttributeStack<const CFilterParams*>           imageAdjustments;
        AttributeStack<const CDrawMode*>               drawModes;
        AttributeStack<const CLayerEffects*>           layerEffects;
        AttributeStack<RenderContextLayer>             layers;
        AttributeStack<int32_t>                        animationIds;
        AttributeStack<const CClip*>                   clips;
        AttributeStack<CombinedClipArea>               clipAreas;
        AttributeStack<WorldTransform>                 mappedWorld, unmappedWorld;
        AttributeStack<MeshTransformPair>              meshes;
    };

    const Stacks&                         GetStacks() const { return stacks; }
    const AttributeStack<WorldTransform>& GetWorldStack() const; // of the current mode
    void                                  TellNewDevice();       // when the next page is rendered
    void                                  NoteLeftovers(const Stacks& before); // of a renderer
    bool                                  IsInitialised() const { return initialised; }

    // The finest pixels that can be told apart, to a unit of device space. 0: whole units are as fine as what
    // is kept.
    virtual double GetVisiblePixels() const { return 0; }
    T2DLtGeneral   GetVisibleTransform() const; // to those pixels

    // A push on stack and device, for kinds that tell theirs in a way of its own; the world transform is
    // applied. If it throws, neither has the area.
    void KeepClipArea(const T2DPolyPolygon&, const ClipParameters*, int perUnit,
                      const std::function<void()>& tellDevice);

    // Pops what has been pushed since, and puts transforms and meshes back. For a drawing that an exception
    // has ended: what it pushed may be gone, and is not looked at.
    void PopTo(Stacks before, bool wasMapping);

    virtual T2DPolyPolygon ProcessClipArea(const T2DArrayPoint*, const CArray<int>* counts);
    virtual void           UpdateMeshTransformPair(bool popped);

    mutable TCCriticalSection lock; // for hosts that share a render context between threads

private:
    friend struct PageStart; // keeps a copy of the stacks

    AttributeStack<WorldTransform>& WorldStack();

    template <class Setter, class... Values>
    void TellDevice(Setter, const Values&...);
    template <class T, class Setter>
    void PushAndTell(AttributeStack<T>&, T, Setter);
    template <class T, class Setter>
    T PopAndTell(AttributeStack<T>&, Setter);

    Stacks                                  stacks;
    InvalidAreas                            invalidAreas;
    T2DLtGeneral                            viewTransform;
    T2DLtGeneral                            currentTransform;
    bool                                    mapping     = true;
    bool                                    initialised = false;
    bool                                    isDeviceNew = false; // it does not know what is pushed
    Kernel::CPtr<const CGDIColourTransform> colourTransform;
    std::unique_ptr<CDevice>                device;
};

} // namespace TovixGDI
