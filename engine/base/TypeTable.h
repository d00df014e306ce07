// Tables that describe the fields and methods of a type: they drive the JSON of plain records and
// the scene and template files. A type is listed once, in its own .cpp:
//
//     TYPE_TABLE(WaitingSlot, Component,
//         FIELD(index), FIELD(bucket), FIELD(onFilled), METHOD(SendAway))
//
// Plain records name no base:   RECORD_TABLE(LevelInfo, FIELD(id), FIELD(difficulty))
// A class with private fields in its table says   friend struct TypeTableOf<WaitingSlot>;
#pragma once
#include "engine/base/EnumName.h"
#include "engine/base/Event.h"
#include "engine/base/Math.h"
#include <cstddef>
#include <iterator>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>
#include <vector>

struct TypeInfo;
template <class T> struct TypeTableOf;          // specialised by the macros below

enum class ValueKind : uint8_t {
    Bool,
    Integer,
    Float,
    Double,
    Text,
    Enumeration,        // Integer and Enumeration: see size and isSigned
    Vector2,
    Vector3,
    Vector4,
    Vector2Int,
    Quaternion,
    Color,
    List,
    Record,
    Reference,
    Asset,
    Event
};

// How values of one C++ type are stored; shared by all fields of that type.
struct ValueType {
    ValueKind kind;
    uint8_t size = 0;
    bool isSigned = false;
    const std::type_info* type =
        nullptr;       // of the value; for List of the element, for Reference and Asset of the target
    const ValueType* element = nullptr;         // of a List
    int (*count)(const void* list) = nullptr;
    void (*resize)(void* list, int count) = nullptr;        // new elements start from their constructor
    void* (*at)(void* list, int index) = nullptr;
    bool (*refer)(void* field, Living* target) = nullptr;   // Reference: false when the target has another type
    Living* (*target)(const void* field) = nullptr;
    void (*setAsset)(void* field, const void* asset) = nullptr;
    EventCore& (*event)(void* field) = nullptr;
    EventHandler (*bind)(void* owner, Living* life, const struct MemberInfo& method,
        bool argument) = nullptr;  // Event: a listener named in a file
    const char* (*enumerators)() = nullptr;     // Enumeration: the compiler's list of their names, see EnumName.h
    mutable const TypeInfo* table = nullptr;    // of a Record, once somebody has looked it up
};

struct MemberInfo {
    const char* name = nullptr;
    size_t offset = 0;
    const ValueType* type = nullptr;            // none for a method
    void (*call)(void* self) = nullptr;         // a method that files may name
    void (*callWithBool)(void* self, bool argument) = nullptr;
    bool mayBeUnset = false;                    // a reference that no file has to set
};

struct TypeInfo {
    std::string_view name;                      // as written in the table, with its namespace
    const std::type_info* type = nullptr;
    const std::type_info* base = nullptr;
    ptrdiff_t baseOffset = 0;                   // of the base within the type; must be 0
    size_t size = 0;
    void* (*create)() = nullptr;                // none for abstract types
    const void* (*blank)() = nullptr;           // of a plain record: one as its constructor leaves it
    Living* (*asLiving)(void* self) = nullptr;  // for components
    void* (*fromLiving)(Living* self) = nullptr;    // none when it has another type
    std::span<const MemberInfo> members;        // without the base's

    std::string_view ShortName() const;
    const TypeInfo* Base() const;
    const MemberInfo* Find(std::string_view member) const;      // the base's too
    bool IsA(const TypeInfo& other) const;
};

// Both names of a type are keys: "Mission" and "WeeklyObjectives::Mission".
const TypeInfo* FindType(std::string_view name);
const TypeInfo* FindType(const std::type_info& type);
std::vector<const TypeInfo*> AllTypes();
std::string ReadableName(const std::type_info& type);       // of any type, as the code writes it

// Links a table into the list of all types; built on first look-up, so start-up does no work.
struct TypeRegistration {
    explicit TypeRegistration(const TypeInfo& (*table)()) : table(table), next(first) { first = this; }
    const TypeInfo& (*table)();
    TypeRegistration* next;
    static TypeRegistration* first;
};

// ---- below: how the macros find the ValueType of a field

template <class T> struct IsAsset : std::false_type {};
template <class T> struct IsAsset<const T*> : std::true_type {};  // const Template*, const Mesh*…: files name a path
template <class T> struct IsList : std::false_type {};
template <class T> struct IsList<std::vector<T>> : std::true_type {};
template <class T> struct RefTarget {
    using Type = void;
};
template <class T> struct RefTarget<Ref<T>> {
    using Type = T;
};

template <class T> const ValueType& ValueTypeOf();

template <class... Args> EventHandler BindListener(void* owner, Living* life, const MemberInfo& method, bool argument) {
    EventHandler handler;
    handler.owner = owner;
    if (life) {
        handler.living = life;
        handler.life = life->Life();
    }
    auto call = method.callWithBool;
    auto plain = method.call;
    if (plain) {
        std::memcpy(handler.method, &plain, sizeof plain);
        void (*caller)(const EventHandler&, Args...) = [](const EventHandler& self, Args...) {
            void (*target)(void*);
            std::memcpy(&target, self.method, sizeof target);
            target(self.owner);
        };
        handler.call = reinterpret_cast<void (*)()>(caller);
        return handler;
    }
    std::memcpy(handler.method, &call, sizeof call);
    handler.method[sizeof call] = argument;
    void (*caller)(const EventHandler&, Args...) = [](const EventHandler& self, Args... args) {
        void (*target)(void*, bool);
        std::memcpy(&target, self.method, sizeof target);
        if constexpr (sizeof...(Args) == 1 && (std::is_same_v<Args, bool> && ...))
            target(self.owner, args...);  // the event's own argument
        else target(self.owner, self.method[sizeof target] != 0);
    };
    handler.call = reinterpret_cast<void (*)()>(caller);
    return handler;
}
template <class T> struct EventValue {
    static constexpr bool isEvent = false;
};
template <class... Args> struct EventValue<Event<Args...>> {
    static constexpr bool isEvent = true;
    static constexpr auto bind = &BindListener<Args...>;
};

template <class T> ValueType MakeValueType() {
    if constexpr (std::is_same_v<T, bool>) return {ValueKind::Bool, 1};
    else if constexpr (std::is_enum_v<T>) {
        ValueType type{ValueKind::Enumeration, sizeof(T), std::is_signed_v<std::underlying_type_t<T>>, &typeid(T)};
        if constexpr (!std::is_convertible_v<T, int>)
            type.enumerators = [] { return EnumeratorList<T>(std::make_integer_sequence<int, 160>()); };
        return type;
    } else if constexpr (std::is_integral_v<T>) return {ValueKind::Integer, sizeof(T), std::is_signed_v<T>};
    else if constexpr (std::is_same_v<T, float>) return {ValueKind::Float, 4};
    else if constexpr (std::is_same_v<T, double>) return {ValueKind::Double, 8};
    else if constexpr (std::is_same_v<T, std::string>) return {ValueKind::Text};
    else if constexpr (std::is_same_v<T, Vector2>) return {ValueKind::Vector2};
    else if constexpr (std::is_same_v<T, Vector3>) return {ValueKind::Vector3};
    else if constexpr (std::is_same_v<T, Vector4>) return {ValueKind::Vector4};
    else if constexpr (std::is_same_v<T, Vector2Int>) return {ValueKind::Vector2Int};
    else if constexpr (std::is_same_v<T, Quaternion>) return {ValueKind::Quaternion};
    else if constexpr (std::is_same_v<T, Color>) return {ValueKind::Color};
    else if constexpr (IsList<T>::value) {
        using Element = typename T::value_type;
        static_assert(!std::is_same_v<Element, bool>, "a list of flags: use std::vector<uint8_t>");
        ValueType type{ValueKind::List};
        type.type = &typeid(Element);
        type.element = &ValueTypeOf<Element>();
        type.count = [](const void* list) { return int(static_cast<const T*>(list)->size()); };
        type.resize = [](void* list, int count) { static_cast<T*>(list)->resize(size_t(count)); };
        type.at = [](void* list, int index) -> void* { return &(*static_cast<T*>(list))[size_t(index)]; };
        return type;
    } else if constexpr (!std::is_void_v<typename RefTarget<T>::Type>) {
        using Target = typename RefTarget<T>::Type;
        ValueType type{ValueKind::Reference};
        type.type = &typeid(Target);
        type.refer = [](void* field, Living* living) {
            Target* target = living ? dynamic_cast<Target*>(living) : nullptr;
            *static_cast<T*>(field) = target;
            return target || !living;
        };
        type.target = [](const void* field) -> Living* {
            return dynamic_cast<Living*>(static_cast<const T*>(field)->Get());
        };
        return type;
    } else if constexpr (IsAsset<T>::value) {
        ValueType type{ValueKind::Asset};
        type.type = &typeid(std::remove_cv_t<std::remove_pointer_t<T>>);
        type.setAsset = [](void* field, const void* asset) {
            *static_cast<T*>(field) = static_cast<T>(const_cast<void*>(asset));
        };
        return type;
    } else if constexpr (EventValue<T>::isEvent) {
        ValueType type{ValueKind::Event};
        type.event = [](void* field) -> EventCore& { return *static_cast<T*>(field); };
        type.bind = EventValue<T>::bind;
        return type;
    } else return {ValueKind::Record, 0, false, &typeid(T)};
}
template <class T> const ValueType& ValueTypeOf() {
    static const ValueType type = MakeValueType<T>();
    return type;
}

template <class T, auto method> MemberInfo MakeMethod(const char* name) {
    MemberInfo member{name};
    if constexpr (std::is_invocable_v<decltype(method), T&>)
        member.call = [](void* self) { (static_cast<T*>(self)->*method)(); };
    else member.callWithBool = [](void* self, bool argument) { (static_cast<T*>(self)->*method)(argument); };
    return member;
}

template <class T, class Base> TypeInfo MakeTypeInfo(std::string_view name, std::span<const MemberInfo> members) {
    TypeInfo info;
    info.name = name;
    info.type = &typeid(T);
    if constexpr (!std::is_void_v<Base>) {
        info.base = &typeid(Base);
        alignas(T) static char place[1];  // only its address counts
        info.baseOffset = reinterpret_cast<char*>(static_cast<Base*>(reinterpret_cast<T*>(place))) - place;
    }
    info.size = sizeof(T);
    if constexpr (std::is_default_constructible_v<T>) info.create = []() -> void* { return new T(); };
    if constexpr (std::is_default_constructible_v<T> && !std::is_base_of_v<Living, T>)
        info.blank = []() -> const void* {
            static const T blank{};
            return &blank;
        };
    if constexpr (std::is_base_of_v<Living, T>) {
        info.asLiving = [](void* self) -> Living* { return static_cast<T*>(self); };
        info.fromLiving = [](Living* self) -> void* { return dynamic_cast<T*>(self); };
    }
    info.members = members;
    return info;
}

#define TYPE_TABLE_JOIN2(a, b) a##b
#define TYPE_TABLE_JOIN(a, b) TYPE_TABLE_JOIN2(a, b)
#define TYPE_TABLE(T, BaseType, ...)                                                                                \
    template <> struct TypeTableOf<T> {                                                                             \
        using Self = T;                                                                                             \
        static const TypeInfo& Get() {                                                                              \
            static const MemberInfo members[] = {__VA_ARGS__ __VA_OPT__(, ) MemberInfo{}};                          \
            static const TypeInfo info = MakeTypeInfo<T, BaseType>(#T, std::span(members, std::size(members) - 1)); \
            return info;                                                                                            \
        }                                                                                                           \
    };                                                                                                              \
    static TypeRegistration TYPE_TABLE_JOIN(typeRegistration, __COUNTER__) { &TypeTableOf<T>::Get }
#define RECORD_TABLE(T, ...) TYPE_TABLE(T, void, __VA_ARGS__)
#define FIELD(field) \
    MemberInfo { #field, offsetof(Self, field), &ValueTypeOf<decltype(Self::field)>() }
#define FIELD_AS(field, name) \
    MemberInfo { name, offsetof(Self, field), &ValueTypeOf<decltype(Self::field)>() }  // under another name in files
// A reference that content may leave out on purpose, or whose feature isn't built yet. Any other one that no scene or
// template sets fails a test.
#define OPTIONAL_FIELD(field)                                                                           \
    MemberInfo {                                                                                        \
        .name = #field, .offset = offsetof(Self, field), .type = &ValueTypeOf<decltype(Self::field)>(), \
        .mayBeUnset = true                                                                              \
    }
#define METHOD(method) MakeMethod<Self, &Self::method>(#method)
