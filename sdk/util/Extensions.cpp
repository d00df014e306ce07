/*
 * Joins the engine's hashing, JSON, clipboard, clock and main thread to small functions that the
 * SDK calls. They share no state and need no order of calls. The record conversions turn a
 * std::exception into an empty JSON text with a null or false, so callers check the result instead
 * of catching.
 */
#include "sdk/util/Extensions.h"

#include "engine/async/MainThread.h"
#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Device.h"

std::string HashExtensions::ToSha1(std::string_view text) { return Crypto::HexUpper(Crypto::Sha1(text)); }
std::string HashExtensions::ToHexString(std::string_view value) { return Crypto::HexUpper(value); }

std::string StringExtensions::TruncateToBytes(const std::string& text, int maxBytes) {
    // A text within its budget returns as it is, U+FFFD included; a negative budget counts as 0
    // below.
    if (int(text.size()) <= maxBytes) return text;
    size_t end = size_t(std::max(maxBytes, 0));
    while (end > 0 && (text[end] & 0xC0) == 0x80) end--;    // back to the start of the letter that doesn't fit
    std::string cut = text.substr(0, end);
    for (size_t at; (at = cut.find("\uFFFD")) != cut.npos;) cut.erase(at, 3);
    return cut;
}

void StringExtension::CopyToClipboard(const std::string& text) { Device::SetClipboard(text); }

void DictionaryExtension::AddIfNotNull(JsonValue& map, std::string_view key, const std::string& value) {
    if (!value.empty()) map.Set(key, value);
}

std::string DictionaryExtension::ToJson(const JsonValue& map) {
    // Looks at the top level alone: nulls inside nested objects stay.
    JsonValue known = JsonValue::Object();
    for (const JsonMember& member : map.Members())
        if (!member.value.IsNull()) known.Set(member.key, member.value);
    return known.ToText();
}

JsonValue SerializationExtensions::ToDictionary(const ValueType& type, const void* value, std::string& json) {
    try {
        json = WriteJson(type, value);
        return JsonValue::Parse(json);
    } catch (const std::exception&) {
        json.clear();
        return nullptr;
    }
}

bool SerializationExtensions::FromDictionary(
    const JsonValue& dictionary, const ValueType& type, void* value, std::string& json) {
    // Emptied before the checks, so a refusal can't leave the caller an earlier call's text.
    json.clear();
    if (!dictionary.IsObject()) return false;
    try {
        ReadJson(dictionary, type, value);
    } catch (const std::exception&) {
        return false;
    }
    json = dictionary.ToText();
    return true;
}

int64_t TimeUtils::NowAsTimeStamp() { return DateTime::UtcNow().UnixSeconds(); }
// The Z is literal text and nothing is converted here, so the time must already be in UTC.
std::string DateTimeExtension::ToIsoFormat(const DateTime& time) { return time.ToText("yyyy-MM-dd'T'HH:mm:ss.fff'Z'"); }

void DravikMainThreadExecutor::Execute(Callback<void()> action) {
    // Here the action has finished when Execute returns; from another thread it has just been
    // queued.
    if (MainThread::IsCurrent()) action();
    else MainThread::Post(std::move(action));
}
