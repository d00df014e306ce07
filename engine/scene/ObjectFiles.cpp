/*
 * Turns template and scene files into complete JSON descriptions, with the templates they build on
 * written out. WriteOut puts a template's content in the place of its name, Change lays the
 * object's own values over it, and children marked "remove" go; at the end siblings are sorted by
 * "order". Templates used inside others are kept for the process and shared between threads.
 * FileKey carries the file's name along for the log.
 */
#include "engine/scene/ObjectFiles.h"

#include "engine/base/Content.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include <algorithm>
#include <map>
#include <mutex>

static std::string TemplateFile(std::string_view path) { return "templates/" + std::string(path) + ".json"; }

static JsonValue ReadFile(const std::string& file) {
    std::string text;
    if (!Content::Read(file, text)) return {};
    try {
        return JsonValue::ParseContent(text);
    } catch (const FormatException& error) {
        LogError("{0}: {1}", file, error.Message());
        return {};
    }
}

// ---- a folder made from another one

namespace {
struct FolderRule {
    std::string path;                           // in the other folder
    JsonValue replace;
};
}
static bool FindRule(std::string_view path, FolderRule& rule) {
    const size_t slash = path.find('/');
    if (slash == path.npos) return false;
    const JsonValue folder = ReadFile(TemplateFile(path.substr(0, slash)));
    if (!folder["like"].IsText()) return false;
    // With "like" Test in templates/TestWood.json, the path TestWood/Lamp leads to Test/Lamp; the
    // rest keeps its slash. Only the first folder of a path is looked at.
    rule = {folder["like"].AsText() + std::string(path.substr(slash)), folder["replace"]};
    return true;
}

static void ReplaceTexts(JsonValue& value, const JsonValue& replace) {
    if (value.IsText()) {
        // The first entry that fits ends the search, so a longer beginning has to stand before a
        // shorter one. An entry "Test/" with "TestWood/" makes "Test/Lamp" into "TestWood/Lamp".
        // Member names in the value aren't touched.
        for (const JsonMember& entry : replace.Members())
            if (value.AsText().starts_with(entry.key)) {
                value = entry.value.AsText() + value.AsText().substr(entry.key.size());
                return;
            }
    } else if (value.IsList())
        for (JsonValue& item : value.ChangeItems()) ReplaceTexts(item, replace);
    else if (value.IsObject())
        for (JsonMember& member : value.ChangeMembers()) ReplaceTexts(member.value, replace);
}

static JsonValue ReadTemplateFile(std::string_view path) {
    const std::string file = TemplateFile(path);
    FolderRule rule;
    JsonValue object;
    if (Content::Exists(file)) object = ReadFile(file);
    else if (FindRule(path, rule)) {
        // The other folder may follow a rule itself, hence the call of itself. What comes back has
        // its name and FileKey already.
        object = ReadTemplateFile(rule.path);
        ReplaceTexts(object, rule.replace);
        if (!object.IsNull()) return object;
    } else LogError("There is no {0}", file);
    if (!object.IsObject()) return {};
    object.Set(ObjectFiles::FileKey, file);
    // Without a slash rfind gives npos, and npos + 1 is 0, so the whole path becomes the name;
    // "Test/Lamp" gives "Lamp".
    if (!object.Find("name")) object.Set("name", path.substr(path.rfind('/') + 1));
    return object;
}

bool ObjectFiles::HasTemplate(std::string_view path) {
    FolderRule rule;
    return Content::Exists(TemplateFile(path)) || (FindRule(path, rule) && HasTemplate(rule.path));
}

// ---- changes to what a template says

static void Change(JsonValue& value, JsonValue changes);

static void ChangeChildren(JsonValue& children, JsonValue changes) {
    std::vector<bool> isTaken(size_t(children.Count()));    // so that two changes of one name meet two children
    // The list of taken ones keeps its first length, so children added here aren't met by later
    // changes. With two changes named Bulb and one Bulb in the template, the first changes it and
    // the second is added.
    for (JsonValue& change : changes.ChangeItems()) {
        std::vector<JsonValue>& all = children.ChangeItems();
        size_t at = 0;
        while (at < isTaken.size() && (isTaken[at] || all[at]["name"].AsText() != change["name"].AsText())) at++;
        if (at == isTaken.size()) all.push_back(std::move(change));
        else {
            isTaken[at] = true;
            Change(all[at], std::move(change));
        }
    }
}

static void Change(JsonValue& value, JsonValue changes) {
    // Children are matched by name, objects merged member by member, and the rest replaced, other
    // lists included. {"watts": 60} over {"watts": 40, "kind": "Warm"} keeps the kind.
    for (JsonMember& change : changes.ChangeMembers()) {
        JsonValue* old = value.Find(change.key);
        if (old && change.key == "children") ChangeChildren(*old, std::move(change.value));
        else if (old && old->IsObject() && change.value.IsObject()) Change(*old, std::move(change.value));
        else value.Set(change.key, std::move(change.value));
    }
}

static void WriteOut(JsonValue& object, int depth = 0);

static JsonValue ReadTemplate(std::string_view path, int depth) {
    JsonValue whole = ReadTemplateFile(path);
    WriteOut(whole, depth);
    return whole;
}

// Buttons and popups are used hundreds of times: a template within others is read once for the process.
// Workers read scenes, too.
static const JsonValue& WholeTemplate(std::string_view path, int depth) {
    static std::mutex mutex;
    static auto& known = *new std::map<std::string, JsonValue, std::less<>>;
    {
        const std::lock_guard lock(mutex);
        if (const auto found = known.find(path); found != known.end()) return found->second;
    }
    // Read without the lock, because a template inside this one comes back here and would lock the
    // mutex twice. Two threads may read the same one; emplace keeps the first and both get that.
    JsonValue whole = ReadTemplate(path, depth);
    const std::lock_guard lock(mutex);
    static const JsonValue missing;
    // Entries of a std::map don't move and none is removed, so the reference stays good. A missing
    // template isn't kept, and is looked for again next time.
    return whole.IsNull() ? missing : known.emplace(path, std::move(whole)).first->second;
}

// Replaces "template" by what it stands for, in the object and all below it.
static void WriteOut(JsonValue& object, int depth) {
    if (const std::string path = object["template"].AsText(); !path.empty()) {
        if (depth > 40) {
            LogError("{0}: the template {1} contains itself", object[ObjectFiles::FileKey].AsText(), path);
            object.Remove("template");
            return;
        }
        JsonValue whole = WholeTemplate(path, depth + 1);
        if (whole.IsNull())
            LogError("{0}: {1} needs the template {2}", object[ObjectFiles::FileKey].AsText(), object["name"].AsText(),
                path);
        // The object becomes the template, and what it said before becomes the changes. These
        // bring "template" back in, so it is taken out afterwards.
        Change(object, std::exchange(object, std::move(whole)));
        object.Remove("template");
    }
    JsonValue* children = object.Find("children");
    if (!children) return;
    auto& all = children->ChangeItems();
    // After the merge, so that an object can drop a child of its template by giving its name and
    // "remove".
    std::erase_if(all, [](const JsonValue& child) { return child["remove"].AsBool(); });
    for (JsonValue& child : all) WriteOut(child, depth + 1);
}

static void Sort(std::vector<JsonValue>& siblings) {
    std::stable_sort(siblings.begin(), siblings.end(),
        [](const JsonValue& a, const JsonValue& b) { return a["order"].AsDouble() < b["order"].AsDouble(); });
    for (JsonValue& object : siblings)
        if (JsonValue* children = object.Find("children")) Sort(children->ChangeItems());
}

JsonValue ObjectFiles::Template(std::string_view path) {
    std::vector<JsonValue> alone;
    alone.push_back(ReadTemplate(path, 0));     // once, too: its recipe is kept
    Sort(alone);
    return std::move(alone[0]);
}

// ---- scenes

static JsonValue* FindObject(std::vector<JsonValue>& objects, std::string_view path) {
    const size_t slash = path.find('/');
    for (JsonValue& object : objects) {
        if (object["name"].AsText() != path.substr(0, slash)) continue;
        if (slash == path.npos) return &object;
        JsonValue* children = object.Find("children");
        if (JsonValue* found = children ? FindObject(children->ChangeItems(), path.substr(slash + 1)) : nullptr)
            return found;
    }
    return nullptr;
}

// Two features that give their objects one name would find each other's.
static void Place(JsonValue object, std::vector<JsonValue>& siblings) {
    // The same name twice from one file passes; from two files it is logged, and the object is
    // placed all the same.
    for (const JsonValue& sibling : siblings)
        if (sibling["name"] == object["name"] && sibling[ObjectFiles::FileKey] != object[ObjectFiles::FileKey])
            LogError("{0}: the name {1} is taken already in \"{2}\"", object[ObjectFiles::FileKey].AsText(),
                object["name"].AsText(), object["parent"].AsText());
    siblings.push_back(std::move(object));
}

std::vector<JsonValue> ObjectFiles::Scene(std::string_view name) {
    std::vector<JsonValue> roots, others;
    for (const std::string& file : Content::List("scenes/" + std::string(name), ".json")) {
        JsonValue objects = ReadFile(file);
        if (objects.IsObject()) objects = JsonValue::List({std::move(objects)});
        for (JsonValue& object : objects.ChangeItems()) {
            if (!object.IsObject()) continue;
            // Set before WriteOut, which lays it over the template's own entry: messages then name
            // the scene's file.
            object.Set(FileKey, file);
            WriteOut(object);
            if (object["parent"].IsNull()) Place(std::move(object), roots);
            else others.push_back(std::move(object));
        }
    }
    // A parent lies higher up than its children: with those placed first, each finds its own.
    const auto depth = [](const JsonValue& object) {
        const std::string& parent = object["parent"].AsText();
        return std::count(parent.begin(), parent.end(), '/');
    };
    // An object with the parent "House" has depth 0 and goes before one with "House/Kitchen",
    // depth 1, which may look for the first as its parent.
    std::stable_sort(
        others.begin(), others.end(), [&](const JsonValue& a, const JsonValue& b) { return depth(a) < depth(b); });
    for (JsonValue& object : others) {
        // Looked up anew for each object, as adding to a list may move its elements.
        JsonValue* parent = FindObject(roots, object["parent"].AsText());
        if (!parent) {
            LogError("{0}: {1} has no parent {2}", object[FileKey].AsText(), object["name"].AsText(),
                object["parent"].AsText());
            continue;
        }
        if (!parent->Find("children")) parent->Set("children", JsonValue::List());
        Place(std::move(object), parent->Find("children")->ChangeItems());
    }
    // Last, because children from several files have now come together.
    Sort(roots);
    return roots;
}
