#pragma once

namespace TovixGDI {

class CBitmap;
class CGDIColourTransform;

// Nothing shows by itself why pictures in inks come out garish in RGB: without a transform their colours are
// those of a plain formula. The log tells, once for whoever has one of these.
class InkPictureLog {
public:
    enum State { Open, Waiting, Closed };

    explicit InkPictureLog(State first = Open) : state(first) {}

    void Begin() { state = state == Waiting ? Open : state; }
    void Close() { state = Closed; } // of what is only a part of a page
    void Check(const CBitmap& picture, bool staysInInks, const CGDIColourTransform*);

private:
    State state;
};

} // namespace TovixGDI
