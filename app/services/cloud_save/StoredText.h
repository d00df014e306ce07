#pragma once
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/platform/Preferences.h"

namespace VroskTemplate::NakamaIntegration {

// What can't be read counts as absent.
template <class Record> std::optional<Record> ParseOrNone(std::string_view json) {
    try {
        return FromJson<Record>(json);
    } catch (const FormatException&) {
        return {};
    }
}
template <class Record> std::optional<Record> ReadPreference(std::string_view key) {
    return ParseOrNone<Record>(Preferences::GetText(key));
}

}
