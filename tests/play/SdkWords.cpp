// Words for what stands behind the publisher's SDK, and for its in-game debugger.
#include "engine/base/Content.h"
#include "engine/base/EnumName.h"
#include "engine/platform/Files.h"
#include "sdk/debugger/Debugger.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandInRemote.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/Ledger.h"
#include "tests/play/PlayWords.h"

// Which remote configuration the next start finds: a file, or a set of content/remote by its name.
PLAY_SETTING(remote, "FILE.json or NAME # the remote settings that the next line starts with") {
    PlayWords again = words;
    const std::string name = words.Text(), file = again.File();
    const bool isFile = Files::Exists(file);
    if (!isFile && !Content::Exists("remote/" + name + ".json"))
        throw WrongWords("there is neither such a file nor such a set in content/remote");
    StandInRemote::Choose(isFile ? file : name);
    game.End();
}

PLAY_WORD(offline, "# the network goes") { StandIns::SetOnline(false); }
PLAY_WORD(online, "# the network comes back") { StandIns::SetOnline(true); }

// What becomes of the next ad; "seen" puts all ads on the screen, where "CloseAd" ends them.
PLAY_WORD(ad,
    "seen | Watched | Closed | RewardedLate | Fails | Silent # what becomes of the next ad; seen: all come on the screen") {
    if (words.Accept("seen")) StandIns::Ads().isOnScreen = true;
    else if (!ParseEnum(words.Text(), StandIns::Ads().nextAnswer)) throw WrongWords("no ad does that");
}

static void ShowPage(const std::string& title) {
    if (!Debugger::Show(title)) throw PlayFailure("the debugger has no such page");
}

static std::vector<std::string> LabelsOf(const std::vector<std::unique_ptr<DebugWidget>>& widgets) {
    std::vector<std::string> labels;
    for (const auto& widget : widgets) {
        if (widget->kind != DebugWidget::Kind::Separator) labels.push_back(WithoutTags(widget->label));
        for (std::string& label : LabelsOf(widget->children)) labels.push_back(std::move(label));
    }
    return labels;
}

// Each widget once, on the page as the presses before have left it.
static void PressAll(TestGame& game, const std::string& title, const std::string& typed) {
    ShowPage(title);
    for (const std::string& label : LabelsOf(Debugger::Shown()->Widgets())) {
        ShowPage(title);
        DebugWidget* widget = Debugger::Shown()->Find(label);
        if (widget) widget->kind == DebugWidget::Kind::Input ? widget->Type(typed) : widget->Press();
        game.Frame();
        while (Debugger::ShownPopup()) Debugger::ClosePopup();
    }
    Debugger::Close();
    Ledger::StartAnew();                        // testers take what they need
}

// debug "Stand-ins/Ad: Closed" · debug "SDK/Buy" "coin1_zubrik" · debug show Zubrik · debug all Zubrik 3
PLAY_WORD(debug,
    "\"PAGE/LABEL\" [\"TEXT\"] | show \"PAGE\" | all \"PAGE\" [\"TEXT\"] | close # presses a line of the testers' pages, or types into it") {
    const std::string path = words.Text();
    if (path == "close") {
        Debugger::Close();
        return game.Frame();                    // until then its window takes the taps
    }
    if (path == "show") return ShowPage(words.Text());
    if (path == "all") {
        const std::string title = words.Text();
        return PressAll(game, title, words.IsAtEnd() ? "" : words.Text());
    }
    if (!(words.IsAtEnd() ? Debugger::Press(path) : Debugger::Type(path, words.Text())))
        throw PlayFailure("the debugger has no such line");
    Ledger::StartAnew();
}

PLAY_CONDITION(debug, "\"PAGE/LABEL\" # what a line of the testers' pages says") {
    std::string text;
    const std::string path = words.Text();
    if (Screen* screen = Debugger::Shown()) screen->RefreshWidgets();
    return Debugger::TextOf(path, text) ? text : "none";
}
