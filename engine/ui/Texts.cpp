#include "engine/ui/Texts.h"

#include "engine/async/MainThread.h"
#include "engine/async/Worker.h"
#include "engine/base/Content.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TextHash.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"

#include <algorithm>
#include <map>
#include <memory>
#include <unordered_map>

TYPE_TABLE(LocalizedText, Component, FIELD(table), FIELD(key), FIELD(fallback), FIELD(variable), FIELD(variableName),
    FIELD(onUpdate), METHOD(Refresh));

namespace {
template <class T> using ByText = std::unordered_map<std::string, T, TextHash, std::equal_to<>>;
using Table = ByText<std::string>;
using Tables = ByText<Table>;

struct TextState {
    std::string selected;
    std::shared_ptr<const Tables> tables;       // of the selected language; none while they load
    Table missedKeys;                           // in that language, by the fallback that was given instead
};
}
static constinit PerRun<TextState> state;
constinit PerRun<Event<>> Texts::onChanged;

// "text/de/UIs.shop.json" adds to the table "UIs". On any thread.
static std::shared_ptr<const Tables> ReadTables(const std::string& language) {
    auto tables = std::make_shared<Tables>();
    const std::string folder = "text/" + language;
    for (const std::string& path : Content::List(folder, ".json")) {
        std::string bytes;
        const size_t start = path.rfind('/') + 1;
        Table& table = (*tables)[path.substr(start, path.find('.', start) - start)];
        try {
            if (!Content::Read(path, bytes)) continue;
            const JsonValue json = JsonValue::Parse(bytes);
            for (const JsonMember& entry : json.Members()) table.insert_or_assign(entry.key, entry.value.AsText());
        } catch (const Exception& problem) {
            LogError("{0}: {1}", path, problem.what());
        }
    }
    return tables;
}

// Kept for the process; main thread only.
static std::map<std::string, std::shared_ptr<const Tables>>& Known() {
    static auto& known = *new std::map<std::string, std::shared_ptr<const Tables>>;
    return known;
}

static void Arrive(const std::string& language, std::shared_ptr<const Tables> tables) {
    Known()[language] = tables;
    if (state->selected != language || state->tables) return;          // another one was selected meanwhile
    state->tables = std::move(tables);
    Texts::onChanged->Raise();
}

const std::vector<std::string>& Texts::Languages() {
    static const std::vector<std::string> languages{"de", "en", "es", "fr", "ja", "ko"};
    return languages;
}

void Texts::Select(std::string_view language) {
    const std::vector<std::string>& all = Languages();
    if (std::find(all.begin(), all.end(), language) == all.end() || state->selected == language) return;
    state->selected = language;
    state->tables = nullptr;
    state->missedKeys.clear();
    if (const auto known = Known().find(state->selected); known != Known().end())
        return Arrive(known->first, known->second);
    Worker::Start([language = state->selected] {
        MainThread::Post([language, tables = ReadTables(language)] { Arrive(language, tables); });
    });
}

void Texts::FinishLoading() {
    if (!state->selected.empty() && !state->tables) Arrive(state->selected, ReadTables(state->selected));
}

const std::string& Texts::Selected() { return state->selected; }
bool Texts::IsReady() { return state->tables != nullptr; }
bool Texts::IsTableLoaded(std::string_view table) { return state->tables && state->tables->contains(table); }

std::string Texts::Find(std::string_view table, std::string_view key, std::string_view fallback) {
    if (state->tables)
        if (const auto entries = state->tables->find(table); entries != state->tables->end())
            if (const auto entry = entries->second.find(key); entry != entries->second.end() && !entry->second.empty())
                return entry->second;
    if (state->tables && !key.empty() && !fallback.empty() && !state->missedKeys.contains(fallback)) {
        state->missedKeys.emplace(fallback, std::string(table) + "/" + std::string(key));
        LogError("{0} has no text {1} in {2}", table, key, state->selected);
    }
    return std::string(fallback);
}

std::string Texts::KeyMissedFor(std::string_view fallback) {
    const auto missed = state->missedKeys.find(fallback);
    return missed == state->missedKeys.end() ? "" : missed->second;
}

// ---- texts that are bound to a label

void LocalizedText::OnWake() { Texts::onChanged->Add(this, &LocalizedText::Refresh); }
void LocalizedText::OnEnable() { Refresh(); }

void LocalizedText::SetKey(std::string_view newTable, std::string_view newKey) {
    table = newTable;
    key = newKey;
    fallback.clear();
    Refresh();
}

void LocalizedText::UpdateInteger(std::string_view name, int value) {
    if (name == variableName) SetVariable(value);
    else LogError("Text {0} of {1} has no variable {2}", key, table, name);
}

void LocalizedText::SetVariable(int value) {
    variable = value;
    Refresh();
}

void LocalizedText::Refresh() {
    Label* label = Get<Label>();
    if (fallback.empty()) fallback = key.empty() && label ? label->text : key;
    std::string text = Texts::Find(table, key, fallback);
    try {
        text = Replace(text, "{" + variableName + "}", "{0}");
        text = variable < 1000 ? Format(text, variable) : Format(text, ThousandsApart(variable));
    } catch (const Exception& problem) {
        LogWarning("Text {0} of {1} in {2}: {3}", key, table, Texts::Selected(), problem.what());
        text = fallback;
    }
    onUpdate(text);
    if (label) label->SetText(text);
}
