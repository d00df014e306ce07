// What all events share, as it stands in the menu.
#include "app/menu/MainMenu.h"
#include "app/startup/InitializeManager.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiTest.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/ui/EventButton.h"
#include "liveops/foundation/ui/EventReward.h"
#include "liveops/foundation/ui/GiftBox.h"
#include "liveops/foundation/ui/PassClaimFloatingReward.h"
#include "liveops/foundation/ui/RewardFlight.h"
#include "liveops/foundation/ui/StepOverlay.h"
#include "liveops/foundation/ui/TokenFlight.h"
#include "liveops/offers/OfferBoosterIconResolver.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

namespace {

// Each test starts a game of its own and waits up to 5 s for the main menu, then half a second
// more for it to settle.
struct Menu : TestGame {
    Menu() {
        REQUIRE(RunUntil([] { return Scenes::ActiveName() == "MainMenu" && MainMenu::instance; }, 5));
        Wait(0.5f);
    }
    template <class T> T* Add(const char* form, const char* parent = "Canvas/Popups") {
        Object* made = LoadAsset<Template>(form)->Create(FindObject(parent));
        // A fixed name, so that the scripted presses can say "Tested/Claim" whatever the template
        // is called.
        made->name = "Tested";
        return made->Get<T>();
    }
};

// Stands in as a listener: the events here are given an object and a method of it, and the tests
// read how often it was called.
struct Counter {
    void Count() { times++; }
    int times = 0;
};

}

TEST_CASE("amounts are written in each event's way") {
    using enum EventRewardKind;
    CHECK(AmountText(Coins, 500) == "500");
    CHECK(AmountText(Booster2, 2) == "x2");
    CHECK(AmountText(Coins, 500, {.coinPrefix = "+"}) == "+500");
    CHECK(AmountText(EndlessLives, 90) == "90m");
    // Only with an hour unit are minutes split: 90 gives 1H 30m, and 120 gives 2H, without "0m".
    CHECK(AmountText(EndlessLives, 90, {.hourUnit = "H"}) == "1H 30m");
    CHECK(AmountText(EndlessLives, 120, {.hourUnit = "H"}) == "2H");
}

TEST_CASE("a gift can be claimed only once it is open, once, and stands whole again the next time") {
    Menu game;
    Counter claims;
    auto* gift = game.Add<GiftBox>("Events/GiftBox");
    gift->onClaim.Add(&claims, &Counter::Count);
    // Two rounds on the same object: the second shows that Open() undoes what claiming and
    // floating away have left behind.
    for (int round = 1; round <= 2; round++) {
        // The first round holds no booster, the second holds one, so "x1" may be seen only in the
        // second.
        gift->Open({.coins = 500, .booster3 = round - 1}, {.coinPrefix = "+"});
        // Pressed too early, straight after Open(): the count must still be that of the rounds
        // before.
        gift->claimButton->Click();
        CHECK(claims.times == round - 1);
        REQUIRE(game.RunUntil([&] { return gift->CanBeClaimed(); }, 3));
        game.Wait(0.6f);
        CHECK(game.Is("visible \"+500\""));
        CHECK(UiTest::IsVisible("x1") == (round == 2));
        game.Do("press Tested/Claim");
        // The second press of the same round must not count again.
        gift->claimButton->Click();
        CHECK(claims.times == round);
        gift->FloatAway([gift] { gift->object->SetActive(false); });
        CHECK(game.RunUntil([&] { return !gift->object->IsActive(); }, 0.7f));
    }
}

TEST_CASE("a tap opens the gift sooner, but doesn't claim it unseen") {
    Menu game;
    Counter claims;
    auto* gift = game.Add<GiftBox>("Events/GiftBoxTap");
    gift->onClaim.Add(&claims, &Counter::Count);
    gift->Open({.coins = 500}, {});
    game.Wait(0.3f);
    UiTest::Tap({500, 500});
    // RunUntil gives false when its time runs out, so this says that the gift stayed shut for the
    // whole 0.7 s. With the next line, it opens between about 1 and 1.3 s after Open(), and the
    // tap itself has claimed nothing.
    CHECK(!game.RunUntil([&] { return gift->CanBeClaimed(); }, 0.7f));
    CHECK(game.RunUntil([&] { return gift->CanBeClaimed(); }, 0.3f));
    CHECK(claims.times == 0);
}

TEST_CASE("flying tokens count up to the whole gain, also when the flight is cut short") {
    Menu game;
    auto* flight = game.Add<TokenFlight>("Events/TokenFlight", "Canvas");
    flight->targetPosition = FindObject("TopBar/Lives");
    std::string heard;
    // Four icons share ten tokens, 2.5 each. The sums 2.5, 5, 7.5 and 10 are reported as the whole
    // numbers 2, 5, 8 and 10, and the last is exactly the gain.
    const TokenGain gain{.tokens = 10,
        .icons = 4,
        .onLanded = [&](int landed) { heard += std::to_string(landed) + " "; },
        .onDone = [&] { heard += "done"; }};
    flight->Play(gain);
    // Played again while the first is in the air: the first must leave no report of its own, so
    // one row of numbers is heard, not two.
    flight->Play(gain);
    CHECK(game.RunUntil([&] { return !flight->IsPlaying(); }, 3));
    CHECK(std::exchange(heard, "") == "2 5 8 10 done");
    flight->Play(gain);
    game.Wait(0.8f);
    // Switched off before the first icon lands. The whole gain is reported at once, and the 2 s
    // that follow must add nothing.
    flight->object->SetActive(false);
    game.Wait(2);
    CHECK(heard == "10 done");
    // No icon of the broken flight is left hanging below it.
    CHECK(flight->object->ChildCount() == 1);
}

TEST_CASE("what a win brought for several events stands side by side") {
    Menu game;
    std::vector<TokenFlight*> flights;
    // One, three and again one digit, so the amounts differ in width and equal spacing alone
    // wouldn't prove that they fit.
    for (const int tokens : {1, 100, 3}) {
        flights.push_back(game.Add<TokenFlight>("Events/TokenFlight", "Canvas"));
        flights.back()->targetPosition = FindObject("TopBar/Lives");
        flights.back()->levelNumber = FindObject("MainPanel/CurrentLevel");
        flights.back()->Play({.tokens = tokens, .icons = 1});
    }
    game.Wait(0.6f);
    float end = 0;
    for (const TokenFlight* flight : flights) {
        // OnDisplay() is in display pixels and ContentSize() in canvas units, hence the division.
        // An amount with its middle at 300 and a width of 80 reaches from 260 to 340, and the next
        // must begin beyond 340.
        const float middle = RectTransform::Of(flight->textAmount->object)->OnDisplay().x / Canvas::Scale(),
                    width = flight->textAmount->ContentSize(Canvas::Width).x;
        CHECK(middle - width / 2 > end);
        end = middle + width / 2;
    }
    CHECK(end < Canvas::Width);
}

TEST_CASE("an overlay takes a tap only when its hint stands, covers the menu, and ends after its last step") {
    Menu game;
    Counter ends;
    auto* steps = game.Add<StepOverlay>("Events/Steps");
    for (int i = 0; i < 2; i++)
        steps->stepPanels.push_back(LoadAsset<Template>("Events/StepCard")->Create(steps->object->Find("Steps")));
    // Only the first step has a sequence, with a delay of 0.3 s; the second has none, but a pause
    // of 1 s before it.
    steps->stepSequences = {{{{.target = steps->stepPanels[0], .delay = 0.3f}}}};
    steps->pauseBeforeStep = {0, 1};
    steps->onFinished.Add(&ends, &Counter::Count);
    steps->Begin();
    steps->Light(FindObject("PlayButton"));
    // The times at which a tap is expected to count, 1.15 s and 2.25 s. Each is checked to 0.15 s
    // either way: 0.5 s pass, then wait - 0.65 s without a tap allowed, then it must come within
    // 0.3 s. For the first step that is between 1.0 and 1.3 s.
    for (const float wait : {0.9f + 0.25f, 1 + 1 + 0.25f}) {
        game.Wait(0.5f);
        // The button is lit, yet the overlay must keep the press from it.
        CHECK(!UiTest::Press("PlayButton"));
        CHECK(!game.RunUntil([&] { return steps->CanTap(); }, wait - 0.65f));
        REQUIRE(game.RunUntil([&] { return steps->CanTap(); }, 0.3f));
        game.Do("press Tested/Tap");
    }
    CHECK(ends.times == 1);
    CHECK(UiTest::Press("PlayButton"));
}

TEST_CASE("any number of event buttons stays clear of the tabs, and a hidden one takes no room") {
    Menu game;
    std::vector<EventButton*> buttons;
    // The menu's own widgets would take up room in the column and shift the places measured below.
    for (Object* own : FindObject("RightWidgets")->Children()) own->SetActive(false);
    for (int i = 0; i < 9; i++) buttons.push_back(game.Add<EventButton>("Events/Button", "RightWidgets"));
    game.Wait(0.1f);
    const float second = buttons[1]->Position().y, first = buttons[0]->Position().y;
    // Taking the tabs to stand on the bottom edge, twice the height of their middle is their top;
    // 100 more keeps the lowest button clear of it.
    CHECK(buttons.back()->Position().y > 2 * FindObject("Tabs")->Position().y + 100);
    for (size_t i = 0; i < 8; i++) buttons[i]->SetPresentation(false);
    game.Wait(0.1f);
    // With the other eight hidden, the ninth must have moved up to the first place, give or take
    // half a step.
    CHECK(std::abs(buttons.back()->Position().y - first) < (first - second) / 2);
    for (int count : {2, 0}) {
        buttons.back()->SetBadge(count);
        // Longer than the badge's pop either way, since a closing badge is switched off only when
        // it has shrunk.
        game.Wait(1);
        CHECK(buttons.back()->badgeText->object->IsActive() == (count > 0));
    }
}

TEST_CASE("a claimed reward floats from its place and is gone") {
    Menu game;
    const RectTransform* source = RectTransform::Of(FindObject("TopBar/Coins"));
    const Ref<Object> floating = GlimraPass::PassClaimFloatingReward::Instance->ShowFloatingRewardFromSource(source);
    game.Frame();
    CHECK(std::abs(RectTransform::Of(floating)->OnDisplay().x - source->OnDisplay().x) < 1);
    CHECK(floating->GetInChildren<Image>()->sprite == LoadAsset<Sprite>("coin"));
    // The Ref turns empty once its object is destroyed, so this waits for the end of the object,
    // not just for it to fade.
    CHECK(game.RunUntil([&] { return !floating; }, 0.7f));
}

TEST_CASE("coins that fly home are counted as they land, whenever they are paid, and all of them in the end") {
    Menu game;
    const Object* card = FindObject("PlayButton");
    const std::string counter = "text TopBar/Coins/Text ";
    // Both orders occur: the money may be there before the coins take off, or come half a second
    // later, while they fly.
    for (const bool isPaidLate : {false, true}) {
        const int before = GameManager::instance->money;
        PaidCoins paid;
        if (!isPaidLate) GameManager::instance->AddMoney(70, true);
        RewardFlight::Fly(EventRewardKind::Coins, 70, card);
        // A booster flies along and must not change the count of the coins.
        RewardFlight::Fly(EventRewardKind::Booster1, 1, card);
        paid.CountAsTheyLand();
        game.Wait(0.5f);
        if (isPaidLate) GameManager::instance->AddMoney(70, true);
        // Asked a second time. Where the money came early, the same 70 must not be held back
        // twice.
        paid.CountAsTheyLand();
        game.Wait(0.1f);
        CHECK(game.Is(counter + std::to_string(before)));
        CHECK(game.RunUntil(counter + std::to_string(before + 20), 1));
        CHECK(game.RunUntil(counter + std::to_string(before + 70), 1));
    }
    // Only 9 coins are seen to fly but 100 are paid; the counter must still end at what was paid.
    RewardFlight::Fly(EventRewardKind::Coins, 9, card);
    GameManager::instance->AddMoney(100, true);
    PaidCoins(100).CountAsTheyLand();
    game.Wait(0.3f);
    GameManager::instance->AddMoney(-40, true); // spent meanwhile
    game.Wait(0.3f);
    // The sums imply a start of 500: with 70 twice, 100 more and 40 spent, the player has 700. The
    // 100 still in the air are held back, which leaves 600.
    CHECK(game.Is(counter + "600"));
    CHECK(game.RunUntil(counter + "700", 2));
    GameManager::instance->AddMoney(1, true);   // nothing stays in the air
    game.Wait(0.8f);
    CHECK(game.Is(counter + "701"));
    CHECK(FindObject("RewardFlight")->ChildCount() == 0);
}

TEST_CASE("the counter is seen above all while coins fly, but for a card that can be closed, whenever that opens") {
    Menu game;
    Object* screen = Object::Create("Screen", FindObject("Canvas/Popups"));
    // What makes it a card that can be closed: a Close inside a Card, on a screen among the
    // popups.
    Object::Create("Close", Object::Create("Card", screen)->AddComponent<RectTransform>()->object);
    RewardFlight::Fly(EventRewardKind::Coins, 7, FindObject("PlayButton"));
    for (const bool isOpen : {true, false, true}) {
        screen->SetActive(isOpen);
        game.Frame();
        // The counter's likeness stands in just one place, on the screen while that is open and
        // else in RewardFlight, and it moves each time the screen opens or closes.
        CHECK((screen->Find("Coins") != nullptr) == isOpen);
        CHECK((FindObject("RewardFlight")->Find("Coins") != nullptr) != isOpen);
    }
    // Before the card among its siblings, so that the card isn't covered by it.
    CHECK(screen->Find("Coins")->SiblingIndex() < screen->Find("Card")->SiblingIndex());
    screen->DestroyNow();                       // and the counter's likeness with it
    // A new flight must make a new likeness and not hold on to the one destroyed.
    RewardFlight::Fly(EventRewardKind::Coins, 7, FindObject("PlayButton"));
    CHECK(FindObject("RewardFlight")->Find("Coins"));
}

TEST_CASE("a counter's likeness follows what is switched on in it") {
    Menu game;
    Object *counter = FindObject("TopBar/Coins"), *text = FindObject("TopBar/Coins/Text");
    text->SetActive(false);
    Object* likeness = MakeLikeness(counter, FindObject("RewardFlight"));
    // What is off while the likeness is made is left out of it, so the update below has to add the
    // text, not just switch it on.
    CHECK_FALSE(likeness->Find("Text"));
    text->SetActive(true);
    UpdateLikeness(likeness, counter);
    REQUIRE(likeness->Find("Text"));
    CHECK(likeness->Find("Text")->Get<Label>()->text == text->Get<Label>()->text);
    CHECK(likeness->Find("Text")->LocalPosition() == text->LocalPosition());
}

TEST_CASE("the new picture of the extra slot replaces the old one for its group, and no other picture") {
    Menu game;
    auto* image = game.Add<Image>("Events/Token");
    for (const bool isGroupB : {false, true})
        for (const std::string name : {"slot", "coin"}) {
            InitializeManager::instance->remoteNewAddSlot.isGroupB = isGroupB;
            // Loaded anew in each pass, so that a picture replaced in the last one doesn't carry
            // over. Of the four cases only "slot" in group B changes.
            image->sprite = LoadAsset<Sprite>(name);
            ExtraSlotIconOverrideUtility::TryReplaceImagesInHierarchy(image->object);
            CHECK(image->sprite->name == (isGroupB && name == "slot" ? "slot-new" : name));
            // Asked in both groups: an offer must show the same picture for this booster as the
            // events do.
            CHECK(OfferBoosterIconResolver::Resolve(0, nullptr) == EventRewardIcon(EventRewardKind::Booster1));
        }
}
