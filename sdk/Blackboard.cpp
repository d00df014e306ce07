/*
 * Looks up named values in three places: live readers first, then the run's own values, then one
 * JSON object in the preferences. Writes for the run touch the second alone, while persisted ones
 * change the last two together.
 */
#include "sdk/Blackboard.h"

#include "engine/base/PerRun.h"
#include "engine/platform/Preferences.h"
#include <map>

static const char* const preferencesKey = "Dravik.Blackboard";
static PerRun<std::map<std::string, JsonValue, std::less<>>> sessionData;
static PerRun<std::map<std::string, JsonValue (*)(), std::less<>>> liveData;

static JsonValue PersistentData() {
    try {
        return JsonValue::Parse(Preferences::GetText(preferencesKey, "{}"));
    } catch (const FormatException&) {
        return {};
    }
}

JsonValue Blackboard::Find(std::string_view key) {
    if (auto live = liveData->find(key); live != liveData->end()) return live->second();
    // A null found here ends the search too, so it hides a stored value.
    auto found = sessionData->find(key);
    if (found != sessionData->end()) return found->second;
    // Copied to the run's values, so that the stored text isn't parsed again for this key. A
    // missing key is looked for anew each time.
    const JsonValue value = PersistentData()[key];
    if (!value.IsNull()) sessionData->emplace(key, value);
    return value;
}

void Blackboard::Set(std::string_view key, JsonValue value) {
    sessionData->insert_or_assign(std::string(key), std::move(value));
}

void Blackboard::SetLive(std::string_view key, JsonValue (*read)()) {
    liveData->insert_or_assign(std::string(key), read);
}

void Blackboard::SetPersisted(std::string_view key, JsonValue value) {
    JsonValue all = PersistentData();
    if (value.IsNull()) all.Remove(key);
    else all.Set(key, value);
    Preferences::SetText(preferencesKey, all.ToText());
    // Find looks here first and would otherwise go on giving the earlier value. This comes last,
    // since it moves the value away.
    sessionData->insert_or_assign(std::string(key), std::move(value));
}

void Blackboard::ThrowInvalidCast(std::string_view key) {
    throw InvalidCastException(
        "The blackboard's value of '" + std::string(key) + "' has another type than the one asked for.");
}
