#pragma once
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"

// A record from a text that may be damaged; what can't be read counts as absent.
template <class Record> std::optional<Record> ParseOrNone(std::string_view json) {
    try {
        return FromJson<Record>(json);
    } catch (const FormatException&) {
        return std::nullopt;
    }
}
