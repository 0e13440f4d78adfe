/*
 * Gives the junctions of a net their colours and turns these into channel values for drawing. The
 * colours sit in a map whose keys are node addresses, and the hooks for inserted and removed nodes
 * keep it in step with the net. GetChannels makes numbers of a colour: Scan gets there through
 * GetJunctionValue with the rules kept in the mesh, while Prepare is handed its rules and builds a
 * gradient for a fill. Methods that go over many colours take the critical section and call each
 * other while they hold it, so it has to be recursive. Access to a single node's colour takes no
 * lock.
 */
#include "src/fills/meshes/FillBitmapMesh.h"

#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/DrawMode.h"
#include "src/colour/RGBColour.h"
#include "src/fills/meshes/MeshGradient.h"

#include <bit>

namespace TovixGDI {
namespace {

using Bytes = std::array<BYTE, 4>;

const CRect unitSquare(0, 0, 1, 1);

// Such a rectangle cannot be mapped back to the unit square, as that would divide by a width or
// height of 0.
bool IsFlat(const CRect& rect) { return rect.left == rect.right || rect.top == rect.bottom; }

// Black, yellow, magenta, cyan in inks; red, green, blue and a 0 in light, where the mask clears
// the top byte. Alpha is not among them, so callers that need it fetch it from the colour.
Bytes GetBytes(const CColour* colour, bool inks, const CGDIColourTransform* transform = nullptr) {
    return std::bit_cast<Bytes>(!colour ? 0
                                : inks  ? colour->GetKYMC(transform)
                                        : colour->GetRGB(transform) & 0xFFFFFF);
}

// A missing colour is 0 in every channel.
std::unique_ptr<CColour> ColourBetween(const CColour* a, const CColour* b, double t) {
    std::unique_ptr<CColour> mixed;
    // Two linked colours of equal value keep their link, and just the tint is mixed. In the other
    // branch the result is a plain colour without a link.
    if (a && b && a->IsLinked() && b->IsLinked() && a->EqualColourValue(b, TCIsEqualFlag::Normal)) {
        mixed = a->Clone();
        mixed->SetTint(Clamp<short>(Between(a->GetTint(), b->GetTint(), t)));
    } else {
        // Inks are mixed as inks if both sides prefer them. With one colour missing the mix is
        // made in light: red 200 against nothing gives 100 half way.
        const bool  inks  = a && b && a->IsCMYKPreferred() && b->IsCMYKPreferred();
        Bytes       bytes = GetBytes(a, inks);
        const Bytes other = GetBytes(b, inks);
        // Halves go to the even neighbour: half way between 5 and 0 is 2.5, which becomes 2.
        for (size_t i = 0; i < bytes.size(); ++i)
            bytes[i] = Clamp<BYTE>(RoundHalfEven(Between(bytes[i], other[i], t)));
        if (inks)
            mixed = std::make_unique<CCMYKColour>(std::bit_cast<DWORD>(bytes));
        else
            mixed = std::make_unique<CRGBColour>(std::bit_cast<DWORD>(bytes));
    }
    // Both branches need this, as neither mixes alpha. A missing colour counts as fully clear
    // here.
    mixed->SetAlpha(Clamp<BYTE>(Between(a ? BYTE(a->GetAlpha()) : 0, b ? BYTE(b->GetAlpha()) : 0, t)));
    return mixed;
}

BYTE GetFirstAlpha(const std::vector<CColour*>& colours) {
    return colours.empty() ? 255 : BYTE(colours[0]->GetAlpha());
}

} // namespace

TOVIX_CLASS_IMPL(CFillBitmapMesh, CBitmapMesh::GetThisClass(), 10)

// ---- Copies

CFillBitmapMesh::CFillBitmapMesh(const CFillBitmapMesh& other) : IPropHandler(), CBitmapMesh() {
    CFillBitmapMesh::operator=(other);
}

CFillBitmapMesh& CFillBitmapMesh::operator=(const CFillBitmapMesh& other) {
    if (this == &other)
        return *this;
    // Taking both locks in one step keeps two threads that assign a to b and b to a from blocking
    // each other.
    const std::scoped_lock lock(GetCriticalSection(), other.GetCriticalSection());
    // The net goes first, because CopyColours pairs the junctions of both nets by position and
    // needs them in place.
    CBitmapMesh::          operator=(other);
    rect      = other.rect;
    // These are borrowed pointers, so draw mode and transform have to outlive this mesh as well.
    scanRules = other.scanRules;
    CopyColours(other);
    return *this;
}

CFillBitmapMesh& CFillBitmapMesh::operator=(const CBitmapMesh& other) {
    if (const auto* gradient = dynamic_cast<const CFillBitmapMesh*>(&other))
        return *this = *gradient;
    // A mesh of another class brings its net and settings; rectangle and drawing rules stay as
    // they are.
    CBitmapMesh::operator=(other);
    return *this;
}

// In light and in inks, whatever either was last scanned into: two blacks may differ in their inks alone.
bool CFillBitmapMesh::operator==(const CFillBitmapMesh& other) const {
    const std::scoped_lock lock(GetCriticalSection(), other.GetCriticalSection());

    // Empty rules keep draw mode and colour transform out of the comparison.
    const auto same = [&](const T2DMesh_Node* mine, const T2DMesh_Node* theirs) {
        return GetChannels(mine, false, {}) == other.GetChannels(theirs, false, {}) &&
               GetChannels(mine, true, {}) == other.GetChannels(theirs, true, {});
    };
    return rect == other.rect && IsEqualButForValues(other) &&
           std::ranges::equal(GetJunctions(), other.GetJunctions(), same);
}

Kernel::CPtr<T2DMesh_Net> CFillBitmapMesh::Clone() const { return Kernel::MakePtr<CFillBitmapMesh>(*this); }

Kernel::CPtr<CFillBitmapMesh> CFillBitmapMesh::CloneGDI() const {
    const auto copy = Kernel::MakePtr<CFillBitmapMesh>(*this);
    // Converting the copy leaves the colours of this mesh as they are.
    copy->MakeGDISafe();
    return copy;
}

void CFillBitmapMesh::DeleteColours() {
    const TCRecursiveLock lock(GetCriticalSection());
    colours.clear();
}

void CFillBitmapMesh::CopyColours(const CFillBitmapMesh& other) {
    const TCRecursiveLock lock(GetCriticalSection());
    decltype(colours)     copies;
    const auto            mine = GetJunctions(), theirs = other.GetJunctions();
    // The first junction takes the colour of the other's first, and so on. With 6 junctions here
    // and 4 there, the last 2 get none. The new map replaces the old one at the end, so no key of
    // an earlier net is left and a failing Clone changes nothing.
    for (size_t i = 0; i < std::min(mine.size(), theirs.size()); ++i)
        if (const CColour* colour = other.FindColour(theirs[i]))
            copies[mine[i]] = colour->Clone();
    colours = std::move(copies);
}

// ---- Colours

CColour* CFillBitmapMesh::FindColour(const T2DMesh_Node* node) const {
    const auto found = colours.find(node);
    return found != colours.end() ? found->second.get() : nullptr;
}

void CFillBitmapMesh::SetNodeColour(T2DMesh_Node* node, const CColour& colour) {
    if (TC_VERIFY(node))
        colours.insert_or_assign(node, colour.Clone());
}

const CColour* CFillBitmapMesh::GetNodeColour(const T2DMesh_Node* node) const {
    // A node without a colour trips the check and gives null. FindColour is for places where a
    // missing colour is normal, such as storing.
    return TC_VERIFY(colours.contains(node)) ? FindColour(node) : nullptr;
}

CColour* CFillBitmapMesh::GetNodeColour(const T2DMesh_Node* node) {
    return const_cast<CColour*>(std::as_const(*this).GetNodeColour(node));
}

CFillBitmapMesh::POSITION CFillBitmapMesh::GetFirstColourPosition() const {
    return colours.empty() ? nullptr : colours.begin()->first;
}

CColour* CFillBitmapMesh::GetNextColour(POSITION& position) const {
    // The position is the key of the colour to return next. Of two colours, the first call returns
    // one and moves on to the other; the second returns that and leaves null, with which a third
    // finds nothing. If the colour at the position is removed meanwhile, the walk ends early.
    const auto found = colours.find(std::exchange(position, nullptr));
    if (found == colours.end())
        return nullptr;
    if (const auto next = std::next(found); next != colours.end())
        position = next->first;
    return found->second.get();
}

std::vector<CColour*> CFillBitmapMesh::GetColours(bool selectedOnly) const {
    std::vector<CColour*> found;
    // The net's order matters: GetFirstAlpha answers with the first of these, and the map has no
    // order to rely on.
    for (const T2DMesh_Node* junction : GetJunctions())
        if ((!selectedOnly || junction->IsSelected()) && GetNodeColour(junction))
            found.push_back(FindColour(junction));
    return found;
}

// The last of the run of equal colours with which they begin
const CColour* CFillBitmapMesh::GetLeadingColour(bool selectedOnly) const {
    const TCRecursiveLock lock(GetCriticalSection());
    const CColour*        last = nullptr;
    for (const T2DMesh_Node* junction : GetJunctions()) {
        if (selectedOnly && !junction->IsSelected())
            continue;
        const CColour* const colour = GetNodeColour(junction);
        // Junctions without a colour are passed over at the start, but end the run later. Red,
        // red, blue, red gives the second red; none, none, red gives the red.
        if (last && !(colour && colour->IsEqual(*last)))
            break;
        last = colour;
    }
    return last;
}

BYTE CFillBitmapMesh::GetAlpha() const {
    const TCRecursiveLock lock(GetCriticalSection());
    return GetFirstAlpha(GetColours(false));
}

BYTE CFillBitmapMesh::GetSelectedNodesAlpha() const {
    const TCRecursiveLock lock(GetCriticalSection());
    return GetFirstAlpha(GetColours(true));
}

bool CFillBitmapMesh::ReplaceColours(const std::function<std::unique_ptr<CColour>(const CColour&)>& replace) {
    const TCRecursiveLock lock(GetCriticalSection());
    bool                  changed = false;
    for (auto& [node, colour] : colours)
        if (auto other = replace(*colour)) {
            colour  = std::move(other);
            changed = true;
        }
    return changed;
}

void CFillBitmapMesh::SetSelectedNodesColour(const CColour& given) {
    const TCRecursiveLock lock(GetCriticalSection());
    const auto            colour = given.Clone(); // it may be one of those that are replaced
    for (T2DMesh_Node* junction : GetJunctions())
        if (junction->IsSelected())
            SetNodeColour(junction, *colour);
}

void CFillBitmapMesh::SetAlpha(BYTE alpha) {
    const TCRecursiveLock lock(GetCriticalSection());
    for (CColour* colour : GetColours(false))
        colour->SetAlpha(alpha);
}

void CFillBitmapMesh::SetSelectedNodesAlpha(BYTE alpha) {
    const TCRecursiveLock lock(GetCriticalSection());
    for (CColour* colour : GetColours(true))
        colour->SetAlpha(alpha);
}

bool CFillBitmapMesh::HasSelection() const {
    const TCRecursiveLock lock(GetCriticalSection());
    return std::ranges::any_of(GetJunctions(), &T2DMesh_Node::IsSelected);
}

void CFillBitmapMesh::MakeGDISafe() {
    const TCRecursiveLock lock(GetCriticalSection());
    // Colours that devices can use already stay the same objects; the others are replaced, and
    // pointers to them become invalid.
    for (auto& [node, colour] : colours)
        if (!colour->IsGDIColour())
            colour = colour->CloneGDI();
}

void CFillBitmapMesh::Accept(CColourVisitor* visitor) {
    const TCRecursiveLock lock(GetCriticalSection());
    for (CColour* colour : GetColours(false))
        colour->Accept(visitor);
}

// Without this, a later node that happens to get the same address would inherit the colour.
void CFillBitmapMesh::OnRemoveNode(T2DMesh_Node* node) { colours.erase(node); }

void CFillBitmapMesh::OnInsertJunction(T2DMesh_Node* node, Mesh_Direction direction, double t,
                                       T2DMesh_Node* added) {
    // The new junction is already linked in when this is called, so its neighbour in the given
    // direction is the far end of the divided edge. At t 0.25, channel values 0 and 100 give 25.
    colours[added] = ColourBetween(GetNodeColour(node), GetNodeColour(added->GetJunction(direction)), t);
}

// ---- On the page

void CFillBitmapMesh::SetBBox(const CRect& to) {
    // Nodes are kept in units of the rectangle, so they go from the old one to the page and back
    // into the new one. If a width of 100 becomes 200 with the same left edge, a node at 1 moves
    // to 0.5 and stays at 100 on the page. If either rectangle is flat, the nodes keep their
    // units.
    if (to != rect && !IsFlat(to) && !IsFlat(rect))
        TransformNodes(T2DMatrix3x3(T2DLtGeneral(rect, unitSquare) + T2DLtGeneral(unitSquare, to)));
    rect = to;
}

void CFillBitmapMesh::ApplyTransform(const T2DLtGeneral& transform) {
    CRect to = transform.ApplyTo(rect, false);
    to.NormalizeRect();
    // If the transform just moves or stretches, the new rectangle says it all and the nodes can
    // stay. A turn or a mirroring is lost in the upright, normalised rectangle, so the nodes have
    // to take it on: mirrored left to right, a node at 0.25 goes to 0.75. A rectangle with swapped
    // sides also goes this way, since normalising it would flip the mesh.
    const bool goesAlong = T2DMatrix3x3(transform).IsScaleAndTranslate(1e-6) && transform.m11 >= 0 &&
                           transform.m22 >= 0 && rect.left <= rect.right && rect.top <= rect.bottom;
    if (!goesAlong && !IsFlat(to))
        TransformNodes(
            T2DMatrix3x3(T2DLtGeneral(rect, unitSquare) + transform + T2DLtGeneral(unitSquare, to)));
    rect = to;
}

// ---- Drawing

void CFillBitmapMesh::SetDrawMode(const CDrawMode* drawMode, const CGDIColourTransform* colourTransform) {
    scanRules = {drawMode, colourTransform};
}

double CFillBitmapMesh::GetMaxParametricDiff() const {
    // The bound for the difference between two junctions, by quality. 256 at quality 0 is more
    // than two bytes can differ by, while -1 for bilinear is less than any difference. The clamp
    // is needed because SetQuality takes any number.
    constexpr double byQuality[] = {256, 200, 150, 120, 100, 80, 60, 50, 40, 30, 20};
    return GetInterpolator() == Interpolator_Bilinear ? -1 : byQuality[std::clamp(GetQuality(), 0, 10)];
}

// The largest difference in one channel: (200, 10, 0) and (190, 60, 0) give 50. Alpha does not
// count, so junctions that differ in nothing else give 0.
double CFillBitmapMesh::GetDifference(const T2DMesh_Node* a, const T2DMesh_Node* b, bool inks) const {
    const Bytes first = GetBytes(GetNodeColour(a), inks), second = GetBytes(GetNodeColour(b), inks);
    int         most = 0;
    for (size_t i = 0; i < first.size(); ++i)
        most = std::max(most, std::abs(first[i] - second[i]));
    return most;
}

double CFillBitmapMesh::GetParametricDiff(T2DMesh_Node* a, T2DMesh_Node* b) const {
    // This goes by the target of the last Scan; Prepare passes its own choice to GetDifference
    // instead.
    return GetDifference(a, b, IsCmyk());
}

std::array<double, 5> CFillBitmapMesh::GetChannels(const T2DMesh_Node* node, bool inks,
                                                   const ColourRules& rules) const {
    const CColour* const colour = GetNodeColour(node);
    if (!colour)
        return {};
    Bytes b = GetBytes(colour, inks, rules.colourTransform);
    // The bytes begin with black, hence the reversed order, which hands over cyan first.
    if (rules.drawMode && inks)
        rules.drawMode->Process(&b[3], &b[2], &b[1], &b[0], rules.colourTransform, nullptr, colour, 0);
    else if (rules.drawMode)
        rules.drawMode->Process(&b[0], &b[1], &b[2], rules.colourTransform, nullptr, colour, 0);

    std::array<double, 5> channels{};
    std::ranges::copy(b, channels.begin());
    // Alpha comes last and bypasses the draw mode. In light it takes the place of the unused
    // fourth byte.
    channels[inks ? 4 : 3] = colour->GetAlpha();
    return channels;
}

double CFillBitmapMesh::GetJunctionValue(T2DMesh_Node* node, int channel) const {
    // Each call converts the whole colour to return one channel; Prepare gets all five from one
    // call.
    return channel >= 0 && channel < 5 ? GetChannels(node, IsCmyk(), scanRules)[channel] : 0;
}

std::unique_ptr<MeshGradient> CFillBitmapMesh::Prepare(const T2DLtGeneral& transform, const CRect& area,
                                                       bool inks, const ColourRules& rules) const {
    const TCRecursiveLock lock(GetCriticalSection());
    T2DMatrix3x3          toPixels;
    // The ink choice and the rules come as arguments, so unlike Scan this leaves no trace in the
    // mesh.
    if (!SetupAffineMatrix(toPixels, GetRect(), &transform) || !IsWorthScanning(toPixels))
        return nullptr;
    MeshGrid grid(*this, toPixels, GetQuality(), area,
                  [&](T2DMesh_Node* a, T2DMesh_Node* b) { return GetDifference(a, b, inks); });
    // The outline has to be made before the grid is moved away in the next statement.
    auto     outline = grid.MakeOutline(*this, toPixels);
    // The function refers to arguments of this call, so the gradient must not use it after Prepare
    // has returned.
    return std::make_unique<MeshGradient>(*this, std::move(grid), std::move(outline),
                                          [&](T2DMesh_Node* node) { return GetChannels(node, inks, rules); });
}

// ---- Stored forms

void CFillBitmapMesh::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 1, 1);
    CBitmapMesh::Serialize(archive);
    TCFF::Serialize(archive, rect);
    // Colours are stored in the order of the junctions and without keys, since addresses mean
    // nothing in an archive. The net has to be read before them. A junction without a colour still
    // writes a null, or the colours after it would shift by one.
    for (const T2DMesh_Node* junction : GetJunctions())
        if (archive.IsStoring())
            archive.WriteOwned(FindColour(junction));
        else if (auto colour = archive.ReadOwned<CColour>())
            colours[junction] = std::move(colour);
}

bool CFillBitmapMesh::GetProperties(IClassProperty* tree) const {
    if (!CBitmapMesh::GetProperties(tree))
        return false;
    // The colours are not saved here but with their nodes, in GetNodeProperties.
    CP_SaveType(tree, "Map", rect);
    return true;
}

bool CFillBitmapMesh::SetProperties(IClassProperty* tree) {
    if (!CBitmapMesh::SetProperties(tree))
        return false;
    CP_LoadTypeDefault(tree, "Map", rect);
    return true;
}

bool CFillBitmapMesh::GetNodeProperties(IClassProperty* tree, const T2DMesh_Node* node) const {
    const CColour* const colour = FindColour(node);
    return CBitmapMesh::GetNodeProperties(tree, node) && (!colour || CP_SaveObject(tree, "colour", colour));
}

bool CFillBitmapMesh::SetNodeProperties(IClassProperty* tree, T2DMesh_Node* node) {
    // Without a colour in the tree, the node keeps what it has.
    if (std::unique_ptr<CColour> colour; CP_LoadObject(tree, "colour", colour))
        colours[node] = std::move(colour);
    return CBitmapMesh::SetNodeProperties(tree, node);
}

} // namespace TovixGDI
