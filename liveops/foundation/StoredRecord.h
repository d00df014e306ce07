#pragma once
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"

// An event's state from the preferences; none when there is none. A damaged text is logged and moved to KEY.damaged,
// where support can look at it, and the event starts afresh.
template <class T>
std::optional<T> LoadStoredRecord(const std::string& key, std::string_view feature,
    std::string_view notice = "The saved state is damaged and was set aside") {
    const std::string text = Preferences::GetText(key);
    try {
        return FromJson<T>(text);
    } catch (const Exception& problem) {
        LogError("[{0}] {1}: {2}", feature, notice, problem.what());
        Preferences::SetText(key + ".damaged", text);
        Preferences::DeleteKey(key);
        return std::nullopt;
    }
}
