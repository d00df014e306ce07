#pragma once
#include "backend/standin/StandInBackend.h"

namespace Nakama {

// For the stand-in's live-ops services: how many of the next answers go wrong in the service's own ways.
struct StandInQuirks {
    int epicFailures = 0;                       // nothing is carried out
    int answersWithoutData = 0;                 // carried out

    // Runs a handler, or doesn't.
    template <class Answer, class Handler> void Handle(Answer& answer, Handler handler) {
        if (epicFailures > 0 && epicFailures--) return answer.set_epic_failure(true);
        handler();
        if constexpr (requires { answer.clear_data(); })
            if (answersWithoutData > 0 && answersWithoutData--) answer.clear_data();
    }
};

// The stand-in server's instance directory, the same for all players. It begins with a battle pass of four weeks,
// season after season, a tournament each day, and permanent daily rewards and lava quest.
class StandInInstances final : public StandInService {
public:
    static constexpr const char* list = "FeatureInstanceService/FeatureInstanceList";  // for Refuse, Hold and Calls

    struct Timed {
        std::string featureId, containerId, instanceId;
        int64_t startUnix = 0;
        int durationSeconds = 0, anticipationSeconds = 0;
        bool repeats = false;                   // back to back; each run has its number behind the id: "season-1"
        std::string parentContainerId, configVersion = "1";
    };
    struct Permanent {
        std::string featureId, containerId;
    };
    struct Config {
        std::string featureId, name, description, value;
        bool deprecated = false;
    };

    explicit StandInInstances(StandInBackend& backend);
    JsonValue Save() const override;
    void Load(const JsonValue& json) override;

    // One that starts so many seconds from now.
    void Schedule(std::string featureId, std::string containerId, std::string instanceId, int startsIn = -3600,
        int durationSeconds = 86400);
    std::vector<Timed> Current() const;         // of those that repeat, the present run

    struct State {
        std::vector<Timed> timed;
        std::vector<Permanent> permanent;
        std::map<std::string, Config> configs;  // by id
        int created = 0;
    } state;

private:
    void AddList();
    void AddSchedules();
    void AddConfigs();

    StandInBackend& backend;
};

}
