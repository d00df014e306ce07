// Words for what stands behind the publisher's SDK, and for its in-game debugger.
#include "engine/platform/Files.h"
#include "sdk/debugger/Debugger.h"
#include "sdk/standin/StandInRemote.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/PlayWords.h"

// Which remote configuration the next start finds: a file, or a set of content/remote by its name.
PLAY_SETTING(remote, "FILE.json or NAME") {
    PlayWords again = words;
    const std::string name = words.Text(), file = again.File();
    StandInRemote::Choose(Files::Exists(file) ? file : name);
    game.End();
}

PLAY_WORD(offline, "") { StandIns::SetOnline(false); }
PLAY_WORD(online, "") { StandIns::SetOnline(true); }

// debug "Stand-ins/Ad: Closed" · debug "SDK/Buy" "coin1_zubrik"
PLAY_WORD(debug, "\"PAGE/LABEL\" [\"TEXT\"]") {
    const std::string path = words.Text();
    if (!(words.IsAtEnd() ? Debugger::Press(path) : Debugger::Type(path, words.Text())))
        throw PlayFailure("the debugger has no such line");
}

PLAY_CONDITION(debug, "\"PAGE/LABEL\"") {
    std::string text;
    const std::string path = words.Text();
    if (Screen* screen = Debugger::Shown()) screen->RefreshWidgets();
    return Debugger::TextOf(path, text) ? text : "none";
}
