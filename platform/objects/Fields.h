#pragma once

#include "platform/objects/PropertyHelpers.h"

#include <cmath>
#include <optional>

// A class that is saved declares its fields once; property tree, equality, copying and tweens follow from
// that.
//
//     static const TovixFields::List<Frame>& Fields();        // in the class; its header needs only
//     FieldsFwd.h
//
//     const TovixFields::List<Frame>& Frame::Fields() {
//         using TovixFields::Field;
//         static const TovixFields::List<Frame> list{
//             Field(&Frame::width, "width").Default(1000).Tolerance(1e-6).Mask(2).Tweened(),
//             Field(&Frame::corner, "corner").Always(),
//             Field(&Frame::colour, "colour").Cloned()};
//         return list;
//     }
//
//     bool Frame::GetProperties(IClassProperty* node) const {
//         return Base::GetProperties(node) && Fields().Save(node, *this);
//     }
//
// A list holds the class's own fields; its base has another. The member's type tells how it is stored:
//     a value with PutValue and GetValue    an attribute; enumerations by name where they have names
//     a unique_ptr or CPtr                  a child with the object's class; a vector of them, a list
//     an object with GetProperties          a child without a class
// Archives, whose old forms differ, keep their hand-written orders.

namespace TovixFields {

namespace detail {

template <class T>
concept Pointer = requires(T pointer) {
    typename T::element_type;
    pointer.get();
};

template <class T>
concept PointerList = Pointer<typename T::value_type>;

template <class T>
concept Attribute =
    !Pointer<T> && !PointerList<T> && requires(std::string & out, std::string_view& in, T& value) {
    PutValue(out, value);
    GetValue(in, value);
};

template <class T>
concept Embedded = !Attribute<T> && requires(T & object, IClassProperty* node) {
    object.SetProperties(node);
};

template <class T>
concept Point = requires(T point) {
    point.x + point.y;
};

template <class T>
bool Same(const T& a, const T& b) {
    if constexpr (PointerList<T>) {
        bool same = a.size() == b.size();
        for (size_t i = 0; same && i < a.size(); ++i)
            same = Same(a[i], b[i]);
        return same;
    } else if constexpr (Pointer<T>) {
        if constexpr (requires { *a == *b; })
            return a == b || (a && b && *a == *b);
        else
            return a == b;
    } else if constexpr (requires { a == b; }) {
        return a == b;
    } else {
        return &a == &b; // such a field is NotCompared
    }
}

// An owned object is always copied, a counted one only on demand.
template <class T>
T Duplicate(const T& value, bool cloneCounted) {
    if constexpr (PointerList<T>) {
        T copy;
        for (const auto& item : value)
            copy.push_back(Duplicate(item, cloneCounted));
        return copy;
    } else if constexpr (Pointer<T>) {
        using Object = std::remove_const_t<typename T::element_type>;
        if constexpr (std::is_copy_constructible_v<T>)
            if (!cloneCounted)
                return value;
        if (!value)
            return nullptr;
        if constexpr (requires { T(value->Clone()); })
            return T(value->Clone());
        else if constexpr (requires { dynamic_cast<Object*>(value->Clone().get()); } &&
                           std::is_copy_constructible_v<T>)
            return T(dynamic_cast<Object*>(value->Clone().get()));
        else if constexpr (std::is_copy_constructible_v<Object>)
            return T(new Object(*value));
        else
            return value;
    } else {
        return value;
    }
}

template <class T>
T Tween(const T& from, const T& to, double position) {
    if constexpr (Point<T>) {
        T point = from;
        point.x = Tween(from.x, to.x, position);
        point.y = Tween(from.y, to.y, position);
        return point;
    } else if constexpr (std::is_floating_point_v<T>) {
        return T(Between(from, to, position));
    } else {
        return Clamp<T>(std::floor(Between(from, to, position) + 0.5));
    }
}

} // namespace detail

// One field, whatever its type
template <class Class>
class AnyField {
public:
    const char* key      = nullptr; // null: not saved
    DWORD       copyBits = 0, compareBits = 0;
    bool        compared = true;

    virtual ~AnyField() = default;

    virtual bool Save(IClassProperty*, const Class&) const                                    = 0;
    virtual bool Load(IClassProperty*, Class&) const                                          = 0;
    virtual void Reset(Class&) const                                                          = 0;
    virtual bool Equal(const Class&, const Class&) const                                      = 0;
    virtual void Copy(Class& to, const Class& from) const                                     = 0;
    virtual void Tween(Class& out, const Class& from, const Class& to, double position) const = 0;
};

template <class Class, class T>
class Field final : public AnyField<Class> {
public:
    using Saver  = bool (*)(IClassProperty*, const char* key, const T&);
    using Loader = bool (*)(IClassProperty*, const char* key, T&);
    using Check  = bool (*)(const T&);

    explicit Field(T Class::*field, const char* name = nullptr) : member(field) { this->key = name; }

    // The value that is not written, and that an absent attribute stands for; T() unless given
    Field&& Default(T value) && { return Set(fallback, std::move(value)); }
    Field&& Always() && { return Set(always, true); }         // written even then
    Field&& KeptIfAbsent() && { return Set(kept, true); }     // instead of taking the default
    Field&& Valid(Check test) && { return Set(valid, test); } // a stored value that fails counts as absent

    // What a new object has, where that is another value
    Field&& Initially(T value) && { return Set(initial, std::move(value)); }

    // A stored form of its own
    Field&& Stored(Saver save, Loader load) && { return Set(saver, save).Set(loader, load); }

    Field&& Tolerance(double most) && { return Set(tolerance, most); }
    Field&& NotCompared() && { return Set(this->compared, false); } // but for masks that ask for it

    // The bits that select it in masked copies, and in masked comparisons where those differ
    Field&& Mask(DWORD bits) && { return Set(this->copyBits, bits).Set(this->compareBits, bits); }
    Field&& Mask(DWORD copy, DWORD compare) && {
        return Set(this->copyBits, copy).Set(this->compareBits, compare);
    }

    // Copies go through the setter, which may refuse the value.
    template <auto setter>
    Field&& Mask(DWORD bits) && {
        assign = [](Class& to, const T& value) { (to.*setter)(value); };
        return std::move(*this).Mask(bits);
    }

    Field&& Cloned() && { return Set(cloned, true); } // a copy does not share the counted object
    Field&& Tweened() && { return Set(tweener, &detail::Tween<T>); } // numbers and points

    bool Save(IClassProperty* node, const Class& object) const override {
        const T& value = object.*member;
        if (saver)
            return saver(node, this->key, value);
        if constexpr (detail::Attribute<T>) {
            if (always || node->GetSaveDefaults() || !detail::Same(value, fallback))
                CP_SaveType(node, this->key, value);
            return true;
        } else if constexpr (detail::Embedded<T>) {
            return value.GetProperties(node->AddProperty(this->key));
        } else if constexpr (requires { value->GetOutputRuntimeClassName(); }) {
            return CP_SaveObject(node, this->key, value, always);
        } else if constexpr (requires { value[0]->GetOutputRuntimeClassName(); }) {
            return CP_SaveList(node, this->key, value);
        } else {
            return false; // such a field names its own stored form, or has no key
        }
    }

    // False only for an object or list that is there and cannot be read
    bool Load(IClassProperty* node, Class& object) const override {
        T& value = object.*member;
        if (loader)
            return loader(node, this->key, value);
        if constexpr (detail::Attribute<T>) {
            if (T read = fallback; CP_LoadType(node, this->key, read) && (!valid || valid(read))) {
                value = std::move(read);
                return true;
            }
        } else if (IClassProperty* child = node->GetChild(this->key)) {
            if constexpr (detail::Embedded<T>)
                return value.SetProperties(child);
            else if constexpr (requires { value[0]->GetOutputRuntimeClassName(); })
                return CP_LoadList(child, nullptr, value);
            else if constexpr (requires { value->GetOutputRuntimeClassName(); })
                if (child->ContainsAttribute(IClassProperty::CLASS_TAG))
                    return CP_LoadObject(child, nullptr, value);
        }
        if (!kept && node->GetLoadDefaults())
            value = detail::Duplicate(fallback, cloned);
        return true;
    }

    void Reset(Class& object) const override {
        object.*member = detail::Duplicate(initial ? *initial : fallback, cloned);
    }

    bool Equal(const Class& a, const Class& b) const override {
        if constexpr (std::is_floating_point_v<T>)
            if (std::abs(a.*member - b.*member) <= tolerance)
                return true;
        return detail::Same(a.*member, b.*member);
    }

    void Copy(Class& to, const Class& from) const override {
        if (assign)
            assign(to, from.*member);
        else
            to.*member = detail::Duplicate(from.*member, cloned);
    }

    void Tween(Class& out, const Class& from, const Class& to, double position) const override {
        if (tweener)
            out.*member = tweener(from.*member, to.*member, position);
    }

private:
    template <class Option>
    Field&& Set(Option& option, std::type_identity_t<Option> value) {
        option = std::move(value);
        return std::move(*this);
    }

    T Class::*       member;
    T                fallback{};
    std::optional<T> initial;
    double           tolerance = 0;
    bool             always = false, kept = false, cloned = false;

    Saver  saver                             = nullptr;
    Loader loader                            = nullptr;
    Check  valid                             = nullptr;
    void (*assign)(Class&, const T&)         = nullptr;
    T (*tweener)(const T&, const T&, double) = nullptr;
};

template <class Class>
class List {
public:
    template <class... Types>
    List(Field<Class, Types>&&... declared) {
        (all.push_back(std::make_unique<Field<Class, Types>>(std::move(declared))), ...);
    }

    bool Save(IClassProperty* node, const Class& object) const {
        return All([&](const AnyField<Class>& field) { return !field.key || field.Save(node, object); });
    }

    bool Load(IClassProperty* node, Class& object) const {
        return All([&](const AnyField<Class>& field) { return !field.key || field.Load(node, object); });
    }

    // As a new object has them
    void Reset(Class& object) const {
        for (const auto& field : all)
            field->Reset(object);
    }

    bool Equal(const Class& a, const Class& b) const {
        return All([&](const AnyField<Class>& field) { return !field.compared || field.Equal(a, b); });
    }

    bool EqualMasked(const Class& a, const Class& b, DWORD mask) const {
        return All(
            [&](const AnyField<Class>& field) { return !(field.compareBits & mask) || field.Equal(a, b); });
    }

    void Copy(Class& to, const Class& from) const {
        for (const auto& field : all)
            field->Copy(to, from);
    }

    void CopyMasked(Class& to, const Class& from, DWORD mask) const {
        for (const auto& field : all)
            if (field->copyBits & mask)
                field->Copy(to, from);
    }

    // Sets the tweened fields of `out`, which may be one of the two; the others stay.
    void Tween(Class& out, const Class& from, const Class& to, double position) const {
        for (const auto& field : all)
            field->Tween(out, from, to, position);
    }

    auto begin() const { return all.begin(); }
    auto end() const { return all.end(); }

private:
    template <class Test>
    bool All(Test test) const {
        for (const auto& field : all)
            if (!test(*field))
                return false;
        return true;
    }

    std::vector<std::unique_ptr<const AnyField<Class>>> all;
};

} // namespace TovixFields
