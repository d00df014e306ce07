#pragma once
#include "engine/base/JsonValue.h"

struct KelSessionInfo {
    std::string id;
    int length = 0;                             // seconds
    int count = 0;                              // since the installation
};

// What every event tells about app, device and player. An empty text is unknown, and left out.
struct KelEventBasicParameters {
    std::string dvkVersion, userId, bundleId, appVersion, locale, connectivity;
    int appOpenCount = 0, userGameCount = 0;
    std::string screenResolution, osVersion, manufacturer, model, developerDeviceId;
    int androidScope = 0;
    bool adsConsentGiven = false, analyticsConsentGiven = false;
    std::string platform, advertisingId;
    bool limitAdTracking = false;
    std::string currentLevel, idfaAuthorizationStatus, mediation, segmentUuid, abTestUuid, cohortUuid, treatmentId;
    std::string gamingId, installStore, firstAppLaunchDate, versionUuid, attributionPlatform, attributionUserId;
    std::string signingKey;                     // shared with the gateway; never part of an event
};

// An event that can write itself as one line of an event file.
class PersistableAnalyticsEvent {
public:
    virtual ~PersistableAnalyticsEvent() = default;
    virtual std::string GetName() const = 0;
    virtual std::string ToJson() const = 0;
};

// One signed event for the publisher's own analytics.
class KelEvent final : public PersistableAnalyticsEvent {
public:
    // Data and context may be null. Without a type it goes by the name; without an id it gets a new one.
    static KelEvent Create(const std::string& name, const KelEventBasicParameters& basic, const KelSessionInfo& session,
        JsonValue data = nullptr, JsonValue context = nullptr, const std::string& type = "",
        const std::string& eventId = "");
    static std::string GetType(const std::string& name);        // "impression", "app" or "custom"
    // The signature over those of an event's values that tell who sent what, and when.
    static std::string GetTrackingId(const JsonValue& values, const std::string& signingKey);

    std::string GetId() const { return values["id"].AsText(); }
    std::string GetName() const override { return values["name"].AsText(); }
    std::string ToJson() const override;

private:
    JsonValue values;
};
