#include "tests/play/Ledger.h"

#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/cloud_save/LocalEconomy.h"
#include "app/services/cloud_save/ZubrikEconomyCoordinator.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/DateTime.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Run.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/PlayerChanges.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelManager.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include "sdk/Dravik.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "tests/play/PlayWords.h"
#include <array>
#include <limits>
#include <set>

namespace {
// Coins, then boosters by their place in the bar, then minutes of endless lives.
enum Item { Coins, Booster1, Booster2, Booster3, Booster4, Minutes, ItemCount };
constexpr const char* names[ItemCount] = {
    "coins", "booster 1", "booster 2", "booster 3", "booster 4", "minutes of endless lives"};
using Amounts = std::array<int64_t, ItemCount>;

struct Books {
    bool isOpen = false;
    Amounts owed{};                             // what the player began with, and all that was told since
    int64_t minutesGiven = 0, endlessUntil = 0;
    std::vector<std::string> entries;
    std::map<std::string, int> rewards;         // each must come once
    std::string problems;                       // those that can't be seen later
    std::string product;                        // placement of the purchase that is being reported
    int64_t purchases = 0;                      // delivered ones, by the reports
    bool wasAway = false;                       // another device was played since, so the account may be ahead
    Amounts gained{}, spent{};                  // told since the account was last asked; spent is negative
    Ref<LevelManager> ended, reported;  // the attempt at a level whose end events and analytics have heard of
};
std::map<std::string, Books> allBooks;  // by save folder

Books& Mine() { return allBooks[Run::Current()->Options().saveFolder]; }

// What an account's record can hold: what a device had when the server confirmed it, or anything that came after.
struct Account {
    Amounts least{}, most{};
    bool wasOpen = false;                       // else its first record was sent, but no device has heard of it yet
};
std::map<std::string, Account> accounts;  // by user
bool isClosed = false;

void Enter(Item item, int64_t amount, const std::string& what) {
    Books& books = Mine();
    books.owed[item] = std::min<int64_t>(books.owed[item] + amount, std::numeric_limits<int>::max());  // none has more
    (amount > 0 ? books.gained : books.spent)[item] += amount;
    books.entries.push_back(Format("{0}  {1}{2} {3}  {4}", DateTime::UtcNow().ToText("MM-dd HH:mm:ss"),
        amount > 0 ? "+" : "", int(amount), names[item], what));
}

// ---- what analytics hear

Item ItemNamed(std::string_view name) {
    if (name == "coin" || name == "coins") return Coins;
    if (name == "infinite_lives" || name == "extra_life") return Minutes;
    constexpr std::pair<std::string_view, Item> boosters[] = {{"booster_extra_slot", Booster1},
        {"booster_move_blocked", Booster2}, {"booster_picker", Booster2}, {"booster_fill_a_bucket", Booster3}};
    for (const auto& [known, item] : boosters)
        if (name == known) return item;
    if (name.starts_with("booster") && name.back() >= '1' && name.back() <= '4')
        return Item(Booster1 + name.back() - '1');
    return ItemCount;  // hearts, no ads
}

int64_t Units(const JsonValue& data) {
    return int64_t(data["nb_units"].AsDouble()) * (data["transaction_type"].AsText() == "out" ? -1 : 1);
}

// These report some rewards only as their own, the others as a transaction too.
bool IsToldOnce(const std::string& event, Item item) {
    return item == Minutes || event == "collection_bar" || event == "daily_bonus" ||
           (event == "glimra_rush" && item != Coins);
}

void HearEventReward(const JsonValue& context) {
    const std::string event = context["name"].AsText();
    const Item item = ItemNamed(context["item_name"].AsText());
    if (item == ItemCount) return;
    if (IsToldOnce(event, item)) Enter(item, Units(context), event);
    if (event == "weekly_missions")
        return;  // several missions pay the same, and a chest reports the highest one reached

    std::string id = event;
    for (const char* key :
        {"run_id", "participation_count", "stage_number", "milestone_level", "reward_track_type", "item_name"})
        if (const JsonValue* value = context.Find(key)) id += " " + value->ToText();
    if (event == "daily_bonus") id += DateTime::UtcNow().ToText(" yyyy-MM-dd");
    Books& books = Mine();
    if (++books.rewards[id] == 2) books.problems += "\npaid twice: " + id;
}

int MinutesOf(const ProductCatalogue::Entry& product) {
    const auto reward = IAPManager::Instance->GetOfferVisualSnapshot(product.id);
    const auto usual = reward ? reward : IAPManager::Instance->GetProductReward(product.id);
    return usual ? std::max(usual->lifeMinute, 0) : 0;
}

// Endless lives come with a product, and only its coins and boosters are reported: it is known by their placement.
void HearPurchase() {
    Mine().purchases++;
    const std::string placement = std::exchange(Mine().product, "");
    for (const ProductCatalogue::Entry& product : ProductCatalogue::All())
        if (EnumName(product.placement) == (placement.empty() ? "happyhour_zubrik" : placement)) {
            if (const int minutes = MinutesOf(product)) Enter(Minutes, minutes, product.id);
            return;
        }
}

// A step's boosters and lives have no report but that of the step.
void HearEndlessStep(const JsonValue& context) {
    Mine().product.clear();  // its coins named one, but no report of a purchase follows
    const EndlessOfferEventState* event = EndlessOfferStateStore::Peek();
    const auto step = size_t(context["step_number"].AsInt() - 1);
    if (!event || step >= event->definition.steps.size()) return;
    const EndlessOfferReward& reward = event->definition.steps[step].reward;
    const int amounts[] = {reward.extraSlot, reward.moveBlockedBucket, reward.fillABucket};
    for (int place = 0; place < 3; place++)
        if (amounts[place]) Enter(Item(Booster1 + place), amounts[place], "endless offer");
    if (reward.infiniteLifeMinutes) Enter(Minutes, reward.infiniteLifeMinutes, "endless offer");
}

// An attempt at a level ends once, whatever comes together.
void EndAttempt(Ref<LevelManager>& known, const char* who) {
    const Ref<LevelManager> attempt = *LevelManager::instance;
    if (attempt && known == attempt) Mine().problems += Format("\n{0} heard twice of a level's end", who);
    known = attempt;
}
void OnLevelComplete(bool) { EndAttempt(Mine().ended, "events"); }

void Hear(const AnalyticsEvent& event) {
    if (event.name == "game_finish") EndAttempt(Mine().reported, "analytics");
    else if (event.name == "item_transaction") {
        const Item item = ItemNamed(event.data["item_name"].AsText());
        const std::string placement = event.data["placement"].AsText();
        if (item != ItemCount) Enter(item, Units(event.data), placement);
        const bool isAfterwards = placement == "noadspopup_zubrik" && item != ItemCount;  // its purchase is told first
        if (event.data["currency_used"].AsText() == "iap" && !isAfterwards) Mine().product = placement;
    } else if (event.name == "live_ops_itemtransaction") HearEventReward(event.context);
    else if (event.name == "Endless_Step_Claimed") HearEndlessStep(event.context);
    else if (event.type.starts_with("purchase_")) HearPurchase();
}

// ---- what the player has

int64_t DeliveredPurchases() {
    return std::ssize(Split(Preferences::GetText("IAPManager_RewardedTransactionIds"), "|", true));
}

// Before the game has read it: where the preferences were lost or damaged, the backup counts.
int64_t StoredMoney() {
    PreferenceFile& backup = Preferences::Backup();
    const int money = Preferences::GetInt(DataManager::MONEY_DATA, -1);
    const bool isOldState = backup.GetInt(DataManager::LEVEL_DATA) > Preferences::GetInt(DataManager::LEVEL_DATA, 1);
    return std::max({money, money < 0 || isOldState ? backup.GetInt(DataManager::MONEY_DATA) : 0, 0});
}

// What the next start will find.
Amounts Saved() {
    constexpr const char* keys[] = {
        "ExtraSlotCount", "MoveBlockedBucketCount", "FillABucketCount", "ShuffleBoosterCount"};
    Amounts saved{StoredMoney()};
    for (size_t place = 0; place < 4; place++) saved[Booster1 + place] = std::max(Preferences::GetInt(keys[place]), 0);
    if (const auto lost = VroskTemplate::NakamaIntegration::LocalEconomy::FindLost()) {
        const auto& economy = lost->held.economy;
        saved = {economy.coins, economy.extraSlot, economy.moveBlockedBucket, economy.fillABucket, economy.shuffle};
    }
    saved[Minutes] = Mine().minutesGiven;
    return saved;
}

Amounts Owned() {
    Amounts owned = Saved();
    if (DataManager::instance) owned[Coins] = DataManager::instance->money;
    for (int place = 0; place < 4 && BoosterManager::instance; place++)
        owned[size_t(Booster1 + place)] = BoosterManager::instance->GetStoredBoosterCount(place);
    return owned;
}

std::string Differences(const Amounts& owned, const Amounts& owed) {
    std::string text;
    for (size_t item = 0; item < ItemCount; item++)
        if (owned[item] != owed[item])
            text += Format("\n{0} {1} instead of {2}", int(owned[item]), names[item], int(owed[item]));
    return text;
}

// Of the fourth booster only the price is reported.
void OnBoostersChanged() {
    const Books& books = Mine();
    const bool isPaidInLevel = !books.entries.empty() && books.entries.back().ends_with("coins  in_game");
    if (isPaidInLevel && BoosterManager::instance->GetStoredBoosterCount(3) == books.owed[Booster4] + 1)
        Enter(Booster4, 1, "bought");
}

// The end of endless lives moves on by what is given.
void OnPlayerChanged(PlayerValue value, int, int) {
    if (value == PlayerValue::Boosters) return OnBoostersChanged();
    if (value != PlayerValue::InfiniteLives || !LifeSystem::Instance) return;
    Books& books = Mine();
    const int64_t now = DateTime::UtcNow().UnixSeconds(), until = now + LifeSystem::Instance->RestOfTime();
    books.minutesGiven += std::max<int64_t>(until - std::max(now, books.endlessUntil), 0) / 60;
    books.endlessUntil = until;
}

// ---- from start to start

// Then the run only waits for its save, and the books wait, too.
bool IsSaveUnread() {
    return Preferences::File().IsUnread() || (Preferences::File().IsEmpty() && Preferences::Backup().IsUnread());
}

// What was saved before the last run ended, or was killed, is all there.
StartupHook open(StartupPhase::Earliest, -1000, "the ledger opens", [] {
    if (IsSaveUnread()) return;
    const std::string& folder = Run::Current()->Options().saveFolder;
    for (auto& [other, books] : allBooks) books.wasAway |= other != folder;
    Books& books = Mine();
    if (books.isOpen)
        if (const std::string lost = Differences(Owned(), books.owed); !lost.empty())
            books.problems += "\nafter a restart:" + lost;
    books.owed = Owned();
});

// What a test has prepared is a gift.
StartupHook listen(StartupPhase::Earliest, -998, "the ledger listens", [] {
    if (IsSaveUnread()) return;
    Books& books = Mine();
    books.owed = Owned();
    if (!books.isOpen) {
        books.gained = books.owed;  // a save from before the cloud save goes on top of the account's record
        books.wasAway = allBooks.size() > 1;
        books.purchases = DeliveredPurchases();
        int64_t until = 0;
        if (TryParseInt(Preferences::GetText(LifeSystem::EndlessLivesKey), until)) books.endlessUntil = until;
    }
    books.isOpen = true;
    Dravik::AnalyticsEvents().Add(&Hear);
    PlayerChanges::onChanged->Add(&OnPlayerChanged);
    BusSystem::OnLevelComplete->Add(&OnLevelComplete);
});

// ---- the online account

// Its record has replaced what this device had, and what was gained and spent here meanwhile may come on top.
void TakeOver(const Account& account) {
    Books& books = Mine();
    const Amounts owned = Owned();
    if (!Differences(owned, books.owed).empty())
        for (size_t item = 0; item < Minutes; item++)
            if (owned[item] < account.least[item] + books.spent[item] ||
                owned[item] > account.most[item] + books.gained[item])
                books.problems += Format("\nfrom the account {0} {1}, though it had {2}", int(owned[item]), names[item],
                    int(account.least[item]));
    books.owed = owned;
}

FrameStep follow(FramePhase::LastRemoval, 1000, "the ledger follows the account", [] {
    if (Preferences::IsSaveOutOfReach()) return;
    using VroskTemplate::NakamaIntegration::ZubrikEconomyCoordinator;
    Books& books = Mine();
    if (LifeSystem::Instance)
        books.endlessUntil = DateTime::UtcNow().UnixSeconds() + LifeSystem::Instance->RestOfTime();
    const ZubrikEconomyCoordinator& economy = ZubrikEconomyCoordinator::Get();
    if (!economy.Owner()) return;
    const std::string& user = economy.Owner()->userId;
    const bool isKnown = accounts.contains(user), isOpen = economy.CanMutateEconomy();
    if (!isOpen && isKnown && accounts[user].wasOpen) return;
    if (books.wasAway && isKnown && isOpen) TakeOver(accounts[user]);
    if (economy.HasConfirmedBackup()) books.wasAway = false;  // until then the record may still come
    Account& account = accounts[user];
    if (economy.HasConfirmedBackup()) {
        account = {books.owed, books.owed, true};
        books.gained = books.spent = {};
    }
    account.wasOpen |= isOpen;
    for (size_t item = 0; item < ItemCount; item++) {
        account.least[item] = std::min(account.least[item], books.owed[item]);
        account.most[item] = std::max(account.most[item], books.owed[item]);
    }
});
}

// ---- for plays

std::string Ledger::Entries(int count) {
    const std::vector<std::string>& all = Mine().entries;
    return Join(std::vector<std::string>(all.end() - std::min<ptrdiff_t>(std::ssize(all), count), all.end()), "\n");
}

std::string Ledger::Problems() {
    if (isClosed || Preferences::IsSaveOutOfReach()) return "balanced";
    std::string problems = Mine().problems + Differences(Owned(), Mine().owed);
    if (Mine().purchases > DeliveredPurchases()) problems += "\na purchase was delivered twice";
    return problems.empty() ? "balanced" : problems.substr(1) + "\nthe last reports:\n" + Entries(12);
}

void Ledger::Expect() {
    if (const std::string problems = Problems(); problems != "balanced") throw WrongBalance(problems);
}

void Ledger::StartAnew() {
    if (!Run::Current()) return;
    Books& books = Mine();
    books.owed = Owned();
    books.isOpen &= Saved() == books.owed;  // else "set" has changed what the next start finds
    books.rewards.clear();
    books.problems.clear();
}
void Ledger::Close() { isClosed = true; }
void Ledger::Forget() {
    allBooks.clear();
    accounts.clear();
    isClosed = false;
}

PLAY_CONDITION(ledger, "# \"balanced\", or which coins and boosters nobody has reported") { return Ledger::Problems(); }
