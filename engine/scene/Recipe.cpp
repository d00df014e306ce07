/*
 * Turns the JSON of a template or scene into flat lists of objects and components, then makes
 * copies of them as often as asked. The constructor has Compiler list all objects and components
 * first. Finish then reads the fields into one original per component, turning paths into indexes,
 * and last lists the references. Create works from these lists alone: objects, then components,
 * then field values, then listeners. Everything is tied together by position in things and parts,
 * so neither list may be reordered. Create needs a recipe whose Finish has returned true.
 */
#include "engine/scene/Recipe.h"

#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Component.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/scene/SceneRuntime.h"
#include <cctype>
#include <chrono>
#include <cstring>
#include <unordered_map>

// The downcast from Living holds because AddPart lets in no type that isn't a Component.
static Component* AsComponent(const TypeInfo& type, void* self) { return static_cast<Component*>(type.asLiving(self)); }
static const TypeInfo& ObjectType() { return *FindType(typeid(Object)); }

// 0 means that bytes must not be copied: texts and lists manage memory of their own, and a
// reference in a copy has to lead to a made object. An asset is a bare pointer here, so all copies
// share the same one.
static size_t PlainSize(const ValueType& type) {
    switch (type.kind) {
        case ValueKind::Bool:
        case ValueKind::Integer:
        case ValueKind::Enumeration: return type.size;
        case ValueKind::Float: return sizeof(float);
        case ValueKind::Double: return sizeof(double);
        case ValueKind::Vector2: return sizeof(Vector2);
        case ValueKind::Vector2Int: return sizeof(Vector2Int);
        case ValueKind::Vector3: return sizeof(Vector3);
        case ValueKind::Vector4: return sizeof(Vector4);
        case ValueKind::Quaternion: return sizeof(Quaternion);
        case ValueKind::Color: return sizeof(Color);
        case ValueKind::Asset: return sizeof(void*);
        default: return 0;
    }
}

// ---- compiling

struct Recipe::Compiler {
    Recipe& recipe;
    // Has to stay unchanged while the compiler lives: files holds views into these texts, and
    // values points at their nodes.
    std::vector<JsonValue> roots;
    size_t nextPart = 0;                        // whose fields are to be read
    std::vector<std::string_view> files{};      // by thing
    // Add lists an object before all that is below it, so a subtree is one unbroken range. If A
    // has the children B and C, and B the child D, the order is A, B, D, C: end is 4 for A, 3 for
    // B and D, 4 for C.
    struct Extent {
        int firstPart = 0, endPart = 0;         // its components
        int end = 0;                            // the first thing that isn't below it
    };
    std::vector<Extent> extents{};              // by thing
    std::vector<const JsonValue*> values{};     // by part
    std::unordered_map<const void*, Target> references{};   // by their field in an original

    void Report(int thing, std::string_view where, std::string_view problem) const {
        std::string path = recipe.things[size_t(thing)].name;
        // Climbs to the root and puts each name in front, so the log shows a path such as
        // Shop/Close.
        for (int at = thing; (at = recipe.things[size_t(at)].parent) >= 0;)
            path = recipe.things[size_t(at)].name + "/" + path;
        LogError("{0}: {1}: {2}: {3}", files[size_t(thing)], path, where, problem);
    }

    // First all objects and components, so that fields can refer to any of them.
    void Add(const JsonValue& object, int parent) {
        const int index = int(recipe.things.size());
        const JsonValue* ownFile = object.Find(ObjectFiles::FileKey);
        // An object without a file of its own takes that of its parent, which was added before it.
        // A root without one gets an empty text.
        files.push_back(ownFile ? ownFile->AsText() : parent >= 0 ? files[size_t(parent)] : std::string_view());
        Thing& thing = recipe.things.emplace_back();
        extents.push_back({.firstPart = int(recipe.parts.size())});
        thing.parent = parent;
        thing.name = object["name"].AsText("Object");
        for (const auto& [key, value] : object.Members()) {
            const JsonReading reading{
                .onProblem = [&](std::string_view, std::string_view problem) { Report(index, key, problem); }};
            const auto read = [&]<class T>(T& field) { ReadJson(value, ValueTypeOf<T>(), &field, reading); };
            // A list adds one component for each of its items, null adds none. Components are
            // numbered in the order in which the keys come.
            if (std::isupper(static_cast<unsigned char>(key[0]))) {
                if (value.IsList())
                    for (const JsonValue& one : value.Items()) AddPart(index, key, one);
                else if (!value.IsNull()) AddPart(index, key, value);
            } else if (key == "tag") read(thing.tag);
            else if (key == "layer") read(thing.layer);
            else if (key == "active") read(thing.isActive);
            else if (key == "position") read(thing.position);
            else if (key == "scale" && value.IsNumber()) thing.scale = Vector3(value.AsFloat());
            else if (key == "scale") read(thing.scale);
            else if (key == "rotation") {
                Vector3 degrees{0};
                read(degrees);
                thing.rotation = Euler(degrees);
            } else if (key != "name" && key != "children" && key != "parent" && key != "order" &&
                       key != ObjectFiles::FileKey)
                Report(index, key, "unknown; components begin with a capital letter");
        }
        // Has to be taken before the children are added: their components go into the same list,
        // and would otherwise count as this object's.
        extents[size_t(index)].endPart = int(recipe.parts.size());
        recipe.things[size_t(index)].componentCount = extents[size_t(index)].endPart - extents[size_t(index)].firstPart;
        recipe.things[size_t(index)].childCount = object["children"].Count();
        for (const JsonValue& child : object["children"].Items()) Add(child, index);
        // Known only once the whole subtree is listed, and 0 until then. Find steps by these ends,
        // so no path can be looked up before the last Add is done.
        extents[size_t(index)].end = int(recipe.things.size());
    }

    void AddPart(int thing, std::string_view name, const JsonValue& fields) {
        const TypeInfo* type = FindType(name);
        // A component that is refused enters neither parts nor values, which keeps the two in
        // step.
        if (!type || !type->create || !type->asLiving || !type->IsA(*FindType(typeid(Component))))
            return Report(thing, name, "there is no such component");
        // The original is made now, with its fields still unread, because Refer tests originals of
        // components whose turn comes later.
        recipe.parts.push_back({type, thing, type->create()});
        values.push_back(&fields);
    }

    // Writes the file's values into the original and notes which fields they were. Those not named
    // in the file aren't noted, so in a copy they keep what its own construction gave them.
    void ReadFields(int index) {
        Part& part = recipe.parts[size_t(index)];
        part.fields.reserve(values[size_t(index)]->Members().size());
        const auto report = [&](std::string_view where, std::string_view problem) {
            Report(part.thing, std::string(part.type->name) + "." + std::string(where), problem);
        };
        for (const auto& [key, value] : values[size_t(index)]->Members()) {
            const MemberInfo* member = part.type->Find(key);
            if (!member || !member->type) {
                report(key, "there is no such field");
                continue;
            }
            // References, assets and events need the recipe's own look-ups. Each of these returns
            // an empty text on success, else the problem, which is logged under the field's key.
            const JsonReading reading{.readOther =
                                          [&](const JsonValue& text, const ValueType& type, void* field) {
                                              const std::string problem = type.kind == ValueKind::Reference
                                                                              ? Refer(part.thing, text, type, field)
                                                                          : type.kind == ValueKind::Asset
                                                                              ? SetAsset(text, type, field)
                                                                              : Bind(index, text, type, field);
                                              if (!problem.empty()) report(key, problem);
                                          },
                .onProblem =
                    [&](std::string_view where, std::string_view problem) {
                        report(where.empty() ? key : key + "." + std::string(where), problem);
                    }};
            ReadJson(value, *member->type, static_cast<char*>(part.original) + member->offset, reading);
            // Events are left out because Bind has put their listeners into a list of their own. A
            // field that had a problem is still noted, and copies get what the original holds.
            if (member->type->kind != ValueKind::Event)
                part.fields.push_back({member->type, uint32_t(member->offset), uint32_t(PlainSize(*member->type))});
        }
    }

    // Resolves the path to indexes and leaves the field itself null: the object meant doesn't
    // exist before Create. A null path notes nothing, which ListReferences later turns into an
    // empty target.
    std::string Refer(int from, const JsonValue& path, const ValueType& type, void* field) {
        if (path.IsNull()) return "";
        Target target{Find(from, path.AsText())};
        if (!target.IsSet()) return "there is no object " + path.ToText();
        if (*type.type != typeid(Object)) {
            const Extent& extent = extents[size_t(target.thing)];
            for (int i = extent.firstPart; i < extent.endPart && target.part < 0; i++) {
                const Part& part = recipe.parts[size_t(i)];
                // refer doubles as the test of whether a component fits the field's type. The
                // first one that fits wins when the object has several.
                if (type.refer(field, part.type->asLiving(part.original))) target.part = i;
            }
            // Takes back what the tests wrote, so that no original points at another.
            type.refer(field, nullptr);
            if (target.part < 0) return path.ToText() + " is no " + ReadableName(*type.type);
        }
        // The field's address is the key under which ListReferences finds it again, so a list in
        // the original must not move its elements in between.
        references[field] = target;
        return "";
    }

    static std::string SetAsset(const JsonValue& path, const ValueType& type, void* field) {
        if (path.AsText().empty()) return "";
        const void* asset = FindAsset(*type.type, path.AsText());
        type.setAsset(field, asset);
        return asset ? "" : "there is no " + path.ToText();
    }

    // "Panel/Close.SetActive(false)", or a list of such texts.
    std::string Bind(int part, const JsonValue& text, const ValueType& type, void* field) {
        // The first problem ends the list: entries before it stay bound, those after it are not
        // looked at.
        for (const JsonValue& one : text.Items())
            if (std::string problem = Bind(part, one, type, field); !problem.empty()) return problem;
        if (!text.IsText()) return text.IsList() || text.IsNull() ? "" : "should be a text such as \"Panel.Open\"";

        std::string_view method = text.AsText(), path = ".";
        Listener listener{
            part, &type, size_t(static_cast<char*>(field) - static_cast<char*>(recipe.parts[size_t(part)].original))};
        // Elements of a list lie in memory outside the component, so their distance to its
        // beginning is no offset that would hold in a copy. One that lies before it wraps round to
        // a huge number and is caught here too.
        if (listener.offset >= recipe.parts[size_t(part)].type->size)
            return "an event within a list has no listeners in files";
        // "Panel/Close.SetActive(false)" loses its bracket, then splits at the last dot into the
        // path "Panel/Close" and the method "SetActive". Likewise "...Open" is Open of the parent
        // "..", and "Open" alone keeps the path ".".
        const bool hasArgument = method.ends_with("(true)") || method.ends_with("(false)");
        listener.argument = method.ends_with("(true)");
        if (hasArgument) method = method.substr(0, method.rfind('('));
        if (const size_t dot = method.rfind('.'); dot != method.npos) {
            path = method.substr(0, dot);
            method.remove_prefix(dot + 1);
        }
        listener.target.thing = Find(recipe.parts[size_t(part)].thing, path);
        if (!listener.target.IsSet()) return "there is no object \"" + std::string(path) + "\"";
        const auto fits = [&](const MemberInfo* member) { return member && (member->call || member->callWithBool); };
        const Extent& extent = extents[size_t(listener.target.thing)];
        // Components are asked in order and the first with a callable member of that name wins, so
        // a component's method comes before one of the object itself.
        for (int i = extent.firstPart; i < extent.endPart && !listener.method; i++)
            if (const MemberInfo* member = recipe.parts[size_t(i)].type->Find(method); fits(member)) {
                listener.target.part = i;
                listener.method = member;
            }
        // target.part stays -1 here, by which Create knows that the object itself is called.
        if (!listener.method && fits(ObjectType().Find(method))) listener.method = ObjectType().Find(method);
        if (!listener.method) return "there is no method " + text.ToText();
        recipe.listeners.push_back(listener);
        return "";
    }

    // Below the object itself, else below its parent, and so on up to the roots.
    int Find(int from, std::string_view path) const {
        if (path == ".") return from;
        // Each ".." goes up one level and is cut off with its slash: "../Top" becomes "Top",
        // looked for from the parent. Going above a root gives -1, which stands for the level of
        // the roots; a path that ends there names no object.
        for (; path.starts_with(".."); path.remove_prefix(path.size() > 2 ? 3 : 2)) {
            if (from < 0) return -1;
            from = recipe.things[size_t(from)].parent;
            if (path.size() == 2) return from;
        }
        // Only the first name of the path is looked for among direct children, level by level
        // outwards, so the nearest match wins. The round with -1 searches the roots and is the
        // last.
        while (true) {
            const int found = FindBelow(from, path);
            if (found >= 0 || from < 0) return found;
            from = recipe.things[size_t(from)].parent;
        }
    }
    // With -1 as parent the loop starts at 0 and runs over the roots.
    int FindBelow(int parent, std::string_view path) const {
        const size_t slash = path.find('/');
        const int end = parent < 0 ? int(recipe.things.size()) : extents[size_t(parent)].end;
        for (int i = parent + 1; i < end; i = extents[size_t(i)].end) {     // from child to child
            if (recipe.things[size_t(i)].name != path.substr(0, slash)) continue;
            if (slash == path.npos) return i;
            // Siblings may share a name: if the rest of the path isn't below this one, the next of
            // that name is tried.
            if (int found = FindBelow(i, path.substr(slash + 1)); found >= 0) return found;
        }
        return -1;
    }

    // Copying meets the references in this order.
    void ListReferences(const ValueType& type, const void* field) {
        // Has to walk just as Copier::Copy does, which takes the targets by counting and not by
        // field. A reference without a target therefore adds an empty one; leaving it out would
        // shift all that follow. Change both together.
        if (type.kind == ValueKind::Reference) {
            const auto found = references.find(field);
            recipe.references.push_back(found == references.end() ? Target() : found->second);
        } else if (type.kind == ValueKind::List) {
            for (int i = 0; i < type.count(field); i++)
                ListReferences(*type.element, type.at(const_cast<void*>(field), i));
        } else if (type.kind == ValueKind::Record) {
            // The type's own members come first, then those of its base types, as in Copy.
            for (const TypeInfo* table = FindType(*type.type); table; table = table->Base())
                for (const MemberInfo& member : table->members)
                    if (member.type) ListReferences(*member.type, static_cast<const char*>(field) + member.offset);
        }
    }
};

Recipe::Recipe(std::vector<JsonValue> roots, bool isMadeInSteps) : compiler(new Compiler{*this, std::move(roots)}) {
    // Runs in full even when made in steps; only the reading of fields is spread out.
    for (const JsonValue& root : compiler->roots) compiler->Add(root, -1);
    if (!isMadeInSteps) Finish();
}

// Reads at least one component per call, even with no time given, so repeated calls do reach the
// end. The clock is looked at after each component: one may overrun the limit, and false can come
// after the last one too, in which case the next call completes the work. Once finished, further
// calls return true at once.
bool Recipe::Finish(double milliseconds) {
    using Clock = std::chrono::steady_clock;
    const Clock::time_point start = Clock::now();
    while (compiler && compiler->nextPart < parts.size()) {
        compiler->ReadFields(int(compiler->nextPart++));
        if (std::chrono::duration<double, std::milli>(Clock::now() - start).count() > milliseconds) return false;
    }
    // Waits until all fields are read, since the lists in the originals must have their final
    // length for the count of references to be right.
    if (compiler)
        for (const Part& part : parts)
            for (const Field& field : part.fields)
                compiler->ListReferences(*field.type, static_cast<char*>(part.original) + field.offset);
    // Frees the JSON and all look-up tables. Create needs none of them, as names have become
    // indexes, offsets and pointers.
    compiler = nullptr;
    return true;
}

Recipe::~Recipe() {
    // An original is kept as void*, which can't be deleted as such; asLiving gives the pointer a
    // type.
    for (const Part& part : parts) delete part.type->asLiving(part.original);
}

// ---- making

struct Recipe::Copier {
    const Recipe& recipe;
    std::vector<Object*> objects{};             // by thing
    std::vector<void*> components{};            // by part
    size_t nextReference = 0;

    // Works only when all objects and components of this copy exist. An empty target gives null.
    Living* Find(Target target) const {
        if (target.part >= 0) return recipe.parts[size_t(target.part)].type->asLiving(components[size_t(target.part)]);
        return target.IsSet() ? objects[size_t(target.thing)] : nullptr;
    }

    // Kinds without a case of their own go through JSON text and back, which is slower. Events are
    // passed over, and each reference met uses up one entry of the recipe's list.
    void Copy(const ValueType& type, const void* from, void* to) {
        if (const size_t size = PlainSize(type)) std::memcpy(to, from, size);
        else if (type.kind == ValueKind::Text) *static_cast<std::string*>(to) = *static_cast<const std::string*>(from);
        else if (type.kind == ValueKind::Reference) type.refer(to, Find(recipe.references[nextReference++]));
        else if (type.kind == ValueKind::List) {
            const int count = type.count(from);
            type.resize(to, count);
            for (int i = 0; i < count; i++) Copy(*type.element, type.at(const_cast<void*>(from), i), type.at(to, i));
        } else if (type.kind == ValueKind::Record) {
            for (const TypeInfo* table = FindType(*type.type); table; table = table->Base())
                for (const MemberInfo& member : table->members)
                    if (member.type)
                        Copy(*member.type, static_cast<const char*>(from) + member.offset,
                            static_cast<char*>(to) + member.offset);
        } else if (type.kind != ValueKind::Event) ReadJson(JsonValue::Parse(WriteJson(type, from)), type, to);
    }
};

std::vector<Object*> Recipe::Create(Object* parent) const {
    SceneRuntime::Building asleep;
    Copier copier{*this};
    std::vector<Object*> roots;
    copier.objects.reserve(things.size());
    for (const Thing& thing : things) {
        // The parent's object is already there, because parents are listed before their children.
        // Roots go below the parent handed in.
        Object* object = Object::Create(thing.name, thing.parent < 0 ? parent : copier.objects[size_t(thing.parent)]);
        SceneRuntime::Expect(object, thing.componentCount, thing.childCount);
        // Without a tag in the file, the object keeps the one it was created with.
        if (!thing.tag.empty()) object->tag = thing.tag;
        object->layer = thing.layer;
        object->SetActive(thing.isActive);
        object->SetLocalPosition(thing.position);
        object->SetLocalRotation(thing.rotation);
        object->SetLocalScale(thing.scale);
        copier.objects.push_back(object);
        if (thing.parent < 0) roots.push_back(object);
    }
    copier.components.reserve(parts.size());
    // All components are made before any field is copied: a reference may lead to one that comes
    // later in the list.
    for (const Part& part : parts) {
        copier.components.push_back(part.type->create());
        SceneRuntime::Join(copier.objects[size_t(part.thing)], AsComponent(*part.type, copier.components.back()));
    }
    // Parts and fields run in the same order as in Finish, or the references would go to the wrong
    // fields.
    for (size_t i = 0; i < parts.size(); i++)
        for (const Field& field : parts[i].fields) {
            const void* from = static_cast<const char*>(parts[i].original) + field.offset;
            void* to = static_cast<char*>(copier.components[i]) + field.offset;
            // The size was worked out in advance, so numbers, vectors and the like skip the look
            // at their kind.
            if (field.plainSize) std::memcpy(to, from, field.plainSize);
            else copier.Copy(*field.type, from, to);
        }
    // The event is found at the same offset in the copy as in the original. Handlers are added in
    // the order in which the files name them.
    for (const Listener& listener : listeners) {
        Living* target = copier.Find(listener.target);
        // For a component, self is the pointer as create returned it, while target is the same
        // component as a Living; the two addresses may differ.
        void* self = listener.target.part >= 0 ? copier.components[size_t(listener.target.part)] : target;
        EventCore& event =
            listener.type->event(static_cast<char*>(copier.components[size_t(listener.part)]) + listener.offset);
        event.AddHandler(listener.type->bind(self, target, *listener.method, listener.argument));
    }
    return roots;
}
