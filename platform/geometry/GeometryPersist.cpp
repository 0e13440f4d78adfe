// The stored forms of the geometry: archives and property trees. Numbers that are not finite are refused.

#include "platform/base/Errors.h"
#include "platform/geometry/Curve.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"

#include <algorithm>

TOVIX_CLASS_IMPL(T2DCurve, nullptr, 1)
TOVIX_CLASS_IMPL(T2DPolyCurve, nullptr, 1)
TOVIX_CLASS_IMPL(T2DPolyPolyCurve, nullptr, 1)
TOVIX_CLASS_IMPL(T2DOutline, nullptr, 1)
TOVIX_CLASS_IMPL(T2DDblCurve, nullptr, 1)
TOVIX_CLASS_IMPL(T2DPolyDblCurve, nullptr, 1)

namespace {

constexpr int schema = 1;

template <class... Doubles>
void SerializeFinite(CArchive& archive, Doubles&... values) {
    const auto one = [&](double& value) {
        if (archive.IsStoring()) {
            archive << value;
            return;
        }
        double read = 0;
        archive >> read;
        if (!std::isfinite(read))
            AfxThrowArchiveException(CArchiveException::genericException);
        value = read;
    };
    (one(values), ...);
}

template <class... Doubles>
void PutDoubles(std::string& text, Doubles... values) {
    (PutValue(text, values), ...);
}

// All or nothing
template <class Value, class... Members>
bool GetDoubles(std::string_view& text, Value& value, Members... members) {
    std::string_view rest = text;
    Value            read = value;
    if (!((GetValue(rest, read.*members) && std::isfinite(read.*members)) && ...))
        return false;
    text  = rest;
    value = read;
    return true;
}

template <class T>
bool Load(const IClassProperty* node, const char* name, T& value) {
    CVariant attribute;
    return node->GetAttribute(name, attribute) && attribute.To(value);
}

// What is missing counts as empty; what is there must be sound.
template <class T>
bool LoadIfPresent(const IClassProperty* node, const char* name, T& value) {
    return !node->ContainsAttribute(name) || Load(node, name, value);
}

void SaveClosed(IClassProperty* node, bool closed) {
    if (closed)
        node->AddAttribute("Closed", 1);
}

bool LoadClosed(const IClassProperty* node) {
    int closed = 0;
    return Load(node, "Closed", closed) && closed != 0;
}

// x, y, x, y ...
template <class Point>
void SavePoints(IClassProperty* node, const std::vector<Point>& points) {
    std::vector<decltype(Point::x)> numbers;
    for (const Point& point : points)
        numbers.insert(numbers.end(), {point.x, point.y});
    node->AddAttribute("Points", numbers);
}

template <class Point>
bool LoadPoints(const IClassProperty* node, std::vector<Point>& points) {
    std::vector<decltype(Point::x)> numbers;
    if (!LoadIfPresent(node, "Points", numbers) || numbers.size() % 2 != 0)
        return false;
    for (size_t i = 0; i < numbers.size(); i += 2)
        points.emplace_back(numbers[i], numbers[i + 1]);
    return std::ranges::all_of(numbers, [](double number) { return std::isfinite(number); });
}

// Control points come in pairs between points of the curve.
bool AreSound(std::span<const BYTE> kinds) {
    const auto isControl = [&](size_t i) { return (kinds[i] & T2DNodeKind::mask) == T2DNodeKind::control; };
    for (size_t i = 0; i < kinds.size(); ++i) {
        if (!isControl(i))
            continue;
        if (i == 0 || i + 2 >= kinds.size() || !isControl(i + 1) || isControl(i + 2))
            return false;
        i += 2;
    }
    return true;
}

} // namespace

void T2DDblPoint::Serialize(CArchive& archive) { SerializeFinite(archive, x, y); }
void T2DDblRect::Serialize(CArchive& archive) { SerializeFinite(archive, left, right, top, bottom); }
void T2DLtGeneral::Serialize(CArchive& archive) { SerializeFinite(archive, m11, m12, m13, m21, m22, m23); }
void T2DLtScale::Serialize(CArchive& archive) { SerializeFinite(archive, m11, m22); }

void PutValue(std::string& text, const T2DDblPoint& point) { PutDoubles(text, point.x, point.y); }
void PutValue(std::string& text, const T2DLtScale& scale) { PutDoubles(text, scale.m11, scale.m22); }

void PutValue(std::string& text, const T2DDblRect& rect) {
    PutDoubles(text, rect.left, rect.right, rect.top, rect.bottom);
}

void PutValue(std::string& text, const T2DLtGeneral& map) {
    PutDoubles(text, map.m11, map.m12, map.m13, map.m21, map.m22, map.m23);
}

bool GetValue(std::string_view& text, T2DDblPoint& point) {
    return GetDoubles(text, point, &T2DDblPoint::x, &T2DDblPoint::y);
}

bool GetValue(std::string_view& text, T2DLtScale& scale) {
    return GetDoubles(text, scale, &T2DLtScale::m11, &T2DLtScale::m22);
}

bool GetValue(std::string_view& text, T2DDblRect& rect) {
    return GetDoubles(text, rect, &T2DDblRect::left, &T2DDblRect::right, &T2DDblRect::top,
                      &T2DDblRect::bottom);
}

bool GetValue(std::string_view& text, T2DLtGeneral& map) {
    using Map = T2DLtGeneral;
    return GetDoubles(text, map, &Map::m11, &Map::m12, &Map::m13, &Map::m21, &Map::m22, &Map::m23);
}

bool T2DOutline::GetProperties(IClassProperty* node) const {
    for (const Item& item : items) {
        IClassProperty* child = node->AddProperty(IClassProperty::ITEM_TAG);
        SaveClosed(child, item.closed);
        SavePoints(child, item.polygons.points);
        child->AddAttribute("Counts", item.polygons.counts);
    }
    return true;
}

bool T2DOutline::SetProperties(IClassProperty* node) {
    std::vector<Item> read;
    for (const IClassProperty* child : node->GetChildren(IClassProperty::ITEM_TAG)) {
        T2DPolyPolygon polygons;
        if (!LoadPoints(child, polygons.points) || !LoadIfPresent(child, "Counts", polygons.counts))
            return false;
        size_t counted = 0, sound = 0;
        polygons.ForEachPolygon([&](std::span<const CPoint> polygon) {
            counted += polygon.size();
            ++sound;
        });
        if (counted != polygons.points.size() || sound != polygons.counts.size())
            return false;
        read.push_back({std::move(polygons), LoadClosed(child)});
    }
    items = std::move(read);
    return true;
}

bool T2DPolyPolyCurve::GetProperties(IClassProperty* node) const {
    return CP_SaveList(node, nullptr, curves);
}
bool T2DPolyPolyCurve::SetProperties(IClassProperty* node) { return CP_LoadList(node, nullptr, curves); }

// Curves of whole numbers take the same form.
template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, schema, schema);
    if (archive.IsStoring()) {
        archive << BYTE(closed) << DWORD(points.size());
        for (size_t i = 0; i < points.size(); ++i)
            archive << (i < kinds.size() ? kinds[i] : T2DNodeKind::onCurve) << double(points[i].x)
                    << double(points[i].y);
        return;
    }

    T2DCurveOf read;
    BYTE       flag = 0;
    archive >> flag;
    read.closed = flag != 0;
    for (DWORD left = archive.ReadCount(1 + 2 * sizeof(double)); left > 0; --left) {
        T2DDblPoint point;
        archive >> read.kinds.emplace_back();
        point.Serialize(archive);
        if constexpr (std::is_same_v<Point, CPoint>)
            read.points.push_back(point.Round());
        else
            read.points.push_back(point);
    }
    if (!AreSound(read.kinds))
        AfxThrowArchiveException(CArchiveException::genericException);
    *this = read;
}

template <class Point, class Points, class Rect>
bool T2DCurveOf<Point, Points, Rect>::GetProperties(IClassProperty* node) const {
    SaveClosed(node, closed);
    SavePoints(node, points);
    if (std::ranges::any_of(kinds, [](BYTE kind) { return kind != T2DNodeKind::onCurve; }))
        node->AddAttribute("Kinds", std::vector<WORD>(kinds.begin(), kinds.end()));
    return true;
}

template <class Point, class Points, class Rect>
bool T2DCurveOf<Point, Points, Rect>::SetProperties(IClassProperty* node) {
    T2DCurveOf read;
    if (!LoadPoints(node, read.points))
        return false;
    std::vector<WORD> stored(read.points.size(), T2DNodeKind::onCurve);
    if (!LoadIfPresent(node, "Kinds", stored) || stored.size() != read.points.size())
        return false;
    read.kinds.assign(stored.begin(), stored.end());
    if (!AreSound(read.kinds))
        return false;
    read.closed = LoadClosed(node);
    *this       = read;
    return true;
}

template <class Curve>
void T2DPolyCurveOf<Curve>::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, schema, schema);
    if (archive.IsStoring()) {
        archive << DWORD(curves.size());
        for (Curve& curve : curves)
            curve.Serialize(archive);
        return;
    }
    constexpr size_t   emptyCurveBytes = 9;
    std::vector<Curve> read(archive.ReadCount(emptyCurveBytes));
    for (Curve& curve : read)
        curve.Serialize(archive);
    curves = std::move(read);
}

template <class Curve>
bool T2DPolyCurveOf<Curve>::GetProperties(IClassProperty* node) const {
    return std::ranges::all_of(curves, [&](const Curve& curve) {
        return curve.GetProperties(node->AddProperty(IClassProperty::ITEM_TAG));
    });
}

template <class Curve>
bool T2DPolyCurveOf<Curve>::SetProperties(IClassProperty* node) {
    std::vector<Curve> read;
    for (IClassProperty* child : node->GetChildren(IClassProperty::ITEM_TAG))
        if (!read.emplace_back().SetProperties(child))
            return false;
    curves = std::move(read);
    return true;
}

// The members above; the others come from Curve.cpp.
#define TOVIX_STORED_FORMS(...)                                                                              \
    template void __VA_ARGS__::Serialize(CArchive&);                                                         \
    template bool __VA_ARGS__::GetProperties(IClassProperty*) const;                                         \
    template bool __VA_ARGS__::SetProperties(IClassProperty*);

TOVIX_STORED_FORMS(T2DCurveOf<CPoint, T2DArrayPoint, CRect>)
TOVIX_STORED_FORMS(T2DCurveOf<T2DDblPoint, T2DArrayDblPoint, T2DDblRect>)
TOVIX_STORED_FORMS(T2DPolyCurveOf<T2DCurve>)
TOVIX_STORED_FORMS(T2DPolyCurveOf<T2DDblCurve>)
