// The Flash device: objects as sprites and buttons, videos and other movies

#include "src/movies/SWFDevice.h"

#include "platform/base/TextIds.h"
#include "platform/swf/Reader.h"
#include "src/movies/ExportSteps.h"
#include "src/movies/SWFRC.h"
#include "src/render/DrawingSessions.h"

#include <algorithm>

namespace TovixGDI {

namespace {

using Event = CScriptOptions::FlashEvent;

} // namespace

TOVIX_ABSTRACT_CLASS_IMPL(CSWFDevice, CMotionDevice::GetThisClass(), 0)

CSWFDevice::CSWFDevice(CSWFRC* owner, CSWFExporter* writer, const T2DLtGeneral& toTwips,
                       const T2DLtGeneral& toPixels, SWFVersion version, int imageSetting)
    : CMotionDevice(owner), own{writer, toTwips, toPixels, version, imageSetting} {}

// The writer, the transforms and the open lists are taken over only from another device of this
// class. From any other kind of device just the base part is copied, and this one goes on with its
// own writer.
CSWFDevice& CSWFDevice::operator=(const CDevice& other) {
    CMotionDevice::operator=(other);
    if (const auto* flash = dynamic_cast<const CSWFDevice*>(&other))
        own = flash->own;
    return *this;
}

// ---- The list of shapes

// A clip that was pushed for an earlier object or step masks this one too.
void CSWFDevice::AddEntry(int id, bool isSprite, Fill::BlendMode blend) {
    if (blend != Fill::Normal && !own.writer->HasBlendMode(blend)) {
        OutputWarning(LoadLocalisedString(TextId::BlendModeNotInMovie));
        if (blend == Fill::Erase)
            return;
        blend = Fill::Normal;
    }
    // A mask gets its entry just before the first shape that it masks, so a mask with nothing
    // under it in this list takes no place there. Soft clips have no mask shape and are passed
    // over.
    for (OpenClip& clip : own.clips)
        if (clip.mask >= 0 && clip.index < 0) {
            clip.index = int(own.shapes.size());
            own.shapes.push_back({clip.mask, true});
        }
    // Taken after the masks have gone in, as they move the new entry up. With one mask pending,
    // the mask gets index 0 and the shape index 1. A second shape gets index 2, and lastMasked of
    // the mask grows from 1 to 2.
    const int index = int(own.shapes.size());
    own.shapes.push_back({id, own.masking, isSprite, index, blend});
    for (const OpenClip& clip : own.clips)
        if (clip.index >= 0)
            own.shapes[clip.index].lastMasked = index;
}

// The indices of the open clips point into the list that is given away. Resetting them makes
// AddEntry put the same masks into the next list again.
auto CSWFDevice::TakeShapes() -> Shapes {
    for (OpenClip& clip : own.clips)
        clip.index = -1;
    return std::exchange(own.shapes, {});
}

void CSWFDevice::OutputShapePrimitives(const Shapes& shapes) {
    // Depths are counted from 0 in the order of the list, so each is the index of its entry.
    // PLACE_ClipDepth relies on this, since lastMasked is an index.
    for (int depth = 0; const Shape& shape : shapes) {
        if (shape.isSprite) {
            own.writer->SPRITE_PlaceSprite(shape.id, depth++);
            own.writer->PLACE_Name(u"_submovie");
        } else {
            own.writer->SPRITE_PlaceShape(shape.id, depth++);
        }
        if (shape.isMask)
            own.writer->PLACE_ClipDepth(shape.lastMasked);
        if (shape.blend != Fill::Normal && !own.writer->PLACE_SetBlendMode(shape.blend))
            OutputWarning(LoadLocalisedString(TextId::BlendModeNotInMovie));
    }
}

// ---- Objects

int CSWFDevice::Compile(const CString& code) {
    return CompileScript(ExpandSnippet(code, *own.writer), *own.writer, this);
}

// AddSprite comes first because the shapes go into the writer's current sprite.
int CSWFDevice::MakeSprite(const Shapes& shapes) {
    const int sprite = own.writer->AddSprite();
    OutputShapePrimitives(shapes);
    return sprite;
}

// The scripts belong to a placement inside, so that they stay when the holder is moved.
int CSWFDevice::MakeHolder(const Shapes& shapes, const CString& name) {
    CSWFExporter& writer  = *own.writer;
    // The content must be finished before the holder is begun, or its shapes would land in the
    // holder.
    const int     content = MakeSprite(shapes), holder = writer.AddSprite();
    writer.SPRITE_PlaceSprite(content, 1);
    if (!name.empty())
        writer.PLACE_Name(name);

    const CScriptOptions& scripts = object.transform.scriptOptions;
    for (int number = 0; number < CScriptOptions::Event_Count; ++number) {
        const Event event = Event(number);
        const bool  keyed = event == CScriptOptions::Event_KeyPress;
        // Key presses have one script for each key code. The other events are asked for once, with
        // key 0.
        for (int i = 0; i < (keyed ? scripts.GetKeyEventCount(event) : 1); ++i) {
            const int key = keyed ? scripts.GetKeyEventCode(event, i) : 0;
            if (const CString source = scripts.GetSourceForEvent(event, key); !source.empty())
                writer.PLACE_SetScriptForEvent(Compile(source), writer.SpriteEventFromAppEvent(event), key);
        }
    }
    return holder;
}

// The first three steps are the looks of the button and the fourth is its hit state. Needs at
// least one step, which EndObject sees to.
int CSWFDevice::MakeButton() {
    constexpr int hitState = 3;
    CSWFExporter& writer   = *own.writer;
    // Missing looks repeat the last step, and a missing hit state repeats the first. Two steps A
    // and B become A, B, B, A.
    object.steps.resize(std::max<size_t>(object.steps.size(), hitState), Shapes(object.steps.back()));
    object.steps.resize(std::max<size_t>(object.steps.size(), hitState + 1), Shapes(object.steps.front()));
    // The sprites are complete before the button is begun, which then refers to them by number.
    const int looks[] = {MakeSprite(object.steps[0]), MakeSprite(object.steps[1]),
                         MakeSprite(object.steps[2])};
    const int button  = writer.AddButton();
    for (int state = 0; state < hitState; ++state)
        writer.BUTTON_AddSprite(looks[state], state);
    if (!object.steps[hitState].empty())
        writer.BUTTON_AddShape(object.steps[hitState].front().id, hitState);

    for (int event = 0; event < CScriptOptions::Event_Count; ++event) {
        const CScriptOptions& scripts = object.transform.scriptOptions;
        const CString         source  = scripts.GetSourceForEvent(Event(event), 0);
        const int  ofButton = writer.ButtonEventFromSpriteEvent(writer.SpriteEventFromAppEvent(event));
        // Scripts for keys are stored under their key codes, so asking with key 0 may find nothing
        // although there are some. Counting them lets the warning appear all the same.
        const bool forKeys =
            event == CScriptOptions::Event_KeyPress && scripts.GetKeyEventCount(Event(event)) > 0;
        if (ofButton == -1 && (forKeys || !source.empty()))
            OutputWarning(
                Format(LoadLocalisedString(TextId::ScriptNotInMovie), u"a button has no such event"));
        else if (!source.empty())
            writer.BUTTON_SetScriptOnEvent(ofButton, Compile(source));
    }
    // The button is wrapped in a sprite, so that a placement can treat its number like that of any
    // other object.
    const int holder = writer.AddSprite();
    writer.SPRITE_PlaceButton(button, 1);
    return holder;
}

// Turns what was drawn since the last object into sprites and appends a placement of them to the
// list of the context. Shapes already taken by EndMorphDrawStep wait in object.steps, and the rest
// is taken here.
void CSWFDevice::EndObject() {
    const Shapes     shapes = TakeShapes();
    // Runs on every way out, also on an exception, so that no step leaks into the next object.
    const AtScopeEnd forget([&] { object.steps.clear(); });
    if (shapes.empty() && object.steps.empty())
        return;
    // An object drawn without steps counts as one of a single step, which MakeButton and the loop
    // for morphs both need.
    if (object.steps.empty())
        object.steps.push_back(shapes);

    MotionPlacement placement{object.name,        MotionPlacement::Object, {},
                              object.animationID, object.maskDepth,        object.transform};
    // A morph gets a holder for each step, without a name inside. Other objects get a single
    // sprite.
    if (object.isMorph) {
        placement.kind = MotionPlacement::Morph;
        for (const Shapes& step : object.steps)
            placement.spriteIDs.push_back(MakeHolder(step, {}));
    } else {
        placement.spriteIDs = {object.isButton ? MakeButton() : MakeHolder(shapes, u"_subobject")};
        // Has to come before the placement is moved into the list below.
        context->MapAnimationID(object.animationID, placement);
    }
    context->GetMotionPlacement()->push_back(std::move(placement));
}

bool CSWFDevice::HasOpenObject() const {
    // A mask alone draws nothing, so it does not make an object.
    return CMotionDevice::HasOpenObject() ||
           std::ranges::any_of(own.shapes, [](const Shape& shape) { return !shape.isMask; });
}

// The sprites of the given placement are used again, and only the transform is that of the current
// object.
void CSWFDevice::PlaceExistingShape(MotionPlacement placement) {
    placement.transform = object.transform;
    context->GetMotionPlacement()->push_back(std::move(placement));
}

// ---- Clips

void CSWFDevice::DrawSWFClip(const CRect& rect, const TCFileName& file) {
    CSWFExporter& writer = *own.writer;
    TCSWFHeader   header;
    // Width and height are divisors further down, so a movie without a size is refused like one
    // that cannot be read.
    const bool    sized = header.ParseFile(file) && header.GetWidth() > 0 && header.GetHeight() > 0;
    const int     movie = sized ? writer.AddExternalSWF(file) : -1;
    if (movie < 0)
        return OutputWarning(CannotInclude(file));

    const CSize size = own.toTwips.ApplyTo(rect, false).Size();
    const int   clip = writer.AddSprite();
    writer.SPRITE_PlaceSprite(movie, 1);
    // A mirrored rectangle has a negative size. With a width of -2000 twips the movie is shifted
    // by 2000 and scaled by a negative factor, so that it again fills 0 to 2000.
    writer.PLACE_SetTranslate(std::max(SaturatedDifference(0, size.cx), 0),
                              std::max(SaturatedDifference(0, size.cy), 0));
    // The header gives pixels. A movie 100 pixels wide has 2000 twips, so a width of 4000 twips
    // doubles it.
    writer.PLACE_SetScale(float(size.cx) / float(TovixSWF::TwipsPerPixel * header.GetWidth()),
                          float(size.cy) / float(TovixSWF::TwipsPerPixel * header.GetHeight()));
    writer.PLACE_Name(u"_subobject");
    AddEntry(clip, true, GetModeInForce(*context->CurrentBrush()));
}

// As a movie of its own, which runs whatever the main timeline does
void CSWFDevice::DrawMovieClip(const CRect& rect, const TCFileName& file) {
    const std::unique_ptr<CSWFExporter> writer(own.writer->CreateSubExporter());
    if (!writer || !writer->Init())
        return;
    // The inner movie needs a positive size. Mirroring is left to DrawSWFClip, which gets the
    // rectangle as it was given.
    CRect upright = rect;
    upright.NormalizeRect();
    const CSize twips  = own.toTwips.ApplyTo(upright, false).Size(),
                pixels = own.toPixels.ApplyTo(upright, false).Size();
    writer->BeginMovie(0, 0, twips.cx, twips.cy, 0, float(context->GetFPS()), own.version);
    const int video = writer->AddVideoFromFileName(file);
    if (video < 0 || writer->VIDEO_Width() <= 0 || writer->VIDEO_Height() <= 0)
        return OutputWarning(CannotInclude(file));
    writer->PlaceVideo(video, 1);
    writer->PLACE_SetScale(float(pixels.cx) / float(writer->VIDEO_Width()),
                           float(pixels.cy) / float(writer->VIDEO_Height()));
    writer->ShowFrame(writer->VIDEO_FrameCount());
    writer->EndMovie();

    const TCFileName movie(TCFileName::GetNewTempFileName());
    // DrawSWFClip reads the file, so it is deleted only when this scope ends, even if something
    // throws before.
    const AtScopeEnd remove([&] { movie.DeleteFile(); });
    writer->SaveToFile(movie);
    DrawSWFClip(rect, movie);
}

} // namespace TovixGDI
