#pragma once

#include "platform/base/ByteReader.h"
#include "platform/common/Values.h"
#include "platform/geometry/Point.h"

#include <array>

namespace TovixGDI {

// As the file has them; the last is 0.
struct ObjectAttributes {
    std::array<DWORD, 12> words{};
};

// Reads the design files of Graphtec cutting plotters, and hands each object to the host, who derives from
// it. Numbers are in the file's own unit, but y is counted from the page's other edge. What a callback is
// given lasts until it returns.
class CGSDImporter {
public:
    using Points = std::vector<T2DDblPoint>;

    CGSDImporter()                               = default;
    CGSDImporter(const CGSDImporter&)            = delete;
    CGSDImporter& operator=(const CGSDImporter&) = delete;
    virtual ~CGSDImporter()                      = default;

    // Throws when the file cannot be read. False: it ends inside a record, and the objects before that stand.
    bool Start(const CString& path);

    static CString GetKindName(int kind); // empty: objects of that kind are dropped

    // The steps of Start. The first answers true when the header differs, which stops nothing; the others
    // false when the file ends too soon.
    bool ParseMagicString();
    bool ParseDocumentPreamble();
    bool ParseObjects();

    // At the read position. Beyond the end they give zeros.
    void ReadInt(int* value) { ReadBytes(value, sizeof *value); }
    void ReadColour(ULONG* value) { ReadBytes(value, sizeof *value); }
    void ReadDouble(double* value) { ReadBytes(value, sizeof *value); }
    void ReadChar(char* value) { ReadBytes(value, 1); }
    void ReadBytes(void* to, size_t count);
    void Discard(size_t count) { in.Take(count); }

    void InvertDblBoxForPage(T2DDblRect&) const;
    void InvertDblPointForPage(T2DDblPoint& point) const { point.y = pageHeight - point.y; }

    // Each object comes with the box around its four corners, and one number that the reader only passes on.
    virtual void AddPolyLine(ObjectAttributes, T2DDblRect, double, const Points*) = 0;
    virtual void AddArc(ObjectAttributes, T2DDblRect, double, T2DDblPoint centre, double radius,
                        const TCAngle* start, const TCAngle* end)                 = 0;
    virtual void AddSpline(ObjectAttributes, T2DDblRect, double, const Points*)   = 0;
    virtual void AddText(ObjectAttributes, T2DDblRect, double, const CStringA* longText,
                         const CStringA* shortText)                               = 0;
    virtual void AddRectangle(ObjectAttributes, T2DDblRect, double)               = 0;
    virtual void AddImage(ObjectAttributes, T2DDblRect, double, int width, int height, int bitsPerPixel,
                          const BYTE* pixels,
                          int         byteCount) = 0; // which may be too few for that size
    virtual void AddRoundedRectangle(ObjectAttributes, T2DDblRect, double)                           = 0;
    virtual void AddMetafile(ObjectAttributes, T2DDblRect, double, const BYTE* bytes, int byteCount) = 0;
    virtual void SetPageSize(double width, double height) = 0; // comes first

private:
    struct Object;

    void    ReadNumbers(Object&, int count);
    int     ReadInteger(Object&);
    void    ReadObject(Object&);
    int64_t ReadItem(Object&, int64_t& itemCount, BYTE& tag);
    void    ReadImageItem(Object&);
    void    Deliver(const Object&);

    ByteReader in{{}};
    double     pageHeight = 0;
};

} // namespace TovixGDI
