// The instances of a movie that is being played, and how frames and scripts change them
#pragma once

#include "platform/swf/Interpreter.h"
#include "src/movies/Figures.h"

#include <deque>
#include <set>

namespace TovixGDI::player {

class Instance;

// What all instances of one movie share
struct Performance {
    static constexpr int MostInstances = 400'000; // with those that wait to be freed
    static constexpr int MostNesting   = 64;
    static constexpr int MostLetters   = 8 << 20; // in the names of them all

    // A script that waits for its turn, or the name of a method
    struct Task {
        Instance*             clip;
        std::span<const BYTE> code;
        std::u16string_view   handler;
    };

    explicit Performance(TovixSWF::Movie);

    // Work is held to an allowance for each frame. A movie that passes a limit stands still for good.
    bool Spend(int64_t work) { return (workLeft -= work) >= 0; }
    bool IsFrozen() const { return workLeft < 0 || machine.HasStopped(); }
    void Freeze() { workLeft = -1; }

    const TovixSWF::Movie movie;
    Figures               figures{movie};
    int                   instances = 0;
    int64_t               letters   = 0;

    std::set<Instance*> fields; // of text

    TovixSWF::Interpreter machine;
    std::deque<Task>      urgentTasks, tasks;
    int64_t               allowance = 0, workLeft = 0;
    bool                  changed = true; // since it was last drawn

    std::set<int> initialised; // sprites
};

// A character on the stage. Sprites have a timeline; buttons hold the parts of their state.
class Instance : public TovixSWF::Clip {
public:
    using Children = std::map<int, Instance*>; // by depth

    static Instance* CreateRoot(Performance&);

    Instance(Performance&, Instance* parent, int id);
    ~Instance() override;

    void Advance(); // by one frame, with all that it holds

    // Both only queue the scripts.
    void Notify(TovixSWF::ClipEvent, int key = 0);
    void NotifyAll(TovixSWF::ClipEvent, int key = 0); // those within it first

    void SetButtonState(TovixSWF::Button::State);
    bool IsOnStage() const { return !removed; }
    bool TakesMouse();

    const Children& GetChildren() const { return children; }

    Clip*                     GetParent() const override { return parent; }
    Clip*                     FindChild(std::u16string_view) const override;
    std::vector<CString>      ListChildren() const override;
    TovixSWF::Value           GetProperty(TovixSWF::Property) override;
    void                      SetProperty(TovixSWF::Property, const TovixSWF::Value&) override;
    TovixSWF::ColourTransform GetColours() const override { return colours; }
    void                      SetColours(const TovixSWF::ColourTransform&) override;

    T2DLtGeneral              GetToStage() const override { return matrix + GetOutward(); }
    std::optional<T2DDblRect> GetBounds(const T2DLtGeneral& fromOwn) override;
    bool                      Covers(T2DDblPoint onStage) override { return Covers(onStage, GetOutward()); }

    // What takes the mouse there, within it
    Instance* Pick(T2DDblPoint onStage, const T2DLtGeneral& outward);

    int                GetFrame() const override { return std::max(frame, 0); }
    std::optional<int> FindLabel(const CString&) const override;
    void               Goto(int frame, bool plays) override;

    Clip*             Attach(const CString& exported, const CString& name, int depth) override;
    Clip*             Duplicate(const CString& name, int depth) override;
    Clip*             MakeField(TovixSWF::TextField, const CString& name, int depth) override;
    void              Remove() override;
    int               GetDepth() const override { return depth; }
    int               GetFreeDepth() const override;
    void              SwapDepth(int depth) override;
    void              SetMask(Clip*) override;
    TovixSWF::Sketch& Draw() override;

    std::span<Figures::Piece> GetPieces(); // of its own, without its children

    Instance*    GetMask() const { return mask && mask->IsOnStage() ? mask : nullptr; }
    bool         IsMask() const { return masked && masked->IsOnStage(); }
    T2DLtGeneral GetOutward() const; // from its parent to the stage

    TovixSWF::SharedText       GetText(bool markup) override;
    void                       SetText(const TovixSWF::SharedText&, bool markup) override;
    const TovixSWF::TextField* GetField() const override { return field; }
    void                       SetField(TovixSWF::TextField) override;
    T2DDblSize                 GetTextSize() override;
    void                       UpdateField(); // from the members and the variable that scripts may have set

    void   ListHeld(std::vector<Object*>&) const override;
    size_t GetBytes() const override;

    int                       id;
    T2DLtGeneral              matrix; // to the parent's twips
    TovixSWF::ColourTransform colours;
    int                       ratio     = 0; // of a shape tween
    int                       clipDepth = 0; // not 0: it masks what lies above it, up to that depth
    bool                      visible   = true;
    TovixSWF::Blend           blend     = TovixSWF::Blend::Plain;

private:
    struct Plan;

    struct Drawing {
        TovixSWF::Sketch            sketch;
        TovixSWF::Shape             shape; // as it was last shown
        std::vector<Figures::Piece> pieces;
    };

    // Scales and turn as a script has set them: the matrix cannot tell them where a scale is 0 or below.
    struct Pose {
        double xScale, yScale, turn, skew; // radians
    };

    void      ShowFrame(int);
    void      QueueScripts();
    Instance* Place(Children&, int depth, const TovixSWF::Place&);
    Instance* Make(const TovixSWF::Place&, const CString& name, int depth, const TovixSWF::Place* origin);
    void      Move(const TovixSWF::Place&);
    void      Remove(Children::iterator);
    void      Leave();
    void      Rename(CString);
    void      Unlist(); // from its parent's names
    void      AddBounds(const T2DLtGeneral& all, std::optional<T2DDblRect>&);
    double    GetExtent(bool across);
    bool      Covers(T2DDblPoint onStage, const T2DLtGeneral& outward);

    const Children& GetHitParts() const { return button ? hitParts : children; }
    template <class Function>
    void ForUnmasked(const Children&, T2DDblPoint onStage, const T2DLtGeneral& outward, Function);
    Pose GetPose() const;

    TovixSWF::TextField::Look ReadLook() const;
    int                       CountFrames() const { return sprite ? int(sprite->frames.size()) : 1; }

    Performance&            performance;
    Instance* const         parent;
    const int               level;
    const TovixSWF::Sprite* sprite = nullptr;
    const TovixSWF::Button* button = nullptr;

    const TovixSWF::TextField*           field;
    std::unique_ptr<TovixSWF::TextField> ownField; // once a script has made or styled it
    Figures::Wording                     wording;

    const Figures::Worded& LayOut();

    const TovixSWF::Place* origin = nullptr; // that made it, and has its scripts
    CString                name;
    int                    depth = 0;

    Instance *mask = nullptr, *masked = nullptr; // as scripts have set them
    bool      wasMasked = false;                 // by one: that ends for good what the timeline has it mask

    std::unique_ptr<Drawing> drawing;

    Children                          children, hitParts;
    std::multimap<CString, Instance*> named;

    int                 frame = -1, buttonState = 0;
    std::optional<Pose> pose; // once a script has moved it, its timeline no longer does
    bool                playing = true, removed = false;
    bool                silent = false; // it only tells where a button is
};

} // namespace TovixGDI::player
