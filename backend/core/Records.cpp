/*
 * Translates between the mobile platforms and the engine's, and tidies the texts reported with an
 * impression. An unknown platform throws, while a bad text is replaced by a default.
 */
#include "backend/core/Records.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Text.h"

namespace Nakama {

RuntimePlatform MobilePlatformExtensions::ToRuntimePlatform(MobilePlatform mobilePlatform) {
    switch (mobilePlatform) {
        case MobilePlatform::Android: return RuntimePlatform::Android;
        case MobilePlatform::Ios: return RuntimePlatform::IPhonePlayer;
    }
    // Reached only by a number cast to the enumeration that matches neither name.
    throw ArgumentOutOfRangeException(
        "mobilePlatform", "Value is out of range: " + std::to_string(int(mobilePlatform)));
}

MobilePlatform MobilePlatformExtensions::FromRuntimePlatform(RuntimePlatform runtimePlatform) {
    switch (runtimePlatform) {
        case RuntimePlatform::Android: return MobilePlatform::Android;
        case RuntimePlatform::IPhonePlayer: return MobilePlatform::Ios;
    }
    // Any other platform the program runs on ends here, so callers must know they are on a mobile
    // one.
    throw ArgumentOutOfRangeException(
        "runtimePlatform", "Value is out of range: " + std::to_string(int(runtimePlatform)));
}

std::string ImpressionSanitizer::SanitizePlacement(const std::string& placement) {
    return IsBlank(placement) ? DefaultPlacement : std::string(Trim(placement));
}

// A blank text gives the default silently; only a wrong one is reported. Case counts: " click "
// passes once trimmed, but "Click" is reported and becomes "click".
std::string ImpressionSanitizer::SanitizeImpressionTriggerType(
    const std::string& impressionTriggerType, const Callback<void(const std::string&)>& onInvalid) {
    if (IsBlank(impressionTriggerType)) return DefaultImpressionTriggerType;
    const std::string trimmed(Trim(impressionTriggerType));
    if (trimmed == "automatic" || trimmed == "click") return trimmed;
    // The callback may be empty; the result is the same without it.
    if (onInvalid)
        onInvalid(
            "impressionTriggerType '" + trimmed + "' is not a KEL enum value (automatic, click); coercing to 'click'.");
    return DefaultImpressionTriggerType;
}

}
