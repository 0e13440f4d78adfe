#include "platform/common/Interpolater.h"

#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"

#include <algorithm>

TOVIX_CLASS_IMPL(TCInterpolater, nullptr, 1)

namespace {

const TovixFields::List<TCInterpolater>& Fields() {
    using TovixFields::Field;
    static const TovixFields::List<TCInterpolater> list{Field(&TCInterpolater::position, "position"),
                                                        Field(&TCInterpolater::hsl, "hsl")};
    return list;
}

} // namespace

TCInterpolater::TCInterpolater(double from, double value, double to)
    : position(to == from ? 0 : (value - from) / (to - from)) {}

int    TCInterpolater::Between(int from, int to) const { return RoundHalfUp(::Between(from, to, position)); }
double TCInterpolater::Between(double from, double to) const { return ::Between(from, to, position); }

CPoint TCInterpolater::Between(const POINT& from, const POINT& to) const {
    return {Between(from.x, to.x), Between(from.y, to.y)};
}

double TCInterpolater::BetweenMod(double from, double to, double period) const {
    if (!(period > 0))
        return Between(from, to);
    const double value = from + std::remainder(to - from, period) * position;
    return value - period * std::floor(value / period);
}

DWORD TCInterpolater::BetweenColour(DWORD from, DWORD to) const {
    DWORD colour = 0;
    for (int shift = 0; shift < 32; shift += 8)
        colour |= DWORD(Clamp<BYTE>(Between(int(from >> shift & 255), int(to >> shift & 255)))) << shift;
    return colour;
}

std::array<double, 3> TCInterpolater::BetweenHSL(std::array<double, 3> from, std::array<double, 3> to) const {
    return {BetweenMod(from[0], to[0], 360), Between(from[1], to[1]), Between(from[2], to[2])};
}

int TCInterpolater::AsTransparency() const { return Clamp<BYTE>(Between(0, 255)); }

Kernel::CPtr<TCInterpolater> TCInterpolater::Clone() const { return Kernel::MakePtr<TCInterpolater>(*this); }

Kernel::CPtr<TCInterpolater> TCInterpolater::CloneInverted() const {
    Kernel::CPtr<TCInterpolater> inverted = Clone();
    inverted->position                    = 1 - position;
    return inverted;
}

DWORD TCInterpolater::GetHash() const { return DWORD(std::hash<double>()(position)) ^ DWORD(hsl); }

bool TCInterpolater::operator==(const TCInterpolater& other) const { return Fields().Equal(*this, other); }
bool TCInterpolater::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool TCInterpolater::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

void TCInterpolater::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 1, 1);
    double stored = position;
    TCFF::Serialize(archive, stored);
    if (!std::isfinite(stored))
        AfxThrowArchiveException(CArchiveException::genericException);
    TCFF::Serialize(archive, hsl);
    position = stored;
}
