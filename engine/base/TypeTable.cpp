/*
 * Gathers the type tables that registrations have linked together and answers look-ups by name or
 * by C++ type. The first question walks the linked list, sorts it and fills both maps; later
 * questions only read them. A table knows its base by type_info alone, so every step up to a base
 * goes through the same index.
 */
#include "engine/base/TypeTable.h"

#include "engine/base/Log.h"
#include <algorithm>
#include <cstdlib>
#include <cxxabi.h>
#include <unordered_map>

// Set before any constructor runs, so registrations may link themselves in whatever order static
// initialisation takes.
constinit TypeRegistration* TypeRegistration::first = nullptr;

std::string_view TypeInfo::ShortName() const {
    const size_t colon = name.rfind("::");
    return colon == name.npos ? name : name.substr(colon + 2);
}

const TypeInfo* TypeInfo::Base() const { return base ? FindType(*base) : nullptr; }

// Own members come first, so one of the same name in a base is hidden.
const MemberInfo* TypeInfo::Find(std::string_view member) const {
    for (const MemberInfo& known : members)
        if (member == known.name) return &known;
    const TypeInfo* parent = Base();
    return parent ? parent->Find(member) : nullptr;
}

// True for the type itself too. The walk ends at the first base without a table.
bool TypeInfo::IsA(const TypeInfo& other) const {
    for (const TypeInfo* at = this; at; at = at->Base())
        if (*at->type == *other.type) return true;
    return false;
}

namespace {
// All types by both names; made on the first question, when every registration has run.
struct TypeIndex {
    std::vector<const TypeInfo*> all;
    std::unordered_map<std::string_view, const TypeInfo*> byName;       // none under a short name that several share
    std::unordered_map<const std::type_info*, const TypeInfo*> byType;

    TypeIndex() {
        for (const TypeRegistration* at = TypeRegistration::first; at; at = at->next) all.push_back(&at->table());
        std::sort(all.begin(), all.end(), [](const TypeInfo* a, const TypeInfo* b) { return a->name < b->name; });
        for (const TypeInfo* type : all) {
            if (!byName.emplace(type->name, type).second)
                LogError("Two types are named {0}: one of them runs with the other's fields", type->name);
            if (type->baseOffset) LogError("{0} must name the base of its table first in its class", type->name);
            byType.emplace(type->type, type);
        }
        // Short names wait until all full names are in, so "A::X" can't take the place of a global
        // "X". When "A::X" and "B::X" share one, the entry turns null instead of going away;
        // otherwise a third "C::X" would get it.
        for (const TypeInfo* type : all)
            if (type->ShortName() != type->name && !byName.emplace(type->ShortName(), type).second) {
                const TypeInfo*& known = byName[type->ShortName()];
                if (known && known->ShortName() != known->name) known = nullptr;  // a global type keeps its name
            }
    }
};
}
static const TypeIndex& Index() {
    // Never deleted, so look-ups still work while static objects are destroyed at exit.
    static const TypeIndex& index = *new TypeIndex;
    return index;
}

const TypeInfo* FindType(std::string_view name) {
    const auto found = Index().byName.find(name);
    return found == Index().byName.end() ? nullptr : found->second;
}
const TypeInfo* FindType(const std::type_info& type) {
    const auto found = Index().byType.find(&type);
    return found == Index().byType.end() ? nullptr : found->second;
}
std::vector<const TypeInfo*> AllTypes() { return Index().all; }

std::string ReadableName(const std::type_info& type) {
    char* readable = abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr);
    const std::string name = readable ? readable : type.name();
    std::free(readable);
    return name;
}
