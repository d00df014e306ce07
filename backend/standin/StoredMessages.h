// For services of the stand-in server that keep wire messages as their state.
#pragma once
#include "engine/base/JsonValue.h"
#include "engine/platform/Crypto.h"
#include <map>

namespace Nakama {

template <class Wire> JsonValue SaveMessages(const std::map<std::string, Wire>& messages) {
    JsonValue json = JsonValue::Object();
    for (const auto& [key, message] : messages) json.Set(key, Crypto::Base64(message.SerializeAsString()));
    return json;
}

template <class Wire> void LoadMessages(const JsonValue& json, std::map<std::string, Wire>& messages) {
    for (const JsonMember& member : json.Members())
        messages[member.key].ParseFromString(Crypto::FromBase64(member.value.AsText()).value_or(""));
}

}
