#include "platform/common/Values.h"

#include "platform/objects/Archive.h"
#include "platform/objects/Variant.h"

#include <atomic>
#include <cmath>
#include <numbers>

namespace {

constexpr int fullTurn = 36000, quarterTurn = fullTurn / 4;

std::atomic<int> appUnitsPerInch = 72000;

// Exact at the quarter turns
double SineOf(int64_t hundredths) {
    const int    turn     = int((hundredths % fullTurn + fullTurn) % fullTurn);
    const int    quadrant = turn / quarterTurn;
    const double rest     = TCAngle(turn % quarterTurn).AsRadians();
    const double value    = quadrant % 2 ? std::cos(rest) : std::sin(rest);
    return quadrant < 2 ? value : 0 - value;
}

} // namespace

void   TCAngle::Normalise() { value = (value % fullTurn + fullTurn) % fullTurn; }
double TCAngle::Sin() const { return SineOf(value); }
double TCAngle::Cos() const { return SineOf(int64_t(value) + quarterTurn); }
double TCAngle::AsRadians() const { return value * (2 * std::numbers::pi / fullTurn); }

TCAngle TCAngle::FromRadians(double radians) {
    return RoundHalfUp(radians * (fullTurn / (2 * std::numbers::pi)));
}

void TCAngle::Serialize(CArchive& archive) { TCFF::Serialize(archive, value); }

void PutValue(std::string& out, const TCAngle& angle) { PutValue(out, angle.Get()); }

bool GetValue(std::string_view& text, TCAngle& angle) {
    int hundredths;
    if (!GetValue(text, hundredths))
        return false;
    angle = hundredths;
    return true;
}

double TCUnit::Get(int kind, double dpi) const {
    constexpr int inches = 1;
    const double  own    = value * unit.scale;
    if ((unit.kind == inches) == (kind == inches))
        return own;
    return kind == inches ? (dpi > 0 ? own / dpi : 0) : own * dpi;
}

int TCUnit::GetAppUpi() { return appUnitsPerInch; }

void TCUnit::SetAppUpi(int unitsPerInch) {
    if (unitsPerInch > 0)
        appUnitsPerInch = unitsPerInch;
}
