#include "src/tubes/PSPBitmapResource.h"

#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "src/filters/FilterManager.h"
#include "src/tubes/PSPFilter.h"

#include <algorithm>

namespace TovixGDI {

using Kernel::CPtr;
using Bitmap = BitmapResource::Bitmap;
using Tiles  = std::vector<Bitmap>;

TOVIX_CLASS_IMPL(PSPBitmapResource, &BitmapResource::classInfo, 1)

namespace {

constexpr int mostTiles = 65536; // each is a bitmap, whatever its size

// In the picture's own layout, with its palette and its transparency
Bitmap CopyPart(const CBitmap& picture, const CRect& part) {
    const Bitmap tile  = picture.CreateInstance();
    const auto   order = picture.GetColourOrder();
    const int    width = part.Width(), height = part.Height(), depth = picture.GetBitsPerPixel();
    const bool   made =
        picture.GetPaletteSize() > 0
              ? tile->CreateWithPalette(width, height, depth, picture.GetPalette(), picture.GetPaletteSize(),
                                        order, Kernel::BitmapOrigin::Top)
              : tile->CreateNoFill(width, height, depth, order, Kernel::BitmapOrigin::Top);
    if (!made || !tile->CopyBitsFrom(&picture, part))
        return nullptr;

    int      index;
    COLORREF key;
    if (picture.GetTransparencyIndex(index))
        tile->SetTransparentColour(PALETTEINDEX(index));
    else if (picture.GetTransparencyColour(key))
        tile->SetTransparentColour(key);
    else
        tile->SetTransparent(picture.IsTransparent());
    return tile;
}

// Between those lines. None: a tile would be empty, or there is no memory.
Tiles CutAlong(const CBitmap& picture, const std::vector<int>& xs, const std::vector<int>& ys) {
    Tiles tiles;
    for (size_t y = 1; y < ys.size(); ++y)
        for (size_t x = 1; x < xs.size(); ++x)
            if (xs[x] <= xs[x - 1] || ys[y] <= ys[y - 1] || xs[x] > picture.Width() ||
                ys[y] > picture.Height() ||
                !tiles.emplace_back(CopyPart(picture, CRect(xs[x - 1], ys[y - 1], xs[x], ys[y]))))
                return {};
    return tiles;
}

Tiles CutByEdges(const CBitmap& picture, const std::array<WORD, 4>& edges) {
    const auto [left, right, top, bottom] = edges;
    const int width = picture.Width(), height = picture.Height();
    return CutAlong(picture, {0, left, width - right, width}, {0, top, height - bottom, height});
}

Tiles CutByGrid(const CBitmap& picture, int columns, int rows) {
    const auto lines = [](int length, int count) {
        std::vector<int> all;
        for (int i = 0; i <= count; ++i)
            all.push_back(length / count * i);
        return all;
    };
    return int64_t(columns) * rows > mostTiles
               ? Tiles()
               : CutAlong(picture, lines(picture.Width(), columns), lines(picture.Height(), rows));
}

CBitmap* WithWritableFormat(CBitmap* picture) {
    const FilterManager* const filters = FilterManager::GetInstance();
    if (picture && !(filters && filters->HasExportFilter(picture->GetContainerFormat())))
        picture->SetContainerFormat(FormatId::Png);
    return picture;
}

bool SaveEdges(IClassProperty* node, const char* key, const std::array<WORD, 4>& edges) {
    CP_SaveType(node, key, CWordArray(edges.begin(), edges.end()));
    return true;
}

bool LoadEdges(IClassProperty* node, const char* key, std::array<WORD, 4>& edges) {
    if (CWordArray widths; CP_LoadType(node, key, widths))
        std::copy_n(widths.begin(), std::min(widths.size(), edges.size()), edges.begin());
    return true;
}

tagImportInfo AtFullSize(const tagImportInfo* wishes) {
    tagImportInfo info(wishes);
    info.SetSubsamplingIndex(0);
    return info;
}

} // namespace

PSPBitmapResource::PSPBitmapResource(CGDIResourceManager* owner)
    : PSPBitmapResource(owner, nullptr, nullptr) {}

PSPBitmapResource::PSPBitmapResource(CGDIResourceManager* owner, CBitmap* picture, const RawData& file)
    : BitmapResource(owner, WithWritableFormat(picture), file, nullptr, false) {
    Register();
}

PSPBitmapResource::PSPBitmapResource(const PSPBitmapResource& other) : PSPBitmapResource() {
    PSPBitmapResource::operator=(other);
}

PSPBitmapResource::~PSPBitmapResource() { MemoryManager::GetInstance().Detach(this); }

PSPBitmapResource& PSPBitmapResource::operator=(const BitmapResource& other) {
    if (const auto* const same = dynamic_cast<const PSPBitmapResource*>(&other))
        return *this = *same;
    const Change    change(*this);
    BitmapResource::operator=(other);
    tiles.clear();
    return *this;
}

PSPBitmapResource& PSPBitmapResource::operator=(const PSPBitmapResource& other) {
    const std::scoped_lock locks(loadLock, other.loadLock);
    BitmapResource::       operator=(static_cast<const BitmapResource&>(other));
    cutting      = other.cutting;
    tiles        = other.tiles;
    currentIndex = other.currentIndex;
    lastIndex    = other.lastIndex;
    return *this;
}

bool PSPBitmapResource::operator==(const DocResource& other) const {
    const auto* const              same = dynamic_cast<const PSPBitmapResource*>(&other);
    return same && BitmapResource::operator==(other) && cutting == same->cutting;
}

bool PSPBitmapResource::CreateFromBitmap(CBitmap* picture, WORD left, WORD right, WORD top, WORD bottom) {
    const Edges edges{left, right, top, bottom};
    Tiles       pieces = picture ? CutByEdges(*picture, edges) : Tiles();
    if (pieces.empty())
        return false;
    const Change change(*this);
    Attach(WithWritableFormat(picture), true);
    cutting = {cutting.tubeMode, true, edges, 3, 3};
    tiles   = std::move(pieces);
    return true;
}

bool PSPBitmapResource::CreateFromBitmap(CBitmap* picture) {
    const WORD across = picture ? Clamp<WORD>(picture->Width() / 3) : 0,
               down   = picture ? Clamp<WORD>(picture->Height() / 3) : 0;
    return CreateFromBitmap(picture, across, across, down, down);
}

const WORD* PSPBitmapResource::GetEdgeWidths() const {
    return cutting.byEdges ? cutting.edges.data() : nullptr;
}

// ---- Loading

bool PSPBitmapResource::LoadResource(tagImportInfo* wishes) {
    const Change change(*this);
    if (!delayLoad && !tiles.empty())
        return true;
    tagImportInfo info = AtFullSize(wishes);
    const CString path = fileName;
    return BitmapResource::LoadResource(&info) && Cut(&path);
}

bool PSPBitmapResource::LoadEmbedded(tagImportInfo* wishes) {
    tagImportInfo info = AtFullSize(wishes);
    return BitmapResource::LoadEmbedded(&info);
}

bool PSPBitmapResource::LoadBitmapFromBuffer(Bytes file, tagImportInfo* wishes) {
    const Change  change(*this);
    tagImportInfo info = AtFullSize(wishes);
    return BitmapResource::LoadBitmapFromBuffer(file, &info) && Cut(nullptr);
}

bool PSPBitmapResource::Cut(const CString* path) {
    if (!importFilter)
        return true;
    if (!cutting.byEdges && !cutting.columns)
        if (const PSPTubeInfo* const tube =
                path ? importFilter->GetTubeInfo(*path) : importFilter->GetTubeInfo();
            tube && tube->cellCount >= 2) {
            cutting.tubeMode = tube->selectionMode;
            cutting.columns  = Clamp<WORD>(tube->cellsAcross);
            cutting.rows     = Clamp<WORD>(tube->cellsDown);
        }
    if (cutting.byEdges || !cutting.columns || !cutting.rows)
        cutting.columns = cutting.rows = 3;

    const Bitmap picture = GetHeld();
    Tiles        cut     = cutting.byEdges ? CutByEdges(*picture, cutting.edges)
                                           : CutByGrid(*picture, cutting.columns, cutting.rows);

    // Other threads may be drawing the tiles of a picture that was only unloaded.
    if (!std::ranges::equal(cut, tiles, [](const Bitmap& a, const Bitmap& b) { return *a == *b; }))
        tiles = std::move(cut);
    if (tiles.empty()) {
        delayLoad = true;
        allocated = false;
        Hold(nullptr, -1);
    }
    return !tiles.empty();
}

// A picture that was decoded for a level has not been cut.
void PSPBitmapResource::LoadTiles() const {
    auto& self = const_cast<PSPBitmapResource&>(*this);
    if (const Change change(*this); tiles.empty() && GetSubSamplingIndex() > 0)
        self.Unload(true, false);
    self.DelayLoad();
}

// ---- Tiles

unsigned PSPBitmapResource::GetNumberOfTiles() const {
    const auto count = [&] {
        const TCRecursiveLock lock(loadLock);
        return unsigned(cutting.columns) * cutting.rows;
    };
    if (!count())
        LoadTiles();
    return count();
}

const CBitmap* PSPBitmapResource::GetBitmapTileAtIndex(unsigned index) const {
    LoadTiles();
    const TCRecursiveLock lock(loadLock);
    return index < tiles.size() ? tiles[index].get() : nullptr;
}

int PSPBitmapResource::GenerateBitmapSelectionIndex() const {
    LoadTiles();
    const TCRecursiveLock lock(loadLock);
    const int             count = int(tiles.size());
    if (count < 2)
        return -1;
    return lastIndex =
               cutting.tubeMode == 1 ? random() % count : (std::max(lastIndex, -1) % count + 1) % count;
}

void PSPBitmapResource::SetBitmapSelectionIndex(int index) const {
    const TCRecursiveLock lock(loadLock);
    if (index >= 0)
        currentIndex = index;
}

CPtr<const CBitmap> PSPBitmapResource::GetBitmap() const {
    return const_cast<PSPBitmapResource*>(this)->GetBitmap();
}

Bitmap PSPBitmapResource::GetBitmap() {
    const Use use(*this);
    LoadTiles();
    const TCRecursiveLock lock(loadLock);
    return tiles.empty() ? GetHeld() : tiles[size_t(currentIndex) < tiles.size() ? currentIndex : 0];
}

// ---- Documents

const TovixFields::List<PSPBitmapResource>& PSPBitmapResource::Fields() {
    using TovixFields::Field;
    static const TovixFields::List<PSPBitmapResource> list{
        Field(&PSPBitmapResource::currentIndex, "CurrentTubeIndex").Default(-1),
        Field(&PSPBitmapResource::lastIndex, "LastTubeIndex").Default(-1)};
    return list;
}

const TovixFields::List<PSPBitmapResource::Cutting>& PSPBitmapResource::Cutting::Fields() {
    using TovixFields::Field;
    static const TovixFields::List<Cutting> list{
        Field(&Cutting::tubeMode, "TubeMode"), Field(&Cutting::byEdges, "EdgeWidthsValid"),
        Field(&Cutting::edges, "EdgeWidths").Stored(SaveEdges, LoadEdges),
        Field(&Cutting::columns, "GridWidth").Always(), Field(&Cutting::rows, "GridHeight").Always()};
    return list;
}

bool PSPBitmapResource::GetProperties(IClassProperty* node) const {
    if (!BitmapResource::GetProperties(node))
        return false;
    const TCRecursiveLock lock(loadLock);
    return Fields().Save(node, *this) && Cutting::Fields().Save(node, cutting);
}

bool PSPBitmapResource::SetProperties(IClassProperty* node) {
    const Change change(*this);
    if (!BitmapResource::SetProperties(node))
        return false;
    tiles.clear();
    return Fields().Load(node, *this) && Cutting::Fields().Load(node, cutting);
}

CArchive& operator>>(CArchive& archive, PSPBitmapResource*& resource) {
    resource = archive.ReadShared<PSPBitmapResource>().get();
    return archive;
}

} // namespace TovixGDI
