#pragma once
#include "engine/base/ParseOrNone.h"
#include "engine/platform/Preferences.h"

namespace VroskTemplate::NakamaIntegration {

// One that can't be read counts as absent.
template <class Record> std::optional<Record> ReadPreference(std::string_view key) {
    return ParseOrNone<Record>(Preferences::GetText(key));
}

}
