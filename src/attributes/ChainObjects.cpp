#include "src/attributes/Pen.h"
#include "src/lines/Chain.h"
#include "src/lines/DrawingLineVisitor.h"

namespace TovixGDI {
namespace {

// The paint of the chain's pen, but not its line: each object would be outlined with the whole chain.
class ObjectPenSession {
public:
    explicit ObjectPenSession(IDrawingLineRenderer& renderer) : renderer(renderer) {
        if (const CGDIPen* const ofChain = renderer.CurrentPen())
            pen.Set(ofChain->GetFill(), ofChain->GetTransparency(), nullptr);
        renderer.PushPen(&pen);
    }
    ObjectPenSession(const ObjectPenSession&) = delete;
    ~ObjectPenSession() { renderer.PopPen(); }

private:
    IDrawingLineRenderer& renderer;
    CGDIPen               pen;
};

} // namespace

void CDrawingLineVisitor::VisitObject(const T2DLtGeneral& placement, const CChain& chain, int index) {
    if (!renderer)
        return;
    const ObjectPenSession pen(*renderer);
    chain.DrawObject(renderer, placement, index);
}

} // namespace TovixGDI
