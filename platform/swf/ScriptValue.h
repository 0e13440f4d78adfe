// What scripts work on
#pragma once

#include "platform/swf/Sketch.h"

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <variant>

namespace TovixSWF {

class Interpreter;
class Object;

using SharedText = std::shared_ptr<const CString>; // made by the interpreter, which counts them

// At first it is undefined.
struct Value : std::variant<std::monostate, std::nullptr_t, bool, double, SharedText, Object*> {
    Value() = default;
    Value(std::nullptr_t) : variant(std::in_place_type<std::nullptr_t>) {}
    Value(bool truth) : variant(truth) {}
    Value(double number) : variant(number) {}
    Value(SharedText text) : variant(std::move(text)) {}
    Value(Object* object) : variant(object ? variant(object) : variant()) {} // none: undefined

    template <class Kind>
    bool Is() const {
        return std::holds_alternative<Kind>(*this);
    }
    bool IsUndefined() const { return Is<std::monostate>(); }
    bool IsNothing() const { return IsUndefined() || Is<std::nullptr_t>(); }

    // Null where it is something else
    template <class Kind = Object>
    Kind* As() const {
        return Is<Object*>() ? dynamic_cast<Kind*>(std::get<Object*>(*this)) : nullptr;
    }
};

// All objects belong to their interpreter, so cycles leak nothing.
class Object {
public:
    struct Member {
        CString  name; // as it was first spelt
        Value    value;
        uint64_t order  = 0;
        bool     hidden = false; // from `for in`
    };

    virtual ~Object() = default;

    virtual void   ListHeld(std::vector<Object*>&) const {} // beside the members and the prototype
    virtual size_t GetBytes() const { return 128; }         // likewise

    std::map<CString, Member, std::less<>> members; // in lower case where case does not count
    Object*                                prototype = nullptr;
    Value                                  primitive;        // of a wrapped text, number or truth
    bool                                   marked   = false; // while garbage is collected
    bool                                   captured = false; // as the scope of a function
};

struct Array : Object {
    void   ListHeld(std::vector<Object*>&) const override;
    size_t GetBytes() const override { return Object::GetBytes() + items.capacity() * sizeof(Value); }

    std::vector<Value> items;
};

struct Invocation {
    Interpreter&           machine;
    Value                  self;
    std::span<const Value> arguments;
    bool                   constructs = false;

    Value  operator[](size_t index) const { return index < arguments.size() ? arguments[index] : Value(); }
    double Number(size_t index) const;
};

struct Callable : Object {
    virtual Value Invoke(const Invocation&) = 0;
};

// In pixels, per cent and degrees clockwise
enum class Property {
    X,
    Y,
    XScale,
    YScale,
    CurrentFrame,
    TotalFrames,
    Alpha,
    Visible,
    Width,
    Height,
    Rotation,
    Target,
    FramesLoaded,
    Name,
    DropTarget, // which our player does not know
    XMouse = 20,
    YMouse
};

// A sprite, a button, a text field or the movie itself, as scripts see it. The player serves it.
struct Clip : Object {
    virtual Clip*                GetParent() const                    = 0;
    virtual Clip*                FindChild(std::u16string_view) const = 0;
    virtual std::vector<CString> ListChildren() const                 = 0; // their names
    virtual Value                GetProperty(Property) = 0; // undefined for a number that names none
    virtual void                 SetProperty(Property, const Value&) = 0;
    virtual ColourTransform      GetColours() const                  = 0;
    virtual void                 SetColours(const ColourTransform&)  = 0;

    // Places in twips
    virtual T2DLtGeneral              GetToStage() const                     = 0;
    virtual std::optional<T2DDblRect> GetBounds(const T2DLtGeneral& fromOwn) = 0; // none: it is empty
    virtual bool                      Covers(T2DDblPoint onStage)            = 0; // by its shapes

    // Frames count from 0; beyond the ends stand the first and the last.
    virtual int                GetFrame() const                = 0;
    virtual std::optional<int> FindLabel(const CString&) const = 0;
    virtual void               Goto(int frame, bool plays)     = 0;

    // Clips that scripts make, at the file's depths. Null: there is no such export, or a limit is reached.
    static constexpr int FirstDepth = 16384; // which scripts call 0; timelines keep what lies below

    virtual Clip* Attach(const CString& exported, const CString& name, int depth) = 0; // no export: empty
    virtual Clip* Duplicate(const CString& name, int depth)                       = 0;
    virtual Clip* MakeField(TextField, const CString& name, int depth)            = 0;
    virtual void  Remove()                                                        = 0; // if a script made it
    virtual int   GetDepth() const                                                = 0;
    virtual int   GetFreeDepth() const                                            = 0; // above all within it
    virtual void  SwapDepth(int depth)                                            = 0;

    // Of a text field, which scripts know as `text` and `htmlText`. Null: it is none.
    virtual SharedText       GetText(bool markup)                    = 0;
    virtual void             SetText(const SharedText&, bool markup) = 0;
    virtual const TextField* GetField() const                        = 0; // likewise
    virtual void             SetField(TextField)                     = 0;
    virtual T2DDblSize       GetTextSize()                           = 0; // of its lines, in twips

    virtual void    SetMask(Clip*) = 0;
    virtual Sketch& Draw()         = 0; // to be changed; it lies under what the clip holds

    size_t GetBytes() const override { return 0; } // the player bounds their number

    Clip* GetRoot() { return GetParent() ? GetParent()->GetRoot() : this; }
};

} // namespace TovixSWF
