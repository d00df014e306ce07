// Code behind a reference that no file sets has never run, and a null guard hides that.
#include "engine/base/Content.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/scene/ObjectFiles.h"

#include <doctest/doctest.h>
#include <set>

namespace {
// What all scenes and templates together say.
struct Wiring {
    // Includes the base types of each, so that fields declared in a base are checked too.
    std::set<const TypeInfo*> placed;
    // Only members that somewhere got a real value; null and an empty list count as unset.
    std::set<const MemberInfo*> set;

    // Handles one component or a list of them: each item of a list is visited by itself, and the
    // list then ends at the check for an object.
    void AddFields(const TypeInfo& type, const JsonValue& fields) {
        for (const JsonValue& one : fields.Items()) AddFields(type, one);
        if (!fields.IsObject()) return;
        for (const TypeInfo* table = &type; table; table = table->Base()) placed.insert(table);
        for (const auto& [key, value] : fields.Members()) {
            const MemberInfo* member = type.Find(key);
            if (!member || !member->type || value.IsNull() || (value.IsList() && !value.Count())) continue;
            set.insert(member);
            // For a list the type of its elements counts, so that records in a list are searched
            // for references like a single record.
            const ValueType& held = member->type->element ? *member->type->element : *member->type;
            if (const TypeInfo* record = held.kind == ValueKind::Record ? FindType(*held.type) : nullptr)
                AddFields(*record, value);
        }
    }
    // Keys that name no known type are passed over; children are walked to any depth.
    void AddObject(const JsonValue& object) {
        for (const auto& [key, value] : object.Members())
            if (const TypeInfo* type = FindType(key)) AddFields(*type, value);
        for (const JsonValue& child : object["children"].Items()) AddObject(child);
    }
};
}

// A list of references counts as a reference, at any nesting.
static bool IsReference(const ValueType* type) {
    return type && (type->kind == ValueKind::Reference || IsReference(type->element));
}

TEST_CASE("every reference of a placed component is set by some scene or template, or is marked as optional") {
    Wiring wiring;
    // Cuts off "templates/" with 10 characters and ".json" with 5: "templates/box.json" has 18, so
    // 3 remain, "box".
    for (const std::string& file : Content::List("templates", ".json"))
        wiring.AddObject(ObjectFiles::Template(file.substr(10, file.size() - 15)));
    std::set<std::string> scenes;
    // Takes the folder behind "scenes/": in "scenes/Menu/a.json" the next slash is at 11, and 11 -
    // 7 = 4 characters give "Menu". The set joins the many files of one scene.
    for (const std::string& file : Content::List("scenes", ".json"))
        scenes.insert(file.substr(7, file.find('/', 7) - 7));
    for (const std::string& scene : scenes)
        for (const JsonValue& root : ObjectFiles::Scene(scene)) wiring.AddObject(root);

    std::string unset;
    for (const TypeInfo* type : AllTypes())
        for (const MemberInfo& member : type->members)
            if (wiring.placed.contains(type) && IsReference(member.type) && !member.mayBeUnset &&
                !wiring.set.contains(&member))
                unset += "\n" + std::string(type->name) + "." + member.name;
    // Without this, content that was not found would pass, since nothing placed means nothing
    // unset.
    CHECK(wiring.placed.size() > 50);
    CHECK_MESSAGE(unset.empty(), "Set these in content, or list them as OPTIONAL_FIELD:", unset);
}
