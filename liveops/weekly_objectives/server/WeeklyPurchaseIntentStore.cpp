/*
 * Keeps a small JSON list in the preferences from being lost: adding and removing both read the
 * whole list, change it in memory and write it back in one piece. The reader tells a missing list,
 * which counts as empty, from a damaged one, for which it returns none. Both writers stop at none
 * before they save, so the damaged text stays where it was.
 */
#include "liveops/weekly_objectives/server/WeeklyPurchaseIntentStore.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include <algorithm>

namespace {
struct IntentJournal {
    std::vector<WeeklyObjectives::WeeklyPurchaseIntent> intents;
};
}
RECORD_TABLE(WeeklyObjectives::WeeklyPurchaseIntent, FIELD(transactionKey), FIELD(productId), FIELD(environment),
    FIELD(userId), FIELD(instanceId));
RECORD_TABLE(IntentJournal, FIELD(intents));

namespace WeeklyObjectives {

using Store = WeeklyPurchaseIntentStore;

static std::optional<IntentJournal> LoadJournal() {
    if (!Preferences::HasKey(Store::StorageKey)) return IntentJournal();
    const std::string text = Preferences::GetText(Store::StorageKey);
    // The key exists here, so an empty text is damage and not a first start; taken for an empty
    // journal, it would be overwritten by the next save.
    if (text.empty()) {
        LogError("[WeeklyPurchaseIntentStore] Empty purchase intent journal was preserved.");
        return std::nullopt;
    }
    try {
        // Checked before the conversion, because a text such as {} would otherwise pass as a
        // journal without entries and be lost at the next save.
        if (!JsonValue::Parse(text)["intents"].IsList())
            throw InvalidOperationException("Saved Weekly purchase intent journal is invalid.");
        IntentJournal journal;
        FromJsonOverwrite(text, journal);
        // One entry with an empty field makes the whole journal unreadable; the good entries
        // beside it aren't used either.
        if (!std::ranges::all_of(journal.intents, &Store::IsValid))
            throw InvalidOperationException("Saved Weekly purchase intent journal contains an invalid entry.");
        return journal;
    } catch (const Exception& error) {
        LogError("[WeeklyPurchaseIntentStore] Purchase intent journal could not be read and was preserved: {0}",
            error.TypeName());
        return std::nullopt;
    }
}

static void SaveJournal(const IntentJournal& journal) {
    Preferences::SetText(Store::StorageKey, ToJson(journal));
    Preferences::Save();
}

bool Store::IsValid(const WeeklyPurchaseIntent& intent) {
    return !intent.transactionKey.empty() && !intent.productId.empty() && !intent.environment.empty() &&
           !intent.userId.empty() && !intent.instanceId.empty();
}

bool Store::HasSameScope(const WeeklyPurchaseIntent& a, const WeeklyPurchaseIntent& b) {
    return a.productId == b.productId && a.environment == b.environment && a.userId == b.userId &&
           a.instanceId == b.instanceId;
}

bool Store::TrySave(const WeeklyPurchaseIntent& intent) {
    std::optional<IntentJournal> journal = IsValid(intent) ? LoadJournal() : std::nullopt;
    if (!journal) return false;
    // A known key writes nothing: the answer is true if the other four fields match as well, and
    // false if the key already stands for a different purchase.
    for (const WeeklyPurchaseIntent& known : journal->intents)
        if (known.transactionKey == intent.transactionKey) return HasSameScope(known, intent);
    journal->intents.push_back(intent);
    SaveJournal(*journal);
    return true;
}

std::vector<WeeklyPurchaseIntent> Store::LoadAll() { return LoadJournal().value_or(IntentJournal()).intents; }

bool Store::Remove(const std::string& transactionKey) {
    std::optional<IntentJournal> journal = transactionKey.empty() ? std::nullopt : LoadJournal();
    if (!journal || std::erase_if(journal->intents,
                        [&](const auto& intent) { return intent.transactionKey == transactionKey; }) == 0)
        return false;
    SaveJournal(*journal);
    return true;
}

}
