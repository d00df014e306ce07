/*
 * Builds the signed JSON record of one event. Create fills in the common values, derives the type
 * from the name if none is given, signs, and then adds the optional values, the data and the
 * context; ToJson writes the result as text. The order in Create matters, because the signature is
 * computed from values that must already be there.
 */
#include "sdk/analytics/KelEvent.h"

#include "engine/base/DateTime.h"
#include "engine/base/EnumName.h"
#include "engine/platform/Crypto.h"
#include "sdk/analytics/KelEventName.h"
#include "sdk/util/Extensions.h"
#include <algorithm>

namespace {
using enum KelEventName;
// This list alone decides what is an impression, not the words in a name: noads_click is missing
// here and so has the type "app".
constexpr KelEventName ImpressionEvents[] = {fs_shown, fs_click, fs_watched, fs_trigger, fs_failed, rv_shown, rv_click,
    rv_watched, rv_trigger, rv_failed, banner_shown, banner_click, thumbnail_click, thumbnail_shown, ad_flagged,
    ad_blocked, ad_revenue, ad_loaded, attribution_changed, audio_ad_shown, audio_ad_clicked, audio_ad_trigger,
    audio_ad_closed, audio_ad_watched, audio_ad_failed, ao_trigger, ao_shown, ao_clicked, ao_watched, ao_failed,
    fs_ad_review, rv_ad_review};

// Makes an unknown text null, so that it can't be taken for a value that is really empty.
JsonValue TextOrNull(const std::string& text) { return text.empty() ? JsonValue() : JsonValue(text); }
}

std::string KelEvent::GetType(const std::string& name) {
    KelEventName known{};
    // The comparison accepts only the exact spelling of an enumerator, whatever else ParseEnum
    // might let through. So "rv_shown" gives "impression", "game_start" gives "app" and "my_event"
    // gives "custom".
    if (!ParseEnum(name, known) || EnumName(known) != name) return "custom";
    return std::ranges::count(ImpressionEvents, known) ? "impression" : "app";
}

std::string KelEvent::GetTrackingId(const JsonValue& values, const std::string& signingKey) {
    JsonValue covered = JsonValue::Object();
    // The signature is made from these nine values: their JSON is put into Base64, run through
    // HMAC-SHA256 with the key, and the 32 bytes of the result become Base64 again. Another set of
    // keys, or another way to write a value, gives a different signature, which whoever checks it
    // must follow.
    for (const char* key : {"id", "name", "type", "session_id", "created_at", "advertising_id", "bundle_id", "platform",
             "developer_device_id"})
        covered.Set(key, values[key]);
    return Crypto::Base64(Crypto::HmacSha256(signingKey, Crypto::Base64(DictionaryExtension::ToJson(covered))));
}

KelEvent KelEvent::Create(const std::string& name, const KelEventBasicParameters& basic, const KelSessionInfo& session,
    JsonValue data, JsonValue context, const std::string& type, const std::string& eventId) {
    KelEvent event;
    JsonValue& values = event.values;
    // The creation time is that of this call, not of the sending, which may come days later from a
    // file.
    values = JsonValue::Object({
        {"id", eventId.empty() ? Crypto::NewGuid() : eventId},
        {"name", name},
        {"type", type.empty() ? GetType(name) : type},
        {"created_at", DateTimeExtension::ToIsoFormat(DateTime::UtcNow())},
        {"session_id", TextOrNull(session.id)},
        {"session_length", session.length},
        {"session_count", session.count},
        {"dvk_version", TextOrNull(basic.dvkVersion)},
        {"user_id", TextOrNull(basic.userId)},
        {"bundle_id", TextOrNull(basic.bundleId)},
        {"app_version", TextOrNull(basic.appVersion)},
        {"locale", TextOrNull(basic.locale)},
        {"connectivity", TextOrNull(basic.connectivity)},
        {"app_open_count", basic.appOpenCount},
        {"user_game_count", basic.userGameCount},
        {"screen_resolution", TextOrNull(basic.screenResolution)},
        {"os_version", TextOrNull(basic.osVersion)},
        {"manufacturer", TextOrNull(basic.manufacturer)},
        {"model", TextOrNull(basic.model)},
        {"developer_device_id", TextOrNull(basic.developerDeviceId)},
        {"android_scope", basic.androidScope},
        {"ads_consent_given", basic.adsConsentGiven},
        {"analytics_consent_given", basic.analyticsConsentGiven},
        {"platform", TextOrNull(basic.platform)},
        {"advertising_id", TextOrNull(basic.advertisingId)},
        {"limit_ad_tracking", basic.limitAdTracking},
    });
    // The values it covers must not change after this line, or the signature no longer fits them.
    // What is added below is not covered.
    values.Set("tracking_id", GetTrackingId(values, basic.signingKey));
    DictionaryExtension::AddIfNotNull(values, "current_level", basic.currentLevel);
    DictionaryExtension::AddIfNotNull(values, "idfa_authorization_status", basic.idfaAuthorizationStatus);
    DictionaryExtension::AddIfNotNull(values, "mediation", basic.mediation);
    DictionaryExtension::AddIfNotNull(values, "segment_uuid", basic.segmentUuid);
    DictionaryExtension::AddIfNotNull(values, "ab_test_uuid", basic.abTestUuid);
    DictionaryExtension::AddIfNotNull(values, "cohort_uuid", basic.cohortUuid);
    DictionaryExtension::AddIfNotNull(values, "treatment_id", basic.treatmentId);
    DictionaryExtension::AddIfNotNull(values, "gaming_id", basic.gamingId);
    DictionaryExtension::AddIfNotNull(values, "install_store", basic.installStore);
    DictionaryExtension::AddIfNotNull(values, "first_app_launch_date", basic.firstAppLaunchDate);
    DictionaryExtension::AddIfNotNull(values, "version_uuid", basic.versionUuid);
    DictionaryExtension::AddIfNotNull(values, "attribution_platform", basic.attributionPlatform);
    DictionaryExtension::AddIfNotNull(values, "attribution_user_id", basic.attributionUserId);
    values.Set("data", std::move(data));
    values.Set("context", std::move(context));
    return event;
}

std::string KelEvent::ToJson() const { return DictionaryExtension::ToJson(values); }
