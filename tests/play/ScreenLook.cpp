/*
 * Records the look and place of the elements seen on the screen by path, and compares two such
 * records. After() takes several looks and marks what changes by itself, so that the comparisons
 * can pass over it. DifferenceFrom() also reads looks as times, to excuse what the passing of time
 * explains, and writes down what remains; HasChangedSince() stops at the first change and knows no
 * timers.
 */
#include "tests/play/ScreenLook.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "tests/play/TestGame.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <set>

ScreenLook::ScreenLook() {
    std::map<std::string, int> count;
    for (const SeenElement& seen : UiTest::AllSeen()) {
        // The numbers follow the order in which elements are seen, so if the first of three equal
        // paths goes, "#2" and "#3" become the bare path and "#2".
        const int number = ++count[seen.path];
        elements[number == 1 ? seen.path : Format("{0}#{1}", seen.path, number)] = {seen.look, seen.place};
    }
}

ScreenLook ScreenLook::After(TestGame& game, float seconds) {
    std::vector<ScreenLook> before;
    // With 2 seconds the looks fall at 0, 0.5, 1 and 1.5, and the final one at 2; each earlier
    // look is compared with the final one.
    for (int looks = 0; looks < 4; looks++) {
        before.emplace_back();
        game.Wait(seconds / 4);
    }
    ScreenLook now;
    for (const ScreenLook& then : before) {
        for (auto& [path, element] : now.elements) {
            const auto same = then.elements.find(path);
            now.isChanging |= same == then.elements.end();
            element.isRestless |= same == then.elements.end() || same->second.look != element.look;
            element.moves |= element.isRestless || same->second.place != element.place;
        }
        // What has gone by the end is entered as restless, so that a later comparison doesn't
        // report it if it comes back.
        for (const auto& [path, element] : then.elements)
            if (!now.elements.contains(path)) {
                now.elements[path] = {.isRestless = true, .moves = true};
                now.isChanging = true;
            }
    }
    return now;
}

// "2d 7h", "15m", "03:59", as seconds; below 0 for any other text.
static double SecondsIn(std::string_view text) {
    static constexpr std::pair<std::string_view, int> units[] = {{"d", 86400}, {"j", 86400}, {"T", 86400},
        {"日", 86400}, {"일", 86400}, {"h", 3600}, {"時間", 3600}, {"시간", 3600}, {"m", 60}, {"分", 60}, {"분", 60},
        {"s", 1}, {"秒", 1}, {"초", 1}};
    // Stays at -1 until a unit or a colon follows digits, so a plain "15" is no time. "2d 7h"
    // gives 172800 + 25200 = 198000.
    double seconds = -1, number = 0;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] >= '0' && text[i] <= '9') {
            number = number * 10 + (text[i] - '0');
            continue;
        }
        if (i == 0 || text[i - 1] < '0' || text[i - 1] > '9') continue;
        for (const auto& [name, length] : units)
            if (text.substr(i).starts_with(name)) seconds = std::max(seconds, 0.0) + number * length;
        // A colon turns all that was read so far into the next smaller unit: 3 becomes 180, and
        // the closing quote mark adds 59, which makes 239. Without that mark the last digits don't
        // count.
        if (text[i] == ':') seconds = (std::max(seconds, 0.0) + number) * 60;
        else if (text[i] == '"' && seconds > 0) seconds += number;          // the last of "03:59"
        number = 0;
    }
    return seconds;
}

static bool AreTimersAlike(const std::string& one, const std::string& other) {
    const double here = SecondsIn(one), there = SecondsIn(other);
    // "1d 11h" and "1d 10h" lie 3600 apart, within 3720, and are alike; below a day, "15m" and
    // "13m" lie 120 apart and are not.
    const double step = std::max(here, there) >= 86400 ? 3600 : 0;      // "1d 11h" tells no minutes
    return here >= 0 && there >= 0 && std::abs(here - there) < step + 120;
}

namespace {
// What time explains between two looks that lie less than two minutes apart.
class Elapsed {
public:
    void Compare(const std::string& path, const std::string& here, const std::string& there) {
        // The parent's path is kept, so that the excuse reaches the timer's neighbours and what
        // lies below them.
        const std::string place = path.substr(0, path.rfind('/'));
        const double longest = std::max(SecondsIn(here), SecondsIn(there));
        // A timer that has gone is compared with an empty text, which is no time. So it counts as
        // run out if it showed less than 120 seconds; one that showed five minutes excuses
        // nothing.
        if (AreTimersAlike(here, there)) ticked.insert(place);
        else if (longest >= 0 && longest < 120) ranOut.insert(place);
    }
    // A timer that ticked excuses only a shifted place; one that ran out excuses a changed look
    // too.
    bool ExplainsPlace(std::string_view path) const { return IsBeside(ticked, path) || ExplainsLook(path); }
    bool ExplainsLook(std::string_view path) const { return IsBeside(ranOut, path); }

private:
    static bool IsBeside(const std::set<std::string>& places, std::string_view path) {
        return std::ranges::any_of(places, [&](const std::string& place) { return path.starts_with(place); });
    }
    std::set<std::string> ticked, ranOut;       // where timers stand
};
}

// Cuts each popup path before its first "/Card": "Popups/Shop/Card/Title" gives "Popups/Shop".
// Where either look has none or several of these, no card is shared.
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
    Elapsed time;
    // Timers are gathered from all elements first, even outside `within`, because a neighbour may
    // come before its timer in the map.
    for (const auto& [path, element] : elements) {
        const auto same = other.elements.find(path);
        if (same == other.elements.end()) time.Compare(path, element.look, "");         // a timer that has gone
        else if (same->second.look != element.look) time.Compare(path, element.look, same->second.look);
    }
    const auto counts = [&](const std::string& path, const Element& element) {
        const bool isOfRivals = Contains(path, "/Players/List/");       // who score meanwhile
        return !element.isRestless && !isOfRivals && path.starts_with(within) && !time.ExplainsLook(path);
    };
    // In lists, coming, going and shifting are passed over, but an entry found in both looks must
    // still look the same.
    const auto isInList = [](std::string_view path) { return Contains(path, "/List/"); };    // it may be scrolled
    std::string text;
    for (const auto& [path, element] : elements) {
        if (!counts(path, element)) continue;
        const auto same = other.elements.find(path);
        if (same == other.elements.end()) {
            if (!isInList(path)) text += Format("\n  only here: {0}{1}", path, element.look);
            continue;
        }
        const Element& its = same->second;
        if (its.isRestless) continue;
        // Looks that differ only as timers go on to the test of the place. There a shift of up to
        // 3 passes: 2 across and 2 up is about 2.8, while 3 and 1 is about 3.2 and is reported.
        if (its.look != element.look && !AreTimersAlike(its.look, element.look))
            text += Format("\n  {0} is{1}, there{2}", path, element.look, its.look);
        else if (!isInList(path) && !time.ExplainsPlace(path) && !element.moves && !its.moves &&
                 glm::length(element.place - its.place) > 3)
            text += Format("\n  {0}{1} stands at {2:0} {3:0}, there at {4:0} {5:0}", path, element.look,
                element.place.x, element.place.y, its.place.x, its.place.y);
    }
    for (const auto& [path, element] : other.elements)
        if (counts(path, element) && !isInList(path) && !elements.contains(path))
            text += Format("\n  only there: {0}{1}", path, element.look);
    return text;
}

// Only the marks of the earlier look are heeded, so that one should come from After(), while this
// one may be of the moment. Places must match exactly, and a new element counts as a change at
// once.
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
        // A bare " button" isn't enough: some element whose path starts with the button's must
        // show more. A tick or ".current" on one of them settles it as no.
        isSeen |= element.look != " button";
        if (Contains(element.look, " check ") || Contains(element.look, ".current")) return false;
    }
    return isSeen && !Contains(button, "/Tabs");
}
