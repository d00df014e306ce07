// The words that plays are written in. Each feature adds its own, in a .cpp of tests/play:
//
//     PLAY_WORD(tap, "ROW COLUMN") {
//         const int row = words.Int(), column = words.Int();
//         if (!TapCell(row, column)) throw PlayFailure("nothing can be tapped there");
//     }
//     PLAY_CONDITION(slot, "N") { return ColourOf(words.Int()); }
//
// A condition gives the present value of its subject: "slot 2 red" asks for one, "print slot 2" shows it,
// and "won", whose value is yes or no, needs no more words.
#pragma once
#include "tests/play/TestGame.h"
#include <concepts>

// Why a word couldn't do its work.
class PlayFailure : public Exception {
public:
    using Exception::Exception;
    const char* TypeName() const override { return "PlayFailure"; }
    void NameLine(std::string_view line) { message = std::string(line) + ": " + message; }
};
EXCEPTION_TYPE(WrongWords, PlayFailure)         // it was told the wrong way
EXCEPTION_TYPE(UnmetExpectation, PlayFailure)   // the play goes on after it, and fails in the end

// The words after the first one of a line, taken from left to right. Each throws when none is left, or a wrong one.
class PlayWords {
public:
    explicit PlayWords(std::string_view line, std::string folder = "");     // # starts a comment, "…" is one word
    std::string Text();
    int Int();
    int Count();                                // a whole number from 0 on
    uint64_t Seed();                            // a whole number of any length
    float Number();
    float Seconds();                            // a number from 0 on
    std::string File();                         // a path; relative ones start at the play's folder
    std::string Rest();                         // all that is left, joined by spaces
    bool Accept(std::string_view word);         // takes it when it comes next
    bool IsAtEnd() const { return next == words.size(); }
    bool NextIsQuoted() const { return !IsAtEnd() && words[next].isQuoted; }
    bool NextIsNumber() const;
    bool NextEndsWith(std::string_view ending) const;       // such as that of a file
    void ExpectEnd() const;
    PlayWords TakeUntil(std::string_view word); // those before its last appearance, or all; the word itself goes

private:
    struct Word {
        std::string text;
        bool isQuoted = false;
    };
    const Word& Take();
    std::vector<Word> words;
    std::string folder;
    size_t next = 0;
};

// What a condition tells about its subject.
struct PlayValue {
    PlayValue(bool isTrue) : text(isTrue ? "yes" : "no") {}
    template <class T>
        requires(std::integral<T> && !std::same_as<T, bool>)
    PlayValue(T number) : text(std::to_string(number)) {}
    PlayValue(float number) : text(NumberText(number)) {}
    PlayValue(std::string text) : text(std::move(text)) {}
    PlayValue(const char* text) : text(text) {}
    static PlayValue YesUnless(std::string hindrance) {
        PlayValue value(hindrance.empty());
        value.reason = std::move(hindrance);
        return value;
    }
    std::string text;
    std::string reason;                         // of a "no", for messages
};

enum class PlayStart : uint8_t { Before, Running };         // whether the game must run when the word does its work

// The usage of a word or condition: what may follow it, then "#" and what it does. ./play --words shows all of it,
// complaints only the first part.
std::string ArgumentsOf(std::string_view usage);

struct PlayWord {
    PlayWord(const char* name, const char* usage, PlayStart start, void (*act)(TestGame& game, PlayWords& words))
        : name(name), usage(usage), start(start), act(act), next(first) {
        first = this;
    }
    const char *name, *usage;
    PlayStart start;
    void (*act)(TestGame& game, PlayWords& words);
    PlayWord* next;
    static PlayWord* first;
};
struct PlayCondition {
    PlayCondition(const char* name, const char* usage, PlayValue (*ask)(TestGame& game, PlayWords& words))
        : name(name), usage(usage), ask(ask), next(first) {
        first = this;
    }
    const char *name, *usage;
    PlayValue (*ask)(TestGame& game, PlayWords& words);
    PlayCondition* next;
    static PlayCondition* first;
};

#define PLAY_WORD_THAT_NEEDS(name, usage, start)                                  \
    static void PlayWord_##name(TestGame& game, PlayWords& words);                \
    static const PlayWord playWord_##name(#name, usage, start, &PlayWord_##name); \
    static void PlayWord_##name([[maybe_unused]] TestGame& game, [[maybe_unused]] PlayWords& words)
#define PLAY_WORD(name, usage) PLAY_WORD_THAT_NEEDS(name, usage, PlayStart::Running)
// One that works before the game starts, too: it changes game.options, say.
#define PLAY_SETTING(name, usage) PLAY_WORD_THAT_NEEDS(name, usage, PlayStart::Before)
#define PLAY_CONDITION(name, usage)                                                       \
    static PlayValue PlayCondition_##name(TestGame& game, PlayWords& words);              \
    static const PlayCondition playCondition_##name(#name, usage, &PlayCondition_##name); \
    static PlayValue PlayCondition_##name([[maybe_unused]] TestGame& game, [[maybe_unused]] PlayWords& words)

// What the runner and words that hold a condition do with them.
void DoWords(TestGame& game, PlayWords& words);             // a whole line
PlayValue AskWords(TestGame& game, PlayWords& words);       // the subject of a condition
// Tells whether a condition holds, "not" included; value gets what its subject is.
bool IsTrue(TestGame& game, PlayWords& words, std::string* value = nullptr);
// The condition's subject may come meanwhile.
bool WaitUntilTrue(TestGame& game, const PlayWords& condition, float seconds, std::string* value = nullptr);
