#pragma once
#include "engine/base/JsonValue.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Object.h"
#include <deque>

// What a template or scene file says, ready to be made: every type, field, path and asset is looked up
// once. Of each component it keeps an original with all values set, of which the made ones are copies.
// Built on first use, kept for the process.
class Recipe {
public:
    // From ObjectFiles; logs what is wrong, with file and field, and leaves it out. In steps: Finish has to follow.
    explicit Recipe(std::vector<JsonValue> roots, bool isMadeInSteps = false);
    ~Recipe();
    bool Finish(double milliseconds = 1e9);  // works for so long, or to the end; true when that is reached
    Recipe(const Recipe&) = delete;
    std::vector<Object*> Create(Object* parent) const;  // the roots, all still asleep

private:
    struct Thing {
        std::string name, tag;
        int layer = 0, parent = -1;
        int componentCount = 0, childCount = 0;
        bool isActive = true;
        Vector3 position{0}, scale{1};
        Quaternion rotation{1, 0, 0, 0};
    };
    struct Field {
        const ValueType* type = nullptr;
        uint32_t offset = 0;
        uint32_t plainSize = 0;  // of a value that is copied byte by byte
    };
    struct Part {  // a component
        const TypeInfo* type = nullptr;
        int thing = 0;
        void* original = nullptr;
        std::vector<Field> fields;  // that the file sets
    };
    // What a reference means: a component, or an object when it names none.
    struct Target {
        int thing = -1, part = -1;
        bool IsSet() const { return thing >= 0; }
    };
    struct Listener {
        int part = 0;
        const ValueType* type = nullptr;  // of the event
        size_t offset = 0;
        Target target;
        const MemberInfo* method = nullptr;
        bool argument = false;
    };
    struct Compiler;
    struct Copier;

    std::unique_ptr<Compiler> compiler;  // until it is finished
    std::deque<Thing> things;  // parents before children
    std::deque<Part> parts;
    std::vector<Target> references;  // in the order in which copying meets them
    std::vector<Listener> listeners;
};
