#include "tests/play/ScreenLook.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "tests/play/TestGame.h"
#include <cmath>
#include <glm/geometric.hpp>
#include <set>

ScreenLook::ScreenLook() {
    std::map<std::string, int> count;
    for (const SeenElement& seen : UiTest::AllSeen()) {
        const int number = ++count[seen.path];
        elements[number == 1 ? seen.path : Format("{0}#{1}", seen.path, number)] = {seen.look, seen.place};
    }
}

ScreenLook ScreenLook::After(TestGame& game, float seconds) {
    std::vector<ScreenLook> before;
    for (int looks = 0; looks < 4; looks++) {
        before.emplace_back();
        game.Wait(seconds / 4);
    }
    ScreenLook now;
    for (const ScreenLook& then : before) {
        for (auto& [path, element] : now.elements) {
            const auto same = then.elements.find(path);
            element.isRestless |= same == then.elements.end() || same->second.look != element.look;
            element.moves |= element.isRestless || same->second.place != element.place;
        }
        for (const auto& [path, element] : then.elements)
            if (!now.elements.contains(path)) now.elements[path] = {.isRestless = true, .moves = true};
    }
    return now;
}

// "2d 7h", "15m", "03:59", as seconds; below 0 for any other text.
static double SecondsIn(std::string_view text) {
    double seconds = 0, number = 0;
    bool isTimer = false, hasNumber = false;
    for (const char letter : text) {
        if (letter >= '0' && letter <= '9') {
            number = number * 10 + (letter - '0');
            hasNumber = true;
            continue;
        }
        const int unit = letter == 'd' ? 86400 : letter == 'h' ? 3600 : letter == 'm' ? 60 : letter == 's' ? 1 : 0;
        isTimer |= hasNumber && (unit || letter == ':');
        if (letter == ':') seconds = (seconds + number) * 60;
        else seconds += number * unit;
        if (letter == '"' && isTimer) seconds += number;    // the last of "03:59"
        number = 0;
        hasNumber = false;
    }
    return isTimer ? seconds : -1;
}

static bool AreTimersAlike(const std::string& one, const std::string& other) {
    const double here = SecondsIn(one), there = SecondsIn(other);
    return here >= 0 && there >= 0 && std::abs(here - there) < 120;
}

std::string ScreenLook::CardSharedWith(const ScreenLook& other) const {
    const auto cards = [](const ScreenLook& look) {
        std::set<std::string> all;
        for (const auto& [path, element] : look.elements)
            if (const size_t at = path.find("/Card"); at != path.npos && Contains(path, "Popups/"))
                all.insert(path.substr(0, at));
        return all;
    };
    const std::set<std::string> here = cards(*this), there = cards(other);
    return here.size() == 1 && here == there ? *here.begin() : "";
}

std::string ScreenLook::DifferenceFrom(const ScreenLook& other, std::string_view within) const {
    std::string text;
    // The player may have scrolled it.
    const auto isInList = [](std::string_view path) { return Contains(path, "/List/"); };
    const auto card = elements.find(std::string(within) + "/Card"),
               cardThere = other.elements.find(std::string(within) + "/Card");
    const Vector2 shift = within.empty() || card == elements.end() || cardThere == other.elements.end()
                              ? Vector2(0)
                              : cardThere->second.place - card->second.place;
    for (const auto& [path, element] : elements) {
        if (element.isRestless || !path.starts_with(within)) continue;
        const auto same = other.elements.find(path);
        if (same == other.elements.end())
            text += isInList(path) ? "" : Format("\n  only here: {0}{1}", path, element.look);
        else if (same->second.isRestless) continue;
        else if (same->second.look != element.look && !AreTimersAlike(same->second.look, element.look))
            text += Format("\n  {0} is{1}, there{2}", path, element.look, same->second.look);
        else if (!isInList(path) && !element.moves && !same->second.moves &&
                 glm::length(element.place + shift - same->second.place) > 3)
            text += Format("\n  {0}{1} stands at {2:0} {3:0}, there at {4:0} {5:0}", path, element.look,
                element.place.x, element.place.y, same->second.place.x, same->second.place.y);
    }
    for (const auto& [path, element] : other.elements)
        if (!element.isRestless && path.starts_with(within) && !isInList(path) && !elements.contains(path))
            text += Format("\n  only there: {0}{1}", path, element.look);
    return text;
}

bool ScreenLook::HasChangedSince(const ScreenLook& other) const {
    for (const auto& [path, element] : elements) {
        const auto before = other.elements.find(path);
        if (before == other.elements.end()) return true;
        if (!before->second.isRestless && before->second.look != element.look) return true;
        if (!before->second.moves && before->second.place != element.place) return true;
    }
    for (const auto& [path, element] : other.elements)
        if (!element.isRestless && !elements.contains(path)) return true;
    return false;
}

bool ScreenLook::Promises(std::string_view button) const {
    bool isSeen = false;
    for (const auto& [path, element] : elements) {
        if (!path.starts_with(button)) continue;
        isSeen |= element.look != " button";
        if (Contains(element.look, " check ") || Contains(element.look, ".current")) return false;
    }
    return isSeen && !Contains(button, "/Tabs");
}
