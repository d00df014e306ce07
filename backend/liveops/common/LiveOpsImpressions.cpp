/*
 * Brings what callers hand over into the form that impression events carry. Input that can't be
 * used doesn't stop the caller: track lists fall back to an empty array, instance ids to the
 * sanitizer's default, and a missing container to null. ImpressionEntry's templates in the header
 * decide which container is meant and end in Skip() when there is none.
 */
#include "backend/liveops/common/LiveOpsImpressions.h"

#include "backend/core/Records.h"
#include "backend/liveops/instances/FeatureInstance.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"

namespace Nakama {

ImpressionAttributes AsAttributes(const JsonValue& parameters) {
    ImpressionAttributes attributes;
    for (const auto& [key, value] : parameters.Members())
        attributes.Set(key, value.IsText() ? value.AsText() : value.ToText());
    return attributes;
}

std::string NormalizeTracksJsonOrEmpty(const std::string& tracksJson, const char* eventName, LogCategory& log) {
    if (IsBlank(tracksJson)) return EmptyTracksJson;
    try {
        const JsonValue root = JsonValue::Parse(tracksJson);
        // A list goes back as the very text that came in, while one inside an object is written
        // anew: {"tracks": [1]} gives the list with 1, {"tracks": 5} a warning and the empty list.
        if (root.IsList()) return tracksJson;
        // Caught below, so a bare number or text is logged like JSON that can't be parsed.
        if (!root.IsObject()) throw FormatException("Expected an array or an object.");
        const JsonValue& tracks = root["tracks"];
        if (tracks.IsList()) return tracks.ToText();
        if (tracks.IsNull()) log.WarnFormat("{0}: tracks JSON missing 'tracks' array; using empty tracks.", eventName);
        else
            log.WarnFormat("{0}: 'tracks' is not a JSON array (type={1}); using empty tracks.", eventName,
                tracks.IsText() ? "String" : EnumName(tracks.GetKind()));
    } catch (const FormatException& failure) {
        log.WarnFormat(
            "{0}: failed to parse tracks JSON (len={1}): {2}", eventName, LengthInUtf16(tracksJson), failure.Message());
    }
    return EmptyTracksJson;
}

// The type nullptr_t turns into any container pointer, so the templates can return this call
// directly.
std::nullptr_t ImpressionEntry::Skip(const std::string& reason) const {
    log().WarnFormat("{0} skipped: {1}", name, reason);
    return nullptr;
}

std::string ImpressionEntry::TriggerType(const std::string& impressionTriggerType) const {
    return ImpressionSanitizer::SanitizeImpressionTriggerType(
        impressionTriggerType, [this](const std::string& problem) { log().WarnFormat("{0}: {1}", name, problem); });
}

std::string ImpressionEntry::InstanceId(
    const FeatureInstanceAssociationCacheBase& cache, const std::string& containerId) {
    std::string instanceId;
    cache.TryGetInstanceId(containerId, instanceId);
    return IsBlank(instanceId) ? ImpressionSanitizer::DefaultFeatureInstanceId : instanceId;
}

}
