#include "tests/play/LevelText.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/Json.h"
#include "engine/base/Text.h"
#include "game/board/buckets/Bucket.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"

// In the order of BallTypes.
static constexpr std::string_view letters = ".RBGYOPEILKNSUATCDVMJW?";

char LevelText::LetterOf(BallTypes color) { return letters[size_t(color)]; }
BallTypes LevelText::ColorOf(char letter) {
    const size_t place = letters.find(letter);
    return place == letters.npos || letter == '?' ? BallTypes::None : BallTypes(place);
}

namespace {
class LevelReader {
public:
    explicit LevelReader(LevelData& level) : level(level) {}

    void ReadLine(std::string_view line) {
        const size_t space = line.find(' ');
        const std::string_view word = line.substr(0, space);
        const std::string rest(space == line.npos ? "" : Trim(line.substr(space)));
        if (word.size() == 1) ReadRow(line);
        else if (word == "belt") ReadBelt(rest);
        else if (word == "right")
            level.rightConveyorPointsCount = ReadRuns(Split(rest, " ", true), level.rightTypeCreators);
        else if (word == "left")
            level.leftConveyorPointsCount = ReadRuns(Split(rest, " ", true), level.leftTypeCreators);
        else if (word == "bucket") ReadBucket(rest);
        else ReadField(word, JsonValue::ParseContent(rest));
    }

private:
    void ReadRow(std::string_view line) {
        int column = 0;
        for (const std::string& cell : Split(line, " ", true)) {
            const BallTypes color = cell.size() == 1 ? LevelText::ColorOf(cell[0]) : BallTypes::None;
            if (color == BallTypes::None && cell != ".") throw FormatException("\"" + cell + "\" is no colour");
            if (color != BallTypes::None) level.buckets.push_back({.row = row, .column = column, .color = color});
            column++;
        }
        row++;
    }

    void ReadBelt(const std::string& rest) {
        std::vector<std::string> words = Split(rest, " ", true);
        if (words.empty()) throw FormatException("a belt has a name");
        level.conveyorName = words.front();
        words.erase(words.begin());
        level.conveyorPointsCount = ReadRuns(words, level.typeCreators);
    }

    // "R20" or "*R20"; gives the number of all balls.
    static int ReadRuns(const std::vector<std::string>& words, std::vector<TypeCreator>& runs) {
        int total = 0;
        for (std::string_view word : words) {
            TypeCreator run{.isHidden = word[0] == '*'};
            if (run.isHidden) word.remove_prefix(1);
            run.BallTypes = word.empty() ? BallTypes::None : LevelText::ColorOf(word[0]);
            if (run.BallTypes == BallTypes::None || !TryParseInt(word.substr(1), run.ballCount))
                throw FormatException("\"" + std::string(word) + "\" is no run of balls");
            total += run.ballCount;
            runs.push_back(run);
        }
        return total;
    }

    void ReadBucket(const std::string& rest) {
        const std::vector<std::string> words = Split(rest, " ", true);
        int atRow = 0, atColumn = 0;
        const size_t brace = rest.find('{');
        if (words.size() < 3 || !TryParseInt(words[0], atRow) || !TryParseInt(words[1], atColumn) || brace == rest.npos)
            throw FormatException("a bucket has a row, a column and {…}");
        BucketData* bucket = nullptr;
        for (BucketData& each : level.buckets)
            if (each.row == atRow && each.column == atColumn) bucket = &each;
        if (!bucket) bucket = &level.buckets.emplace_back(BucketData{.row = atRow, .column = atColumn});
        ReadJson(JsonValue::ParseContent(rest.substr(brace)), *FindType(typeid(BucketData)), bucket, Strict());
    }

    void ReadField(std::string_view name, const JsonValue& value) {
        const MemberInfo* field = FindType(typeid(LevelData))->Find(name);
        if (!field) throw FormatException("\"" + std::string(name) + "\" is unknown");
        void* place = reinterpret_cast<char*>(&level) + field->offset;
        if (field->type->kind != ValueKind::List || value.IsList())
            return ReadJson(value, *field->type, place, Strict());
        const int count = field->type->count(place);        // one more record
        field->type->resize(place, count + 1);
        ReadJson(value, *field->type->element, field->type->at(place, count), Strict());
    }

    static JsonReading Strict() {
        return {.onProblem = [](std::string_view where, std::string_view problem) {
            throw FormatException(std::string(where) + ": " + std::string(problem));
        }};
    }

    LevelData& level;
    int row = 0;
};
}

void LevelText::Read(std::string_view text, LevelData& level) {
    LevelReader reader(level);
    int number = 0;
    for (const std::string& line : Split(text, "\n")) {
        number++;
        const std::string_view content = Trim(line);
        if (content.empty() || content[0] == '#') continue;
        try {
            reader.ReadLine(content);
        } catch (const FormatException& error) {
            throw FormatException(Format("line {0}: {1}", number, error.Message()));
        }
    }
}

std::string LevelText::Write(const LevelBase& board) {
    std::string text;
    for (int row = 0; row < board.RowCount(); row++) {
        for (int column = 0; column < board.ColumnCount(); column++) {
            const Grid* cell = board.GridAt(row, column);
            text += cell->bucket() ? LetterOf(cell->bucket()->ballType) : cell->isWall ? '#' : '.';
            text += column + 1 < board.ColumnCount() ? " " : "\n";
        }
    }
    return text;
}
