#pragma once
#include "engine/base/JsonValue.h"
#include <map>

namespace Nakama {

// Rewards as analytics events list them, by key.
inline JsonValue RewardEntries(const std::map<std::string, int>& rewards) {
    JsonValue entries = JsonValue::List();
    for (const auto& [item, amount] : rewards) entries.Add(JsonValue::Object({{"item", item}, {"nb_units", amount}}));
    return entries;
}

}
