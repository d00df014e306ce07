/*
 * Turns a line of text into work on a TestGame. PlayWords splits the line and hands out its words
 * from left to right; Find looks up the first one among the registered words or conditions, whose
 * function takes the others. For a condition, Fits then reads what is left as the value wanted.
 * Wrong words throw WrongWords, and Use adds the usage to it on the way out.
 */
#include "tests/play/PlayWords.h"

#include "engine/base/Text.h"
#include <algorithm>
#include <cmath>

// The heads of both lists must be null before any static PlayWord or PlayCondition is constructed,
// and the order of constructors across source files isn't fixed. constinit makes sure of it; a
// head set later would drop the entries already linked.
constinit PlayWord* PlayWord::first = nullptr;
constinit PlayCondition* PlayCondition::first = nullptr;

// ---- the words of a line

PlayWords::PlayWords(std::string_view line, std::string newFolder) : folder(std::move(newFolder)) {
    for (size_t at = 0; at < line.size();) {
        // This is asked only where a word could start, so a # inside a word, as in a#b, belongs to
        // it.
        if (line[at] == '#') return;
        if (line[at] == ' ' || line[at] == '\t' || line[at] == '\r') {
            at++;
            continue;
        }
        Word& word = words.emplace_back();
        word.isQuoted = line[at] == '"';
        if (!word.isQuoted)
            while (at < line.size() && line[at] != ' ' && line[at] != '\t' && line[at] != '\r') word.text += line[at++];
        else {
            for (at++; at < line.size() && line[at] != '"'; at++) {
                // A backslash and n make a line break; before another character the backslash goes
                // and the character stays, so an escaped quote doesn't end the word.
                if (line[at] == '\\' && at + 1 < line.size()) word.text += line[++at] == 'n' ? '\n' : line[at];
                else word.text += line[at];
            }
            if (at == line.size()) throw WrongWords("a \" is missing");
            at++;
        }
    }
}

const PlayWords::Word& PlayWords::Take() {
    if (IsAtEnd()) throw WrongWords("more words are needed");
    return words[next++];
}
std::string PlayWords::Text() { return Take().text; }

int PlayWords::Int() {
    int number = 0;
    if (const std::string word = Text(); !TryParseInt(word, number))
        throw WrongWords("\"" + word + "\" should be a whole number");
    return number;
}
int PlayWords::Count() {
    const int number = Int();
    if (number < 0) throw WrongWords(std::to_string(number) + " is too few");
    return number;
}
float PlayWords::Number() {
    float number = 0;
    // The check for finite numbers also keeps "nan" out of Seconds, where a comparison with 0
    // would let it pass.
    if (const std::string word = Text(); !TryParseNumber(word, number) || !std::isfinite(number))
        throw WrongWords("\"" + word + "\" should be a number");
    return number;
}
float PlayWords::Seconds() {
    const float seconds = Number();
    if (seconds < 0) throw WrongWords("time doesn't run backwards");
    return seconds;
}
uint64_t PlayWords::Seed() {
    // The comparison counts as 0 or 1, so just a sign is cut off. An empty word is turned away
    // below, before its first character is looked at.
    const std::string word = Text(), digits = word.substr(word.starts_with('-') || word.starts_with('+'));
    if (digits.empty() || digits.find_first_not_of("0123456789") != digits.npos)
        throw WrongWords("\"" + word + "\" should be a whole number");
    uint64_t seed = 0;
    // Unsigned numbers wrap around at 2^64, so any length will do: 18446744073709551617 gives 1.
    for (const char digit : digits) seed = seed * 10 + uint64_t(digit - '0');
    if (word[0] == '-') seed = -seed;
    constexpr uint64_t zero = 1'000'000'000'000'000'000;    // 0 itself would play another game each time
    return seed ? seed : zero;
}
bool PlayWords::NextEndsWith(std::string_view ending) const { return !IsAtEnd() && words[next].text.ends_with(ending); }
bool PlayWords::NextIsNumber() const {
    float number = 0;
    return !IsAtEnd() && TryParseNumber(words[next].text, number);
}

std::string PlayWords::File() {
    const std::string path = Text();
    return path.starts_with('/') || folder.empty() ? path : folder + "/" + path;
}

std::string PlayWords::Rest() {
    std::string text;
    while (!IsAtEnd()) text += (text.empty() ? "" : " ") + Text();
    return text;
}

bool PlayWords::Accept(std::string_view word) {
    // A word in quotes is never a keyword, so a play can still ask for the text "not" or "=".
    if (IsAtEnd() || words[next].isQuoted || words[next].text != word) return false;
    next++;
    return true;
}

void PlayWords::ExpectEnd() const {
    if (!IsAtEnd()) throw WrongWords("\"" + words[next].text + "\" is one word too many");
}

PlayWords PlayWords::TakeUntil(std::string_view word) {
    PlayWords part("");
    part.folder = folder;
    // Searches from the end, so the word may also appear in the part before. In "until seconds >=
    // 3 within 1.1" next is 1 and end stops at 5: the part gets words 1 to 3, and next becomes 5,
    // at "1.1".
    size_t end = words.size();
    while (end > next && (words[end - 1].isQuoted || words[end - 1].text != word)) end--;
    const bool wasFound = end > next;
    // One past the size makes up for the one taken off below, so the part gets all that is left.
    if (!wasFound) end = words.size() + 1;
    part.words.assign(words.begin() + ptrdiff_t(next), words.begin() + ptrdiff_t(end - 1));
    next = wasFound ? end : words.size();
    return part;
}

// ---- doing what they say

template <class Entry> static const Entry& Find(std::string_view name, const char* kind) {
    for (const Entry* entry = Entry::first; entry; entry = entry->next)
        if (entry->name == name) return *entry;
    std::vector<std::string> known;
    for (const Entry* entry = Entry::first; entry; entry = entry->next) known.push_back(entry->name);
    // The list is in the order in which the entries were constructed, which means nothing to a
    // reader.
    std::sort(known.begin(), known.end());
    throw WrongWords("there is no " + std::string(kind) + " \"" + std::string(name) + "\", only " + Join(known, ", "));
}

std::string ArgumentsOf(std::string_view usage) { return std::string(Trim(usage.substr(0, usage.find('#')))); }

// Adds how a word is used to what it complains about.
template <class Entry, class Work> static auto Use(const Entry& entry, PlayWords& words, Work work) {
    try {
        // Only WrongWords gets the usage, as in "(wait SECONDS)". Another PlayFailure passes
        // unchanged, because the words were right and the work failed.
        return work(words);
    } catch (const WrongWords& wrong) {
        const std::string arguments = ArgumentsOf(entry.usage);
        throw PlayFailure(wrong.Message() + " (" + entry.name + (arguments.empty() ? "" : " ") + arguments + ")");
    }
}

void DoWords(TestGame& game, PlayWords& words) {
    // Empty lines and those with just a comment end here.
    if (words.IsAtEnd()) return;
    const PlayWord& word = Find<PlayWord>(words.Text(), "word");
    if (word.start == PlayStart::Running) game.Start();
    Use(word, words, [&](PlayWords& left) {
        word.act(game, left);
        // Inside Use, so that a surplus word is answered with the usage too.
        left.ExpectEnd();
    });
}

PlayValue AskWords(TestGame& game, PlayWords& words) {
    const PlayCondition& condition = Find<PlayCondition>(words.Text(), "condition");
    game.Start();
    // Words may be left over here, unlike in DoWords: they say what the value should be, and
    // IsTrue reads them.
    return Use(condition, words, [&](PlayWords& left) { return condition.ask(game, left); });
}

static bool Compares(const std::string& value, std::string_view sign, const std::string& limit) {
    double a = 0, b = 0;
    if (!TryParseNumber(value, a) || !TryParseNumber(limit, b))
        throw WrongWords("only numbers can be compared, not \"" + value + "\" and \"" + limit + "\"");
    return sign == "<" ? a < b : sign == "<=" ? a <= b : sign == ">" ? a > b : a >= b;
}

// The rest of a condition, after the subject: what its value should be.
static bool Fits(const std::string& value, PlayWords& words) {
    if (words.IsAtEnd()) {
        if (value != "yes" && value != "no") throw WrongWords("say what it should be; it is " + value);
        return value == "yes";
    }
    // Accept compares whole words, so "<" can't take the start of "<=" and the order doesn't
    // matter.
    for (std::string_view sign : {"<", "<=", ">", ">="})
        if (words.Accept(sign)) return Compares(value, sign, words.Text());
    words.Accept("=");
    // A quoted value is one word and must match exactly. Without quotes all the remaining words
    // are the value, and numbers written differently, such as 1.0 and 1, are equal.
    if (words.NextIsQuoted()) return value == words.Text();
    double a = 0, b = 0;
    const std::string wanted = words.Rest();
    return EqualsIgnoringCase(value, wanted) || (TryParseNumber(value, a) && TryParseNumber(wanted, b) && a == b);
}

bool IsTrue(TestGame& game, PlayWords& words, std::string* value) {
    const bool wanted = !words.Accept("not");
    const PlayValue found = AskWords(game, words);
    // Set before Fits, which may throw, so that the caller has the value either way.
    if (value) *value = found.reason.empty() ? found.text : found.text + ": " + found.reason;
    const bool fits = Fits(found.text, words);
    words.ExpectEnd();
    return fits == wanted;
}

bool WaitUntilTrue(TestGame& game, const PlayWords& condition, float seconds, std::string* value) {
    std::exception_ptr failure;
    const bool cameTrue = game.RunUntil(
        [&] {
            // Reading uses the words up, so each try needs a fresh copy.
            PlayWords words = condition;
            // Only the failure of the latest try counts. A subject that is missing at first may
            // appear later, and if it is still missing when time runs out, the failure is thrown
            // instead of a plain false.
            failure = nullptr;
            try {
                return IsTrue(game, words, value);
            } catch (const PlayFailure&) {
                failure = std::current_exception();
            }
            return false;
        },
        seconds);
    if (failure) std::rethrow_exception(failure);
    return cameTrue;
}

void TestGame::Do(std::string_view line) {
    try {
        PlayWords words(line);
        DoWords(*this, words);
    } catch (PlayFailure& failure) {
        // The message is changed in the exception itself and "throw" passes on the same object, so
        // its type survives. This handler must stand before the one for Exception, from which
        // PlayFailure derives.
        failure.NameLine(line);
        throw;
    } catch (const Exception&) {
        throw Exception(std::string(line) + ": " + Describe(std::current_exception()), std::current_exception());
    }
}
PlayAnswer TestGame::Is(std::string_view condition) {
    PlayWords words(condition);
    PlayAnswer answer;
    answer.isTrue = IsTrue(*this, words, &answer.found);
    return answer;
}
PlayAnswer TestGame::RunUntil(std::string_view condition, float seconds) {
    PlayAnswer answer;
    answer.isTrue = WaitUntilTrue(*this, PlayWords(condition), seconds, &answer.found);
    return answer;
}
std::string TestGame::Print(std::string_view subject) {
    PlayWords words(subject);
    return AskWords(*this, words).text;
}
