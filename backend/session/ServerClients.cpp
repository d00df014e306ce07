/*
 * Talks to three gRPC services: update checks, users and remote configuration. A method copies its
 * arguments into a wire request and passes it to SendAsUser or SendAsApp, mostly with a function
 * that maps the wire answer to the game's own type. Arguments that break a rule give a failed task
 * and no request is sent, so callers find such errors where they find the server's. The classes
 * are reached only through the Make functions, which return them as interfaces.
 */
#include "backend/session/ServerClients.h"

#include "backend/core/GrpcClient.h"
#include "ombrel.pb.h"
#include "updatecheck.pb.h"
#include "users.pb.h"

namespace Nakama {

// ---- Updates

class GrpcUpdateCheckClient final : public GrpcClient<IUpdateCheckClient> {
public:
    // The full name of the gRPC service. Together with a method's name it makes the path of a
    // call, such as /nakama.api.UpdateCheck/UpdateCheck, so the method names below must match the
    // server's letter for letter.
    GrpcUpdateCheckClient() : GrpcClient("nakama.api.UpdateCheck") {}

    Task<CompetitiveEventsMinVersionResp> GetCompetitiveEventsMinVersion(CancellationToken token) override {
        return SendAsUser<wire::GetCompetitiveEventsMinVersionResp>("GetCompetitiveEventsMinVersion",
            wire::GetCompetitiveEventsMinVersionReq(), std::move(token),
            &MapMinVersion<wire::GetCompetitiveEventsMinVersionResp>);
    }
    Task<CompetitiveEventsMinVersionResp> UpdateCompetitiveEventsMinVersion(
        std::string minVersionCompetitiveEvents, CancellationToken token) override {
        wire::UpdateCompetitiveEventsMinVersionReq request;
        request.set_min_version_competitive_events(minVersionCompetitiveEvents);
        return SendAsUser<wire::UpdateCompetitiveEventsMinVersionResp>("UpdateCompetitiveEventsMinVersion", request,
            std::move(token), &MapMinVersion<wire::UpdateCompetitiveEventsMinVersionResp>);
    }
    // No mapping function is given, so the task tells only that the call succeeded or failed.
    Task<void> ResetCompetitiveEventsMinVersion(CancellationToken token) override {
        return SendAsUser<wire::ResetCompetitiveEventsMinVersionResp>(
            "ResetCompetitiveEventsMinVersion", wire::ResetCompetitiveEventsMinVersionReq(), std::move(token));
    }

    // Goes out through SendAsApp, unlike the other calls here, which go out as the user.
    Task<UpdateCheckResponse> UpdateCheck(
        MobilePlatform platform, std::string currentVersion, CancellationToken token) override {
        if (!IsKnown(platform)) return Task<UpdateCheckResponse>::FromException(Unknown("platform", platform));
        wire::UpdateCheckRequest request;
        request.set_current_version(currentVersion);
        // Casts by number, so the game's enum and the wire enum must give each platform the same
        // value. Renumbering one of them would compile and send the wrong platform.
        request.set_platform(wire::MobilePlatform(platform));
        return SendAsApp<wire::UpdateCheckResponse>(
            "UpdateCheck", request, std::move(token), [](const wire::UpdateCheckResponse& answer) {
                // The server's number is checked before it becomes the game's enum. The cast alone
                // accepts any number, and the game would get an action it has no case for.
                if (!IsKnown(UpdateCheckAction(answer.action()))) throw Unknown("action", answer.action());
                return UpdateCheckResponse{answer.update_url(), UpdateCheckAction(answer.action())};
            });
    }

    Task<bool> AddUpdateCheckRule(MobilePlatform platform, std::string versionStart, std::string versionEnd,
        UpdateCheckAction action, CancellationToken token) override {
        return SendRule("AddUpdateCheckRule", platform, versionStart, versionEnd, action, std::move(token));
    }
    Task<bool> RemoveUpdateCheckRule(MobilePlatform platform, std::string versionStart, std::string versionEnd,
        UpdateCheckAction action, CancellationToken token) override {
        return SendRule("RemoveUpdateCheckRule", platform, versionStart, versionEnd, action, std::move(token));
    }
    // Takes no filter: the request is empty and applies to the rules of all platforms.
    Task<bool> ClearAllUpdateCheckRules(CancellationToken token) override {
        return SendAsUser<google::protobuf::BoolValue>("ClearAllUpdateCheckRules", Empty(), std::move(token), &MapBool);
    }

private:
    // Lists the accepted platforms by name, so a new one is refused until it is added here.
    static bool IsKnown(MobilePlatform platform) {
        return platform == MobilePlatform::Android || platform == MobilePlatform::Ios;
    }
    // Works only while Force is the lowest value, None the highest and the numbers between them
    // have no gaps. An action added after None would be refused until this range is widened.
    static bool IsKnown(UpdateCheckAction action) {
        return action >= UpdateCheckAction::Force && action <= UpdateCheckAction::None;
    }
    // Returns the exception instead of throwing it, as some callers put it in a task and one
    // throws it. The value is shown as a number because an unknown one has no name.
    template <class Value> static ArgumentOutOfRangeException Unknown(const char* parameter, Value value) {
        return ArgumentOutOfRangeException(parameter, "Value is out of range: " + std::to_string(int(value)));
    }
    static bool MapBool(const google::protobuf::BoolValue& answer) { return answer.value(); }
    // The answers to reading and to updating are separate wire types that share this field, hence
    // a template.
    template <class Answer> static CompetitiveEventsMinVersionResp MapMinVersion(const Answer& answer) {
        return {answer.min_version_competitive_events()};
    }

    // Adding and removing a rule differ only in the method's name. The platform is checked first,
    // so if both values are wrong the error names only the platform. The version bounds go out as
    // given, without a check of their form or order. They are copied into the request before this
    // returns, so the references needn't outlive the call.
    Task<bool> SendRule(const char* method, MobilePlatform platform, const std::string& versionStart,
        const std::string& versionEnd, UpdateCheckAction action, CancellationToken token) const {
        if (!IsKnown(platform)) return Task<bool>::FromException(Unknown("platform", platform));
        if (!IsKnown(action)) return Task<bool>::FromException(Unknown("action", action));
        wire::UpdateCheckRuleRequest request;
        request.set_platform(wire::MobilePlatform(platform));
        request.set_version_start(versionStart);
        request.set_version_end(versionEnd);
        request.set_action(wire::UpdateCheckAction(action));
        return SendAsUser<google::protobuf::BoolValue>(method, request, std::move(token), &MapBool);
    }
};
std::shared_ptr<IUpdateCheckClient> MakeUpdateCheckClient() { return std::make_shared<GrpcUpdateCheckClient>(); }

// ---- Users

class GrpcUserClient final : public GrpcClient<IUserClient> {
public:
    GrpcUserClient() : GrpcClient("nakama.api.UserService") {}

    // Without a server the result is an empty id, not an error, so callers have to be ready for
    // that.
    std::string UserId() const override { return Server() ? Server()->UserId() : ""; }

    Task<UserClientAttributes> GetUserClientAttributesAsync(std::string userId, CancellationToken token) override {
        if (userId.empty()) return Refuse<UserClientAttributes>("User ID cannot be null or empty", "userId");
        wire::GetUserClientAttributesReq request;
        request.set_user_id(userId);
        return SendAsUser<wire::GetUserClientAttributesResp>(
            "GetUserClientAttributes", request, std::move(token), [](const wire::GetUserClientAttributesResp& answer) {
                // Starts without attributes. If the answer has none, they stay unset, which
                // differs from attributes that are present but name neither platform nor version.
                UserClientAttributes made{answer.user_id(), {}};
                if (!answer.has_client_attributes()) return made;
                const wire::ClientAttributes& known = answer.client_attributes();
                // Has to come before the assignments below, which write through the optional.
                made.attributes.emplace();
                // For a missing submessage protobuf returns a default one. Without this check, an
                // unknown platform would look like a known one last updated at time 0; the same
                // goes for the version.
                if (known.has_platform())
                    made.attributes->platform =
                        ClientPlatform{known.platform().platform(), known.platform().updated_unix()};
                if (known.has_version())
                    made.attributes->version = ClientVersion{known.version().version(), known.version().updated_unix()};
                return made;
            });
    }

    // Same rule for the id as above: an empty one fails at once and never reaches the server.
    Task<UserLastActiveTime> GetUserLastActiveTimeAsync(std::string userId, CancellationToken token) override {
        if (userId.empty()) return Refuse<UserLastActiveTime>("User ID cannot be null or empty", "userId");
        wire::GetUserLastActiveTimeReq request;
        request.set_user_id(userId);
        return SendAsUser<wire::GetUserLastActiveTimeResp>(
            "GetUserLastActiveTime", request, std::move(token), [](const wire::GetUserLastActiveTimeResp& answer) {
                return UserLastActiveTime{answer.user_id(), answer.last_active_time_unix()};
            });
    }
};
std::shared_ptr<IUserClient> MakeUserClient() { return std::make_shared<GrpcUserClient>(); }

// ---- Remote configuration

class GrpcOmbrelClient final : public GrpcClient<IOmbrelClient> {
public:
    GrpcOmbrelClient() : GrpcClient("nakama.api.Ombrel") {}

    // The id is checked before the JSON, so only the first missing one is named. Whether the text
    // is valid JSON is not checked here.
    Task<ConfigResponse> SetOmbrelConfigDebug(std::string id, std::string json, CancellationToken token) override {
        if (id.empty()) return Refuse<ConfigResponse>("Id cannot be null or empty", "id");
        if (json.empty()) return Refuse<ConfigResponse>("Json cannot be null or empty", "json");
        wire::SetOmbrelConfigReq request;
        request.set_config_id(id);
        request.set_config_json(json);
        return SendAsUser<wire::SetOmbrelConfigResp>(
            "SetOmbrelConfigDebug", request, std::move(token), &MapConfig<wire::SetOmbrelConfigResp>);
    }
    Task<ConfigResponse> GetOmbrelConfig(std::string id, std::string featureId, CancellationToken token) override {
        return Get("GetOmbrelConfig", id, featureId, std::move(token));
    }
    Task<ConfigResponse> GetOmbrelConfigWithFallback(
        std::string id, std::string featureId, CancellationToken token) override {
        return Get("GetOmbrelConfigWithFallback", id, featureId, std::move(token));
    }

private:
    // Setting and getting answer with different wire types, but both carry the id and the JSON.
    template <class Answer> static ConfigResponse MapConfig(const Answer& answer) {
        return {answer.config_id(), answer.config_json()};
    }
    // Serves the plain lookup and the one with a fallback. The request is the same for both, so
    // the difference lies wholly in the method name, and the server does the falling back. Both
    // ids are required; with both empty, the error names id.
    Task<ConfigResponse> Get(
        const char* method, const std::string& id, const std::string& featureId, CancellationToken token) const {
        if (id.empty()) return Refuse<ConfigResponse>("Id cannot be null or empty", "id");
        if (featureId.empty()) return Refuse<ConfigResponse>("FeatureId cannot be null or empty", "featureId");
        wire::GetOmbrelConfigReq request;
        request.set_config_id(id);
        request.set_feature_id(featureId);
        return SendAsUser<wire::GetOmbrelConfigResp>(
            method, request, std::move(token), &MapConfig<wire::GetOmbrelConfigResp>);
    }
};
std::shared_ptr<IOmbrelClient> MakeOmbrelClient() { return std::make_shared<GrpcOmbrelClient>(); }

}
