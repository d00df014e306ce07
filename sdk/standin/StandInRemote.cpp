#include "sdk/standin/StandInRemote.h"

#include "engine/async/Task.h"
#include "engine/base/Content.h"
#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/Files.h"
#include "sdk/LogCategory.h"

static std::string& ChosenFile() {
    static std::string file = "everything_on";
    return file;
}
void StandInRemote::Choose(std::string file) { ChosenFile() = std::move(file); }
const std::string& StandInRemote::Chosen() { return ChosenFile(); }

StandInRemote::StandInRemote() {
    std::string text;
    if (!Content::Read("remote/" + Chosen() + ".json", text) && !Files::Read(Chosen(), text)) {
        CoreLogger::Core().Error("There is no remote configuration " + Chosen());
        return;
    }
    try {
        const JsonValue file = JsonValue::ParseContent(text);
        for (const JsonMember& member : file.Members()) {
            if (member.value.IsObject() || member.value.IsList()) items[member.key] = member.value.ToText();
            else if (member.key == "offline") saysOffline = member.value.AsBool();
            else CoreLogger::Core().Error("Remote configuration " + Chosen() + ": " + member.key + " is no record");
        }
    } catch (const FormatException& error) {
        CoreLogger::Core().Error("Remote configuration " + Chosen() + ": " + error.what());
    }
}

Task<std::map<std::string, std::string>> StandInRemote::Fetch() {
    std::map<std::string, std::string> answer = items;
    if (tellsTime)
        answer.emplace(
            "RemoteMavrinServerTime", "{\"serverTimeUnix\":" + std::to_string(DateTime::UtcNow().UnixSeconds()) + "}");
    const bool canAnswer = isReachable;
    auto moment = Delay(answerSeconds);
    co_await moment;
    if (!canAnswer) throw IOException("There is no network.");
    co_return answer;
}
