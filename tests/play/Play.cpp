/*
 * Plays a script against one game and turns what goes wrong into reported lines. Each line passes
 * through PlayWords to DoWords. An unmet expectation is reported and the play goes on, while
 * another exception ends it. Logged errors are followed beside this, by how long the game's error
 * text has grown after each line.
 */
#include "tests/play/Play.h"

#include "engine/base/Text.h"
#include "engine/platform/Files.h"
#include "tests/play/Ledger.h"
#include "tests/play/PlayWords.h"

bool RunPlay(const std::string& file, const Callback<void(const std::string&)>& report) {
    std::string text;
    try {
        if (!Files::Read(file, text)) throw IOException("There is no play " + file);
    } catch (const Exception& problem) {
        report(problem.Message());
        return false;
    }
    if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);  // some editors begin a file so
    const size_t slash = file.rfind('/');
    const std::string folder = slash == file.npos ? "." : file.substr(0, slash);
    TestGame game;
    bool allCameTrue = true;
    int number = 0;
    size_t errorsBefore = 0;
    std::string unasked;                        // the first line that logged an error, and the error
    for (const std::string& line : Split(text, "\n")) {
        number++;
        const auto fail = [&](const std::string& problem) {
            report(Format("{0}:{1}: {2}: {3}", file, number, Trim(line), problem));
            allCameTrue = false;
        };
        try {
            PlayWords words(line, folder);
            DoWords(game, words);
            if (game.IsRunning()) Ledger::Expect();
        } catch (const UnmetExpectation& unmet) {
            fail(unmet.Message());
        } catch (const PlayFailure& failure) {
            fail(failure.Message());
            break;                              // what follows would build on it
        } catch (...) {
            fail(Describe(std::current_exception()));
            break;
        }
        // The error text is measured by length: if it grew from 10 to 30 characters, the part from
        // 10 on belongs to this line. Once the play has asked about the whole text, nothing is
        // held against it any more.
        const std::string errors = game.Errors();
        if (game.errorsAskedAbout == errors.size()) unasked.clear();
        else if (unasked.empty() && errors.size() > errorsBefore)
            unasked = Format("{0}:{1}: {2}: an error was logged, and the play doesn't ask about it: {3}", file, number,
                Trim(line), Trim(errors.substr(errorsBefore)));
        errorsBefore = errors.size();
    }
    // The game ends before the last look at its errors, because objects can still log while they
    // are destroyed.
    game.End();
    if (const std::string errors = game.Errors(); unasked.empty() && errors.size() > errorsBefore)
        unasked = Format("{0}: an error was logged as the game ended: {1}", file, Trim(errors.substr(errorsBefore)));
    // This waits until the end, as a later line may still ask about the error.
    if (!unasked.empty()) {
        report(unasked);
        allCameTrue = false;
    }
    return allCameTrue;
}
