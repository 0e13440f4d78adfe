// Runs the scripts of one movie. They reach its clips and nothing else: no file, no address, no host. Unknown
// names are undefined, unknown actions are passed over. The sources are Interpreter.cpp (values and objects),
// Execution.cpp (the actions), BuiltIns.cpp (the language) and StageBuiltIns.cpp (clips and the user).
#pragma once

#include "platform/swf/ScriptValue.h"

#include <functional>
#include <random>
#include <set>

namespace TovixSWF {

class Execution;

class Interpreter {
public:
    static constexpr int     MostCalls   = 256;       // within each other
    static constexpr int64_t MostActions = 4'000'000; // from one Refresh to the next
    static constexpr size_t  MostBytes   = size_t(64) << 20;
    static constexpr double  TimeSlack   = 1e-3; // milliseconds: lengths of frames are added up

    explicit Interpreter(int version);
    Interpreter(const Interpreter&)            = delete;
    Interpreter& operator=(const Interpreter&) = delete;

    // For the player. A script that passes a limit stops all scripts for good.

    void Run(std::span<const BYTE> code, Clip&); // the code must last as long as the interpreter
    void RunHandler(Clip&, std::u16string_view name);
    void SetVariable(Clip&, std::u16string_view name, CString text);

    // The user. A key has the code that scripts were attached with.
    void MoveMouse(T2DDblPoint twips); // with what is dragged
    void PressKey(bool down, int code);
    void Tell(std::u16string_view global, std::u16string_view event); // those who listen to Key or Mouse

    void RunTimers(); // once for each frame

    // As a text; null while it is undefined. The path may lead through other clips.
    SharedText GetVariable(Clip&, std::u16string_view path);

    bool HasHandler(Clip&, std::u16string_view name) const;
    bool IsEnabled(const Clip&) const; // as a button
    bool HasStopped() const { return stopped; }

    // Between frames. It may free every object that cannot be reached from the roots.
    void Refresh(std::initializer_list<Object*> roots);

    template <class Kind>
    Kind* Adopt(std::unique_ptr<Kind> object, Object* prototype) {
        Kind* const adopted = object.get();
        adopted->prototype  = prototype;
        objectBytes += adopted->GetBytes();
        heap.push_back(std::move(object));
        return adopted;
    }

    std::function<void(const CString&)> onTrace;
    double                              milliseconds = 0; // the movie's time
    T2DDblPoint                         mouse;            // on the stage, in twips

    // In the codes that scripts ask for
    std::set<int> keysDown;
    int           lastKey = 0, lastLetter = 0;

    // For what runs within a script; all of these may end it by throwing.

    void                     TellMissing(const CString& name);          // in the log, once
    void                     TellUnknownName(std::u16string_view name); // if other players know it
    [[noreturn]] static void Exhaust();
    void                     Spend(size_t actions = 1, size_t bytes = 0);

    Value   MakeText(CString);
    Object* MakeObject();
    Array*  MakeArray(std::vector<Value> = {});
    void    Resize(Array&, size_t);

    bool       ToTruth(const Value&);
    double     ToNumber(const Value&);
    int32_t    ToInt32(const Value&);
    SharedText ToText(const Value&);
    Value      ToPrimitive(const Value&);
    CString    TypeOf(const Value&) const;
    bool       AreEqual(const Value&, const Value&);
    bool       AreIdentical(const Value&, const Value&);
    Value      IsLess(const Value&, const Value&); // undefined beside not-a-number
    bool       IsInstance(const Value&, const Value& constructor);
    CString    KeyOf(std::u16string_view name) const; // below version 7 names ignore case
    bool       IsSameName(std::u16string_view, std::u16string_view) const;

    std::optional<Value> FindOwn(Object&, std::u16string_view name);
    std::optional<Value> Find(Object&, std::u16string_view name);
    Value                Get(const Value&, std::u16string_view name);
    void                 Set(Object&, std::u16string_view name, Value, bool hidden = false);
    bool                 Delete(Object&, std::u16string_view name);
    std::vector<Value>   ListNames(Object&);

    // Through the names in front of the last one, which is left. Null: it leads nowhere.
    Object* FollowPath(Object&, std::u16string_view& path);

    Value Call(const Value& function, const Value& self, std::span<const Value> = {},
               bool constructs = false);
    Value Construct(const Value& function, std::span<const Value>);

    void   Goto(Clip&, const Value& frameFromOneOrLabel, bool plays);
    Clip*  FindClip(const Value& clipOrPath); // paths start at the clip whose script runs
    double Random() { return double(random()) / 4294967296.; }

    struct Drag {
        Clip*       clip = nullptr;
        T2DDblPoint grip;   // from the mouse to its place
        T2DDblRect  limits; // of its place, in its parent's twips
    };
    void StartDrag(Clip&, bool centred, std::span<const Value> leftTopRightBottom);
    void StopDrag() { drag = {}; }

    // A function with its arguments, or an object, the name of its method, and those. Answers the timer's
    // number.
    int  StartTimer(std::vector<Value> call, double period, bool repeats);
    void StopTimer(int number);

    struct Prototypes {
        Object *object, *function, *array, *text, *number, *truth, *clip;
    };

    const int  version;
    Object*    global = nullptr;
    Prototypes prototypes{};

private:
    friend class Execution;
    struct Exhausted {};
    struct Timer {
        int    number;
        double due, period;
        bool   repeats;
        Array* call;
    };

    void    Guard(const std::function<void()>&);
    CString PathOf(Clip&);
    void    Collect(std::vector<Object*> roots);

    size_t                               textBytes   = 0; // first: texts count down as they die
    size_t                               objectBytes = 0, keptBytes = 0, keptObjects = 0;
    std::vector<std::unique_ptr<Object>> heap;
    std::vector<Object*>                 spareScopes;
    std::vector<Value>                   stack;
    int64_t                              actionsLeft = MostActions;
    uint64_t                             lastOrder   = 0;
    int                                  calls       = 0;
    Execution*                           running     = nullptr; // the innermost
    bool                                 stopped     = false;
    Drag                                 drag;
    std::vector<Timer>                   timers;
    int                                  lastTimer = 0;
    std::set<CString>                    missing; // what the log has told
    std::mt19937                         random{std::random_device()()};
};

CString NumberText(double); // with 15 digits

} // namespace TovixSWF
