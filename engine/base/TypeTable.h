// Tables that describe the fields and methods of a type: they drive the JSON of plain records and
// the scene and template files. A type is listed once, in its own .cpp:
//
//     TYPE_TABLE(WaitingSlot, Component,
//         FIELD(index), FIELD(bucket), FIELD(onFilled), METHOD(SendAway))
//
// Plain records name no base:   RECORD_TABLE(LevelInfo, FIELD(id), FIELD(difficulty))
// A class with private fields in its table says   friend struct TypeTableOf<WaitingSlot>;
//
// Beside numbers, texts, vectors and records a field may be a std::vector, std::set, std::map (by text, number
// or enumeration), std::optional, std::shared_ptr of a record, DateTime or JsonValue.
#pragma once
#include "engine/base/Callback.h"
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

class DateTime;
class JsonValue;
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
    Event,
    Map,
    Set,
    Optional,
    Shared,
    Date,
    Json,
    Converted           // whatever its converter makes of it
};

// The way into a Map, Set, Optional or Shared. A set has keys only, the last two have one value at most.
struct ContainerAccess {
    const struct ValueType* key = nullptr;
    void (*clear)(void* container) = nullptr;
    void (*forEach)(const void* container, Callback<void(const void* key, const void* value)> visit) = nullptr;
    // Gives the new value, which takes the place of an old one.
    void* (*add)(void* container, Callback<void(void* key)> readKey) = nullptr;
    const void* (*held)(const void* container) = nullptr;   // Optional and Shared: the value, or none
};

// How values of one C++ type are stored; shared by all fields of that type.
struct ValueType {
    ValueKind kind;
    uint8_t size = 0;
    bool isSigned = false;
    // That of the value; for a List of its elements, for Reference and Asset of their target.
    const std::type_info* type = nullptr;
    const ValueType* element = nullptr;         // of a List, Set, Optional or Shared; the values of a Map
    int (*count)(const void* list) = nullptr;
    void (*resize)(void* list, int count) = nullptr;        // new elements start from their constructor
    void* (*at)(void* list, int index) = nullptr;
    bool (*refer)(void* field, Living* target) = nullptr;   // Reference: false when the target has another type
    Living* (*target)(const void* field) = nullptr;
    void (*setAsset)(void* field, const void* asset) = nullptr;
    EventCore& (*event)(void* field) = nullptr;
    // Event: a listener named in a file.
    EventHandler (*bind)(void* owner, Living* life, const struct MemberInfo& method, bool argument) = nullptr;
    const char* (*enumerators)() = nullptr;     // Enumeration: the compiler's list of their names, see EnumName.h
    int64_t (*defaultEnumerator)() = nullptr;   // Enumeration: what unknown names stand for, when it says so
    bool (*findAlias)(std::string_view name, int& value) = nullptr;
    const ContainerAccess* container = nullptr;
    void (*write)(const void* field, JsonValue& json) = nullptr;            // Converted
    void (*read)(const JsonValue& json, void* field) = nullptr;
    mutable const TypeInfo* table = nullptr;    // of a Record, once somebody has looked it up
};

struct MemberInfo {
    const char* name = nullptr;
    size_t offset = 0;
    const ValueType* type = nullptr;            // none for a method
    void (*call)(void* self) = nullptr;         // a method that files may name
    void (*callWithBool)(void* self, bool argument) = nullptr;
    bool mayBeUnset = false;                    // a reference that no file has to set
    bool isLocal = false;                       // left out of what leaves the device
    const ValueType* computedType = nullptr;    // of a member that is written but never read
    std::shared_ptr<const void> (*compute)(const void* self) = nullptr;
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

template <class T>
concept IsSet = requires { typename T::key_compare; } && std::is_same_v<typename T::key_type, typename T::value_type>;
template <class T>
concept IsMap = requires(T map, typename T::key_type key) {
    typename T::key_compare;
    map[key];
};
template <class T>
concept IsOptional = requires(T optional) { optional.has_value(), optional.emplace(), optional.reset(); };
template <class T> struct IsShared : std::false_type {};
template <class T> struct IsShared<std::shared_ptr<T>> : std::true_type {};
template <class T>
concept HoldsOthers = !std::is_class_v<T> || requires { typename T::value_type; } ||
                      requires { typename T::element_type; } || requires { typename T::first_type; } ||
                      requires(T range) { range.begin(); } || requires(T variant) { variant.valueless_by_exception(); };

template <class T> const ContainerAccess* AccessOf() {
    static const ContainerAccess access = [] {
        ContainerAccess made;
        made.clear = [](void* container) { *static_cast<T*>(container) = T(); };
        if constexpr (IsMap<T> || IsSet<T>) {
            made.key = &ValueTypeOf<typename T::key_type>();
            made.forEach = [](const void* container, Callback<void(const void*, const void*)> visit) {
                for (const auto& entry : *static_cast<const T*>(container)) {
                    if constexpr (IsMap<T>) visit(&entry.first, &entry.second);
                    else visit(&entry, &entry);
                }
            };
            made.add = [](void* container, Callback<void(void*)> readKey) -> void* {
                typename T::key_type key{};
                readKey(&key);
                if constexpr (IsMap<T>) return &((*static_cast<T*>(container))[key] = typename T::mapped_type());
                else static_cast<T*>(container)->insert(std::move(key));
                return nullptr;
            };
        } else {
            made.held = [](const void* container) -> const void* {
                const T& holder = *static_cast<const T*>(container);
                return holder ? &*holder : nullptr;
            };
            made.add = [](void* container, Callback<void(void*)>) -> void* {
                T& holder = *static_cast<T*>(container);
                if constexpr (IsShared<T>::value) {
                    const auto value = std::make_shared<std::remove_const_t<typename T::element_type>>();
                    holder = value;
                    return value.get();
                } else return &holder.emplace();
            };
        }
        return made;
    }();
    return &access;
}
template <class T, class Element> ValueType MakeContainerType(ValueKind kind) {
    ValueType type{kind};
    type.type = &typeid(Element);
    type.element = &ValueTypeOf<std::remove_const_t<Element>>();
    type.container = AccessOf<T>();
    return type;
}

// An enumeration may say, in functions beside it, what unknown names stand for and which other names it has:
//     constexpr Provider DefaultEnumerator(Provider) { return Provider::Unknown; }
//     bool FindAlias(std::string_view name, Provider& value);
template <class T> ValueType MakeEnumerationType() {
    ValueType type{ValueKind::Enumeration, sizeof(T), std::is_signed_v<std::underlying_type_t<T>>, &typeid(T)};
    if constexpr (!std::is_convertible_v<T, int>)
        type.enumerators = [] { return EnumeratorList<T>(std::make_integer_sequence<int, 160>()); };
    if constexpr (requires { DefaultEnumerator(T()); })
        type.defaultEnumerator = [] { return int64_t(DefaultEnumerator(T())); };
    if constexpr (requires(T value) { FindAlias(std::string_view(), value); })
        type.findAlias = [](std::string_view name, int& number) {
            T value{};
            const bool isFound = FindAlias(name, value);
            if (isFound) number = int(value);
            return isFound;
        };
    return type;
}

// A converter has   static JsonValue WriteJson(const T&);   and   static T ReadJson(const JsonValue&);
template <class T, class Converter, class Json = JsonValue> const ValueType& ConvertedTypeOf() {
    static const ValueType type = [] {
        ValueType made{ValueKind::Converted, 0, false, &typeid(T)};
        made.write = [](const void* field, Json& json) { json = Converter::WriteJson(*static_cast<const T*>(field)); };
        made.read = [](const Json& json, void* field) { *static_cast<T*>(field) = Converter::ReadJson(json); };
        return made;
    }();
    return type;
}

template <class T> ValueType MakeValueType() {
    if constexpr (std::is_same_v<T, bool>) return {ValueKind::Bool, 1};
    else if constexpr (std::is_enum_v<T>) return MakeEnumerationType<T>();
    else if constexpr (std::is_integral_v<T>) return {ValueKind::Integer, sizeof(T), std::is_signed_v<T>};
    else if constexpr (std::is_same_v<T, float>) return {ValueKind::Float, 4};
    else if constexpr (std::is_same_v<T, double>) return {ValueKind::Double, 8};
    else if constexpr (std::is_same_v<T, std::string>) return {ValueKind::Text};
    else if constexpr (std::is_same_v<T, Vector2>) return {ValueKind::Vector2};
    else if constexpr (std::is_same_v<T, Vector3>) return {ValueKind::Vector3};
    else if constexpr (std::is_same_v<T, Vector4>) return {ValueKind::Vector4};
    else if constexpr (std::is_same_v<T, Vector2Int>) return {ValueKind::Vector2Int};
    else if constexpr (std::is_same_v<T, Quaternion>) return {ValueKind::Quaternion};
    else if constexpr (std::is_same_v<T, Color>) return {ValueKind::Color};
    else if constexpr (std::is_same_v<T, DateTime>) return {ValueKind::Date};
    else if constexpr (std::is_same_v<T, JsonValue>) return {ValueKind::Json};
    else if constexpr (IsSet<T>) return MakeContainerType<T, typename T::key_type>(ValueKind::Set);
    else if constexpr (IsMap<T>) {
        using Key = typename T::key_type;
        static_assert(std::is_same_v<Key, std::string> || std::is_integral_v<Key> || std::is_enum_v<Key>,
            "the keys of a map are texts, whole numbers or enumerators");
        return MakeContainerType<T, typename T::mapped_type>(ValueKind::Map);
    } else if constexpr (IsOptional<T>) return MakeContainerType<T, typename T::value_type>(ValueKind::Optional);
    else if constexpr (IsShared<T>::value) return MakeContainerType<T, typename T::element_type>(ValueKind::Shared);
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
    } else {
        static_assert(
            !HoldsOthers<T>, "tables don't know this container: see the top of this file, or use a converter");
        return {ValueKind::Record, 0, false, &typeid(T)};
    }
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

template <class T, auto getter> MemberInfo MakeComputed(const char* name) {
    using Value = std::remove_cvref_t<std::invoke_result_t<decltype(getter), const T&>>;
    MemberInfo member{name};
    member.computedType = &ValueTypeOf<Value>();
    member.compute = [](const void* self) -> std::shared_ptr<const void> {
        return std::make_shared<Value>((static_cast<const T*>(self)->*getter)());
    };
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
#define FIELD_WITH(field, name, Converter) \
    MemberInfo { name, offsetof(Self, field), &ConvertedTypeOf<decltype(Self::field), Converter>() }
#define LOCAL_FIELD(field, name) \
    MemberInfo { name, offsetof(Self, field), &ValueTypeOf<decltype(Self::field)>(), nullptr, nullptr, false, true }
#define COMPUTED(getter, name) MakeComputed<Self, &Self::getter>(name)  // written, never read
#define METHOD(method) MakeMethod<Self, &Self::method>(#method)
