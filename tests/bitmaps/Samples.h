#pragma once

#include "include/TovixGDI/Bitmaps.h"
#include "platform/objects/Archive.h"
#include "platform/objects/ClassProperty.h"

#include <gmock/gmock.h>

// Bitmaps to try things on, and ways to look at them

inline void PrintTo(const CRect& rect, std::ostream* out) {
    *out << "(" << rect.left << ", " << rect.top << ", " << rect.right << ", " << rect.bottom << ")";
}

inline void PrintTo(const CSize& size, std::ostream* out) { *out << size.cx << " x " << size.cy; }

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;
using Kernel::MakePtr;
using Kernel::BitmapOrigin::Bottom;
using Kernel::BitmapOrigin::Top;
using testing::ElementsAre;
using TovixPixels::Layout;

using Words = std::vector<uint64_t>;

struct Sample {
    std::string   name;
    CPtr<CBitmap> bitmap;
};

// Every class in every layout that it has, in both row orders where it has two, full of noise
std::vector<Sample> MakeSamples(int width, int height);

void FillWithNoise(const CBitmap&, unsigned seed = 1);

// Stored words, top row first
Words WordsOf(const CBitmap&);
void  SetWords(const CBitmap&, const Words&);

// Red lowest; alpha as it counts
std::vector<DWORD> ColoursOf(const CBitmap&);

CPtr<CLtBitmap> MakeLt(int width, int height, int depth, const Words&, CBitmap::Order = Bgr,
                       CBitmap::Origin = Top);
CPtr<CLtBitmap> MakeIndexed(int width, int height, int depth, const std::vector<COLORREF>& palette,
                            const Words&);

std::vector<BYTE> Store(const CObject&);

template <class T>
CPtr<T> Load(std::span<const BYTE> bytes) {
    CMemFile file(bytes.data(), bytes.size());
    CArchive archive(&file, CArchive::load);
    return archive.ReadShared<T>();
}

std::string ToXml(const IPropHandler&);
bool        FromXml(IPropHandler&, const std::string& xml);

// Serves the bitmaps while it lives, losing nothing, and remembers what it was asked for
class RecordingCodecs : public IPictureCodecs {
public:
    RecordingCodecs() { Register(this); }
    ~RecordingCodecs() override { Register(nullptr); }

    CPtr<CBitmap>            Load(std::span<const BYTE>, const GUID&, int) const override;
    CPtr<Kernel::RefRawData> Save(const CBitmap&, const GUID& format, int compression,
                                  int = -1) const override;

    bool        CanSubsample(const GUID& format) const override { return format == ContainerFormat::HdPhoto; }
    std::string GetExtension(const GUID&) const override { return "bin"; }
    GUID        GetFormat(const CString&) const override { return ContainerFormat::Png; }

    GUID                                      refused;
    mutable std::vector<std::pair<GUID, int>> requests;

private:
    mutable std::vector<CPtr<CBitmap>> saved; // a file is one byte: its place here
};

} // namespace TovixGDI
