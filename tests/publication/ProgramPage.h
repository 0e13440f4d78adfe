// Writes down what is drawn, as a program that can be read and run
#pragma once

#include "tests/publication/TargetPage.h"

#include <sstream>

namespace test {

// Offers the calls of a render context, so that templated drawing code can run on it unchanged and
// leave source text in place of pixels. Most calls become one line "page.Name(arguments);" through
// Call. Pens and modes go through Push, Pop and Set, which leave out lines without effect, and
// nested drawing goes through Within.
class ProgramPage {
public:
    std::string GetText() const { return text.str(); }

    // ---- The calls of a render context

#define TEST_CALL(name)                                                                                      \
    template <class... Arguments>                                                                            \
    void name(const Arguments&... arguments) {                                                               \
        Call(#name, {Write(arguments)...});                                                                  \
    }
    // The macro takes the method's name as text and picks a Write overload for each argument by
    // its type. A braced list is evaluated from left to right, so declarations come out in the
    // order of the arguments. These methods return nothing; calls whose former value is needed are
    // written by hand below.
    TEST_CALL(Rectangle)
    TEST_CALL(Ellipse)
    TEST_CALL(Polygon)
    TEST_CALL(PolyPolygon)
    TEST_CALL(PolyPolyline)
    TEST_CALL(LineTo)
    TEST_CALL(Curve)
    TEST_CALL(PolyCurve)
    TEST_CALL(DrawOutline)
    TEST_CALL(TextOutW)
    TEST_CALL(DrawBitmap)
    TEST_CALL(PlayMetaFile)
    TEST_CALL(DrawTiledBorder)
    TEST_CALL(DrawTiledFrame)

    TEST_CALL(PushBrush)
    TEST_CALL(PopBrush)
    TEST_CALL(PushFont)
    TEST_CALL(PopFont)
    TEST_CALL(PushWorldTransform)
    TEST_CALL(PopWorldTransform)
    TEST_CALL(SetWorldTransform)
    TEST_CALL(PushMesh)
    TEST_CALL(PopMesh)
    TEST_CALL(PushClip)
    TEST_CALL(PopClip)
    TEST_CALL(PushClipArea)
    TEST_CALL(PushClipCurveArea)
    TEST_CALL(PopClipArea)
    TEST_CALL(BeginLayer)
    TEST_CALL(EndLayer)
    TEST_CALL(PushBlendBackground)
    TEST_CALL(PopBlendBackground)
    TEST_CALL(PushLayer)
    TEST_CALL(PopLayer)
    TEST_CALL(PushPaperTexture)
    TEST_CALL(PopPaperTexture)
    TEST_CALL(PushReColour)
    TEST_CALL(PopReColour)
    TEST_CALL(PushColourAttributes)
    TEST_CALL(PopColourAttributes)
    TEST_CALL(PushTransparencyAttributes)
    TEST_CALL(PopTransparencyAttributes)
#undef TEST_CALL

    // A pen that takes the place of none is not worth a line.
    void PushPen(const CGDIPen* pen) { Push("PushPen", pens, pen); }
    void PopPen() { Pop("PopPen", pens); }
    // Edges have a stack of their own, so a visible pen does not make an empty edge worth writing.
    void PushEdge(const CGDIPen* edge) { Push("PushEdge", edges, edge); }
    void PopEdge() { Pop("PopEdge", edges); }

    // Modes are written when they change.
    int  SetPolyFillMode(int mode) { return Set("SetPolyFillMode", fillMode, mode); }
    bool SetFillUnclosedCurves(bool fill) { return Set("SetFillUnclosedCurves", fillsUnclosed, fill); }
    // Other flags write nothing and answer false.
    bool SetRCFlag(DWORD flag, bool on) {
        return flag == RC_Flags::RecolourBitmaps &&
               Set("SetRCFlag", recolours, on, "RC_Flags::RecolourBitmaps, ");
    }
    RC_PicMode SetPicMode(RC_PicMode mode) { return Set("SetPicMode", picMode, mode); }
    void       PushShade(int shade) { shade != 0 ? Call("PushShade", {Write(shade)}) : void(); }
    void       PopShade() {}

    // Never stops, so the program is written to its end.
    bool         AbortDraw() const { return false; }
    // A fixed scale: a clip worked out from it while drawing has numbers of that scale, 1000 units
    // becoming 3.
    T2DLtGeneral GetViewTransform() const { return T2DLtScale(0.003); }

    void Line(const std::string& line);

    // What the lambda draws stands in one of its own.
    template <class Draw>
    void Within(const std::string& call, Draw draw) {
        // The call arrives open, as "RenderPart(page, ", and the last line closes it. The lambda's
        // parameter is again called page, so Call needs no change inside. Drawing goes on in the
        // same object, one indent deeper and with the same counter of names.
        Line(call + "[&](auto& page) {");
        ++depth;
        draw(*this);
        --depth;
        Line("});");
    }

    // A friend defined in the class is found through its argument, so drawing code can call
    // RenderPart(on, ...) without knowing what it draws on.
    template <class Draw>
    friend void RenderPart(ProgramPage& on, Draw draw) {
        on.Within("RenderPart(page, ", draw);
    }

    template <class Draw>
    friend void PlayRecorded(ProgramPage& on, const CRect& box, Draw draw) {
        on.Within("PlayRecorded(page, " + on.Write(box) + ", ", draw);
    }

private:
    void Call(const char* name, const std::vector<std::string>& arguments);

    // The pen goes on the stack first, because IsIdle compares the top with the one beneath.
    void Push(const char* name, std::vector<const CGDIPen*>& stack, const CGDIPen* pen) {
        stack.push_back(pen);
        if (!IsIdle(stack))
            Call(name, {Write(pen)});
    }
    // Asked before the pen is taken off, IsIdle sees the same two pens as in Push. A push and its
    // pop are thus both written or both left out.
    void Pop(const char* name, std::vector<const CGDIPen*>& stack) {
        if (!IsIdle(stack))
            Call(name, {});
        stack.pop_back();
    }
    // An empty pen is idle over nothing or over another empty one. Over a red pen it is not, since
    // it hides the red; a further empty pen on top of that is idle again. The stack must not be
    // empty.
    static bool IsIdle(const std::vector<const CGDIPen*>& stack) {
        return stack.back()->IsNone() && (stack.size() == 1 || stack[stack.size() - 2]->IsNone());
    }

    // Answers the former value, which callers hand back to restore it. Going from ALTERNATE to
    // WINDING writes a line, and asking for WINDING again writes none. Text in `before` is put
    // ahead of the value, within the same argument.
    template <class Value>
    Value Set(const char* name, Value& kept, Value value, const std::string& before = {}) {
        if (kept != value)
            Call(name, {before + Write(value)});
        return std::exchange(kept, value);
    }

    // Each answers an expression, and writes the lines that make it first.
    std::string Write(std::nullptr_t) { return "nullptr"; }
    std::string Write(int value) { return std::to_string(value); }
    std::string Write(unsigned value) { return std::to_string(value); }
    std::string Write(RC_PicMode mode) { return "RC_PicMode(" + Write(int(mode)) + ")"; }
    // A pointer to a type without an overload would convert to bool and be written as true, so a
    // new kind of pointer needs an overload of its own.
    std::string Write(bool value) { return value ? "true" : "false"; }
    std::string Write(double);
    std::string Write(const TCAngle& angle) { return Write(angle.Get()); }
    std::string Write(const char16_t* words);
    std::string Write(const CString& words) { return Write(words.c_str()); }
    std::string Write(const CPoint&);
    std::string Write(const CRect&);
    std::string Write(const T2DLtGeneral&);
    std::string Write(const std::vector<int>&);
    std::string Write(const T2DArrayPoint&);
    // A variable is made because the address of a temporary cannot be taken.
    std::string Write(const T2DArrayPoint* points) { return "&" + Name("auto", "points", Write(*points)); }
    // The type is spelled out, since auto with a braced list would give an std::initializer_list.
    std::string Write(const std::vector<int>* counts) {
        return "&" + Name("CArray<int>", "counts", Write(*counts));
    }
    std::string Write(const T2DPolyPolygon&);
    std::string Write(const T2DCurve&);
    std::string Write(const T2DPolyCurve&);
    std::string Write(const T2DPolyPolyCurve&);
    std::string Write(const CColour*);
    std::string Write(const CFill*);
    std::string Write(const CLineStyle*);
    std::string Write(const CGDIBrush*);
    std::string Write(const CGDIPen*);
    std::string Write(const CGDIFont*);
    std::string Write(const CBitmap*);
    // This and the three below ignore their argument and answer a fixed expression.
    std::string Write(const CGDIMetafile*) { return "MakeClipArt().get()"; }
    std::string Write(const IPictureTube&) { return "GetMoulding()"; }
    std::string Write(const float*) { return "sheet::Moulding::sides"; }
    std::string Write(const Texture::CTextureBase*) { return "nullptr"; }
    std::string Write(const CWarpMesh*);
    std::string Write(const CClip*);
    std::string Write(const ClipParameters*);
    std::string Write(const RenderContextLayer&);
    std::string Write(const CFrameParams&);
    std::string Write(const CColourAttributes*);
    std::string Write(const CTransparencyAttributes*);

    // A new variable
    std::string Name(const std::string& type, const std::string& stem, const std::string& value = {});

    // The pens are borrowed and are looked at again in Pop, so each must live until then.
    std::vector<const CGDIPen*> pens, edges;

    std::ostringstream text;
    int                depth = 2; // of indents
    // The modes here are the ones a program is taken to start with; setting the same value first
    // leaves no line.
    int                names = 0, fillMode = ALTERNATE;
    RC_PicMode         picMode       = RC_PicMode::Records;
    bool               fillsUnclosed = false, recolours = false;
};

} // namespace test
