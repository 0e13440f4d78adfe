/*
 * Declares the two sample classes that the tests save, load and compare. Equality and both
 * property calls hand over to the static Fields list of the class, so a member left out of it
 * takes no part in them. Frame owns its colour alone but counts its inner frames, so one frame can
 * stand in several places.
 */
#pragma once

#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"

// Two small saved classes, written the way the library's are.

enum class Corner { Sharp, Round };

template <>
struct Kernel::EnumTraits<Corner> {
    // Stands in the order of the enumerators, so a new one needs its name at the same position,
    // before the empty string that ends the list.
    static constexpr const char* c_names[] = {"Sharp", "Round", ""};
};

// Has one owner
class Col : public TCObject {
    TOVIX_CLASS(Col)
public:
    explicit Col(DWORD colour = 0) : rgb(colour) {}

    DWORD rgb;

    bool operator==(const Col& other) const { return Fields().Equal(*this, other); }
    bool GetProperties(IClassProperty* node) const override { return Fields().Save(node, *this); }
    bool SetProperties(IClassProperty* node) override { return Fields().Load(node, *this); }
    void Serialize(CArchive& archive) override { TCFF::Serialize(archive, rgb); }

    static const TovixFields::List<Col>& Fields();
};

// Is counted, and may be shared
class Frame : public TCObject, public Kernel::CRefCount {
    TOVIX_CLASS(Frame)
public:
    enum Mask : DWORD { Width = 1, Looks = 2 };

    double                           width  = 1000;
    Corner                           corner = Corner::Sharp;
    CPoint                           place;
    CString                          name;
    std::unique_ptr<Col>             colour;
    std::vector<Kernel::CPtr<Frame>> inner;
    // Is not owned and not in Fields: the text must outlive the frame, and two frames that differ
    // in nothing else are equal.
    const char*                      fork = nullptr;

    bool        operator==(const Frame& other) const { return Fields().Equal(*this, other); }
    bool        GetProperties(IClassProperty* node) const override { return Fields().Save(node, *this); }
    bool        SetProperties(IClassProperty* node) override { return Fields().Load(node, *this); }
    const char* GetFork() const override { return fork; }
    void        Serialize(CArchive&) override;

    static const TovixFields::List<Frame>& Fields();
};

// With a frame that it holds twice, and a gap between the two
Kernel::CPtr<Frame> MakeExample();
