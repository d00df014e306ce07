/*
 * Runs the main menu from its waking to the step into a level. OnWake registers the features with
 * the arbiter, before OnEnable and OnStart schedule the sequence that lets them greet the player.
 * The level boxes, Play's look and the belt follow GameManager's level. The card for more lives
 * exists in two looks, of which Chosen picks one at each use, and it is refreshed in each frame
 * while it is open. Without InitializeManager the menu only leaves for the Initializer scene.
 */
#include "app/menu/MainMenu.h"
#include "app/menu/LevelLadder.h"
#include "app/menu/MainMenuFakeBallAnimation.h"
#include "app/menu/ScrollSnapRect.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/shop_ui/NoAdsPanel.h"
#include "app/services/shop_ui/ShopPanel.h"
#include "app/startup/ConstString.h"
#include "app/startup/InitializeManager.h"
#include "app/startup/StartupDiagnostics.h"
#include "app/startup/language/LocalizationManager.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Scenes.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/Popup.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/GivenOnce.h"
#include "game/flow/PlayerChanges.h"
#include "game/flow/SoundManager.h"
#include "game/flow/coins/CoinPanel.h"
#include "game/flow/lives/LifeAnimationUI.h"
#include "game/flow/lives/LifePanel.h"
#include "game/flow/lives/LifePanelInGame.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/core_streak/CoreStreakMainMenu.h"
#include "liveops/foundation/missions/QuestUI.h"
#include "liveops/foundation/ui/EventButton.h"

RECORD_TABLE(PlayButtonFace, FIELD(style), FIELD(tub), FIELD(numberOutline), FIELD(word));
TYPE_TABLE(MainMenu, Component, FIELD(coinPanel), FIELD(lifePanel), FIELD(levelBoxCurrent), FIELD(levelBoxNext1),
    FIELD(levelBoxNext2), FIELD(frontTub), FIELD(ladder), FIELD(playButton), FIELD(playButtonSprites),
    FIELD(playBtnDifficultText), FIELD(playBtnMultiplierText), FIELD(playAnimation), FIELD(getMoreLifePanel),
    FIELD(currentLifeText), FIELD(timerText), FIELD(getMoreLifePriceText), FIELD(lifeOffers), FIELD(getLifeAds),
    FIELD(getMoreLifePanelGroupB), FIELD(currentLifeTextGroupB), FIELD(timerTextGroupB),
    FIELD(getMoreLifePriceTextGroupB), FIELD(lifeOffersGroupB), FIELD(getLifeAdsGroupB), FIELD(shopPanel),
    FIELD(noAdsPanel), FIELD(noAdsBaloon), FIELD(questButton), FIELD(questUI), FIELD(coreStreak), FIELD(infoText),
    METHOD(OpenQuestOnClick), METHOD(OnPlayButtonClicked), METHOD(OpenGetMoreLivesPanel),
    METHOD(CloseGetmoreLivesPanel), METHOD(BuyRefillLifes), METHOD(AdsAddLife), METHOD(OnShopButtonWithScrollClicked),
    METHOD(OnHomeButtonClicked), METHOD(OpenSettingsPanel), METHOD(CloseSettingsPanel), METHOD(OnShopButtonClicked));

PerRun<Ref<MainMenu>> MainMenu::instance;

// Null when the scene runs before there is an InitializeManager: OnWake then loads the Initializer
// scene, and OnEnable and OnStart stop early.
static const InitializeManager* Hub() { return InitializeManager::instance.Get(); }

bool MainMenu::IsRemotePolishGroupB() { return Hub() && Hub()->remotePolishUI.isGroupB; }

// Of an element and its twin in the second look, the one that this player sees.
template <class T> static T* Chosen(const Ref<T>& control, const Ref<T>& groupB) {
    // A missing twin falls back to the first look. The result can still be null, so the callers
    // ask before they use it.
    return MainMenu::IsRemotePolishGroupB() && groupB ? groupB : control;
}

// ---- life

void MainMenu::OnWake() {
    instance = this;
    if (!Hub()) return Scenes::Load("Initializer");
    for (IMainMenuFeature* feature : FindAll<IMainMenuFeature>(true)) MainMenuPopupCollision::Register(feature);
    // Shut from the first moment, as the start sequence holds the gate only once it runs; else an
    // offer could come before its turn. The sequence opens it after its first part, and OnDestroy
    // does if it never got that far.
    MainMenuPopupCollision::SetAutoOfferMainMenuSequentialGateActive(true);
}

void MainMenu::OnEnable() {
    DataManager::OnProgressionChanged->Add(this, &MainMenu::OnProgressionChanged);
    if (!Hub()) return;
    // False on the first enabling, which comes before OnStart; from then on a menu that is
    // switched on again catches up with the level here.
    if (_levelBoxesInitialized) UpdateLevelBoxes();
    ScheduleOfferPopupPresentation();
}

void MainMenu::OnStart() {
    if (!Hub()) return;
    _levelBoxesInitialized = true;
    UpdateLevelBoxes();
    // Before ShowProgress: Advance notes the places of the numbers as its goals, and if they were
    // raised only afterwards, its tween would pull them down again.
    ShowStreak();
    ShowProgress();
    CallLater(0.1f, [this] { UpdateBaloons(); });
    if (noAdsPanel) noAdsPanel->OnPanelClose.Add(this, &MainMenu::UpdateBaloons);
    GiveDefualtValueToPlayer();
    if (SoundManager* sounds = SoundManager::instance) sounds->PlayMusic("Music");
    QuestTimerUpdate();
    RefreshOfferHud();
    ApplyPendingOfferClaimAfterIapIfNeeded();
    ScheduleOfferPopupPresentation();
}

void MainMenu::OnFrame() {
    // The time left and the lives change while the card is open, so it is brought up to date in
    // each frame, but only then.
    const Popup* panel = Chosen(getMoreLifePanel, getMoreLifePanelGroupB);
    if (panel && panel->object->IsActive()) UpdateGetMoreLivesUI();
}

// The event outlives this menu, so what OnEnable added must go, or a menu switched on again would
// be told twice.
void MainMenu::OnDisable() { DataManager::OnProgressionChanged->Remove(this, &MainMenu::OnProgressionChanged); }

void MainMenu::OnDestroy() { MainMenuPopupCollision::SetAutoOfferMainMenuSequentialGateActive(false); }

// New players start with some coins. The mark stands in both files, for who has lost the preferences isn't new. The
// backup's counts only then: an account that came to this device may never have had its coins.
void MainMenu::GiveDefualtValueToPlayer() {
    const char* given = ConstString::DEFUALT_GIVEN;
    // With the mark brought back from the backup, the check below ends it: no second gift.
    if (!Preferences::HasKey(given) && Preferences::Backup().GetInt(given) == 1) Preferences::SetInt(given, 1);
    const int coins = Hub()->baseEconomy.defaultCoin;
    // Leaves before the mark is set, so the gift stays due: with 0 coins set, or a manager not
    // there yet, a later start can still give it.
    if (coins < 1 || Preferences::GetInt(given) == 1 || !GameManager::instance || !DataManager::instance) return;
    const SavesTogether saves;                  // the mark, the coins and their report, or nothing
    const GivenOnce gift(GivenOnce::StartingCoins);
    Preferences::SetInt(given, 1);
    Preferences::Backup().SetInt(given, 1);
    GameManager::instance->AddMoney(coins, true);
    PlayerChanges::Tell(PlayerValue::StartingGrants);
    if (PuzzleAnalytics::Instance)
        PuzzleAnalytics::Instance->OnItemTransaction(ItemIAP::Coins, coins, 1, Placement::default_Coin, ItemIAP::Coins);
}

void MainMenu::AddMoney(int amount) {
    if (!GameManager::instance) return;
    const SavesTogether saves;                  // the coins and their report
    GameManager::instance->AddMoney(amount, true);
    if (PuzzleAnalytics::Instance)
        PuzzleAnalytics::Instance->OnItemTransaction(ItemIAP::Coins, amount, 1, Placement::main_menu, ItemIAP::Coins);
}

// ---- the next levels

void MainMenu::UpdateLevelBoxes() {
    // UpdatePlayButtonSprite relies on this check, as it uses the GameManager without asking.
    if (!GameManager::instance) return;
    const int level = GameManager::instance->level;
    const std::pair<Label*, int> boxes[] = {
        {levelBoxCurrent, level}, {levelBoxNext1, level + 1}, {levelBoxNext2, level + 2}};
    for (const auto& [box, number] : boxes)
        if (box) box->SetText(std::to_string(number));
    UpdatePlayButtonSprite();
    RefreshPlayButtonInteractable();
}

// The plate of the win streak takes Play's place; Play and the belt make room.
void MainMenu::ShowStreak() {
    constexpr float room = 108;
    if (!coreStreak) return;
    // Only after Begin is it asked whether the plate is up; without it no room is made.
    coreStreak->Begin();
    if (!coreStreak->object->IsActiveSelf()) return;
    // Both go up by the same 108, so the tub keeps its distance from Play. They are added to the
    // present places, so this may run only once for each menu, as OnStart sees to.
    if (ladder) ladder->Raise(room);
    if (playButton) playButton->object->SetLocalPosition(playButton->object->LocalPosition() + Vector3(0, room, 0));
}

// Levels won since the menu was last seen move the belt on.
void MainMenu::ShowProgress() {
    // Static, so it outlasts the menu while a level is played, but not the run. In a run's first
    // menu it is 0 and nothing moves. From level 5 to 8 the belt moves a single place, and the
    // boxes already say 8, 9 and 10.
    static PerRun<int> levelSeen;
    const int level = GameManager::PlayerLevel(), before = std::exchange(*levelSeen, level);
    if (ladder && before > 0 && level > before) ladder->Advance([this] { UpdatePlayButtonSprite(); });
}

static bool BlocksPlay(MenuFeature feature) {
    const IMainMenuFeature* found = MainMenuPopupCollision::Find(feature);
    return found && found->ShouldBlockMainMenuPlay();
}
// The other features never hold Play back, whatever they answer.
bool MainMenu::IsPlayBlocked() { return BlocksPlay(MenuFeature::Rush) || BlocksPlay(MenuFeature::CollectionBar); }

void MainMenu::RefreshPlayButtonInteractable() {
    // Holds until the next call: a feature that starts or stops blocking isn't noticed here by
    // itself.
    if (playButton) playButton->interactable = !IsPlayBlocked();
}

void MainMenu::UpdatePlayButtonSprite() {
    int rank = 1;
    bool isInLoop = false;
    // Fills in rank as well, which DifficultyOf needs.
    const LevelData* level = GameManager::instance->PlayLevelData(rank, isInLoop);
    if (!level || !playButton) return;
    const int difficulty = LevelManager::DifficultyOf(*level, rank);
    // Without a face for it the button keeps its last look, and the multiplier isn't touched
    // either.
    if (difficulty < 0 || difficulty >= int(playButtonSprites.size()))
        return LogError("This difficulty don't have any sprites yet! index: {0}", difficulty);
    const PlayButtonFace& face = playButtonSprites[size_t(difficulty)];
    if (Plate* plate = playButton->Get<Plate>()) plate->SetStyle(face.style);
    // While the belt moves on, Advance gives this tub the look of the one behind it; its callback
    // comes back here to paint it for the level.
    if (frontTub && face.tub) frontTub->SetSharedMaterial(face.tub);
    if (levelBoxCurrent) levelBoxCurrent->look.outline = face.numberOutline;
    if (playBtnDifficultText) {
        playBtnDifficultText->object->SetActive(!face.word.empty());
        if (!face.word.empty()) playBtnDifficultText->SetKey("UIs", face.word);
    }

    const int multiplier = Hub()->levelRewards.MultiplierOf(difficulty);
    if (!playBtnMultiplierText) return;
    // A level of difficulty 2 with a multiplier of 3 shows x3; one of difficulty 1 shows nothing,
    // even if it multiplies.
    playBtnMultiplierText->object->SetActive(difficulty >= 2 && multiplier > 1);
    playBtnMultiplierText->SetText("<sprite=coin 64><space=8>x" + std::to_string(multiplier));
}

// ---- into the level

void MainMenu::BeginPlayTransition() {
    // From here until the click is dealt with, the rush can't hold Play back any more; the
    // collection bar still can.
    _playTransitionInProgress = true;
    StartupDiagnostics::Record(
        "Play transition", "fake-ball animation started", Hub() ? Hub()->ElapsedStartupSeconds() : 0);
}

void MainMenu::OnPlayButtonClicked() {
    // The bar gets to prepare itself before it is asked whether it blocks.
    if (IMainMenuFeature* bar = MainMenuPopupCollision::Find(MenuFeature::CollectionBar))
        bar->PrepareForMainMenuLevelLoad();
    const bool isBlocked =
        (!_playTransitionInProgress && BlocksPlay(MenuFeature::Rush)) || BlocksPlay(MenuFeature::CollectionBar);
    if (!isBlocked && LifeSystem::Instance && LifeSystem::Instance->HasLives()) return Scenes::Load("SampleScene");
    // The player stays on the menu, so an animation that has already begun is taken back, and the
    // next press counts as a new one.
    if (std::exchange(_playTransitionInProgress, false) && playAnimation) playAnimation->Undo();
    // Here only the lives can be lacking. A blocked press ends without a card, as lives wouldn't
    // help.
    if (!isBlocked && LifeSystem::Instance) OpenGetMoreLivesPanel();
}

// ---- more lives

bool MainMenu::IsExtraLifeVideoAllowed() const {
    return Hub() && AdsManager::MayOffer(Hub()->remoteValues.extraLifeRV, Hub()->remoteValues.extraLifeRVStartLevel,
                        &AdsManager::CanShowExtraLifeRV);
}

void MainMenu::OpenGetMoreLivesPanel() {
    Popup* panel = Chosen(getMoreLifePanel, getMoreLifePanelGroupB);
    if (!panel || !Hub()) return;
    if (Label* price = Chosen(getMoreLifePriceText, getMoreLifePriceTextGroupB))
        price->SetText("<sprite=coin 70><space=8>" + ThousandsApart(LifePanelInGame::RefillPrice()));
    // Before the card opens: while it is out of view the offers change at once, without a fade
    // that the player would see.
    UpdateGetMoreLivesUI();
    CancelCall(livesClosing);                   // the player wants to see it again
    panel->Open();
}
void MainMenu::CloseGetmoreLivesPanel() {
    if (Popup* panel = Chosen(getMoreLifePanel, getMoreLifePanelGroupB)) panel->Close();
}

void MainMenu::UpdateGetMoreLivesUI() {
    const LifeSystem* lives = LifeSystem::Instance.Get();
    if (!lives) return;
    lives->SetCurrentLives(Chosen(currentLifeText, currentLifeTextGroupB));
    if (Label* timer = Chosen(timerText, timerTextGroupB)) timer->SetText(lives->TimePillText());
    // Of the usual five, whatever the cap is.
    const bool areMissing = lives->GetCurrentLives() < LifeSystem::DefaultMaxLives;
    ShowLifeOffers(areMissing);
    // With full lives it goes with the others, or these would change places as they fade.
    if (Object* video = Chosen(getLifeAds, getLifeAdsGroupB); video && areMissing)
        video->SetActive(IsExtraLifeVideoAllowed());
}

// What isn't needed any more keeps its place until the card closes, or that would jump.
void MainMenu::ShowLifeOffers(bool isShown) {
    Object* offers = Chosen(lifeOffers, lifeOffersGroupB);
    auto* group = offers ? offers->Get<CanvasGroup>() : nullptr;
    if (!group) return;
    const bool isInView = offers->Parent()->IsActive();
    // Full lives switch the offers off only while the card is closed. In view they stay, faded to
    // 0.3 and not to be pressed.
    if (isShown || !isInView) offers->SetActive(isShown);
    // Serves as the memory of what was last shown. This is called in each frame, and without it
    // the fade would start over every time.
    if (group->interactable == isShown) return;
    group->interactable = isShown;
    UiMoves::Fade(group, isShown ? 1 : 0.3f, isInView ? 0.15f : 0).SetUnscaled();
}

// The next lives that come fly from there to the big heart.
static void FlyHeartsFrom(Object* offer) {
    if (LifeAnimationUI::Instance) LifeAnimationUI::Instance->SetStarterAndTargeter(offer, nullptr);
}

void MainMenu::BuyRefillLifes() {
    if (!GameManager::instance || !LifeSystem::Instance || LifeSystem::Instance->IsMaxLives()) return;
    // Too few coins lead to the shop instead; nothing is bought and no hearts are sent off.
    if (!GameManager::instance->HasMoney(LifePanelInGame::RefillPrice())) {
        LogInfo("Yeterli para yok!");
        OnShopButtonWithScrollClicked();
        if (shopPanel && ScrollSnapRect::instance) shopPanel->Scroller(ScrollSnapRect::instance->snapSpeed + 0.1f);
        return;
    }
    const Label* priceText = Chosen(getMoreLifePriceText, getMoreLifePriceTextGroupB);
    // Set before the purchase, for the lives that it brings start their flight from there.
    FlyHeartsFrom(priceText ? priceText->object : nullptr);
    LifePanelInGame::TryBuyRefill();
    CloseLivesSoon();
}

void MainMenu::CloseLivesSoon() {
    // Kept, so that opening the card again within the 1.5 seconds can cancel it.
    livesClosing = CallLater(1.5f, [this] { CloseGetmoreLivesPanel(); });
}

void MainMenu::AdsAddLife() {
    if (!AdsManager::Instance) return;
    // The menu can be gone before the video ends. So the answer holds only references: the life is
    // given all the same, and the card is closed only if the menu still exists.
    AdsManager::Instance->ShowRewardedVideo(
        [self = Ref<MainMenu>(this), from = Ref<Object>(Chosen(getLifeAds, getLifeAdsGroupB))](bool wasSeen) {
            if (!wasSeen || !LifeSystem::Instance) return LogInfo("Reklam tamamlanmadı, ödül verilmedi.");
            FlyHeartsFrom(from);
            LifePanelInGame::GiveLifeForVideo(AdsManager::Instance->shownExtraLifeRVCount);
            const bool isFull = LifeSystem::Instance->GetCurrentLives() >= LifeSystem::DefaultMaxLives;
            if (self && isFull) self->CloseLivesSoon();         // there is nothing left to offer
        },
        "OneMoreLifeRewardAds");
}

// ---- pages and messages

void MainMenu::ShowShopPanel() {
    if (!shopPanel) return;
    shopPanel->CheckNoAds();
    // Page 0 is the shop. Only coming from another page counts as opening it.
    const bool isOpen = ScrollSnapRect::instance && ScrollSnapRect::instance->CurrentPage() == 0;
    if (isOpen || !PuzzleAnalytics::Instance) return;       // its tab was pressed once more
    PuzzleAnalytics::Instance->IncrementShopOpen();
    PuzzleAnalytics::Instance->ShopCustomEvent();
}

void MainMenu::OnShopButtonWithScrollClicked() {
    // Before the scrolling, as it asks which page is open: afterwards the shop could already be
    // the current one, and the visit wouldn't be counted.
    ShowShopPanel();
    CloseGetmoreLivesPanel();
    for (Popup* card : FindAll<Popup>())        // the coin counter can be pressed above them
        if (card->staysBright) card->Close();
    if (ScrollSnapRect::instance) ScrollSnapRect::instance->ShowShop();
}
void MainMenu::ShowMainPanel() {
    if (ScrollSnapRect::instance) ScrollSnapRect::instance->ShowHome();
}
void MainMenu::OpenSettingsPanel() {
    if (ScrollSnapRect::instance) ScrollSnapRect::instance->ShowSettings();
}
void MainMenu::CloseSettingsPanel() {
    // Page 2 holds the settings. On any other page there is nothing to close, and the player isn't
    // moved.
    if (ScrollSnapRect::instance && ScrollSnapRect::instance->CurrentPage() == 2) ShowMainPanel();
}

// Who has seen an ad between levels is shown the way to be rid of them.
void MainMenu::UpdateBaloons() {
    if (!noAdsBaloon) return;
    const AdsManager* ads = AdsManager::Instance.Get();
    const bool isShown = ads && !ads->NoAds() && ads->totalShownInterstitial >= 1;
    noAdsBaloon->SetActive(isShown);
    if (!isShown) Tweens::Kill(noAdsBaloon);
    // This also runs when the panel for removing ads closes; a balloon that already rocks goes on
    // undisturbed.
    if (!isShown || Tweens::IsTweening(noAdsBaloon)) return;

    Sequence& rocking = Tweens::NewSequence();
    // Grows for 1.5 seconds and shrinks for as long, while it tilts and is upright again after
    // 1.2.
    const auto swell = [&](float at, float degrees) {
        rocking.Insert(at, Tweens::Scale(noAdsBaloon, 1.04f, 1.5f).SetEase(Ease::InOutQuad));
        rocking.Insert(at, Tweens::LocalRotate(noAdsBaloon, {0, 0, degrees}, 0.6f).SetEase(Ease::OutSine));
        rocking.Insert(at + 0.6f, Tweens::LocalRotate(noAdsBaloon, {0, 0, 0}, 0.6f).SetEase(Ease::OutSine));
        rocking.Insert(at + 1.5f, Tweens::Scale(noAdsBaloon, 1, 1.5f).SetEase(Ease::InOutQuad));
    };
    swell(0, -5);
    // The first swelling ends at 3, the second lasts from 4 to 7, and with the half second after
    // it a round takes 7.5 seconds.
    swell(4, 5);
    rocking.AppendInterval(0.5f).SetLoops(-1).SetTarget(noAdsBaloon);
}

void MainMenu::ShowInfoText(const std::string& text) {
    if (!infoText) return;
    Object* notice = infoText->object;
    // Must come before home is read: finishing the old rise puts the notice back. Read halfway up,
    // home would lie higher with each message that follows quickly.
    Tweens::Kill(notice, true);                 // the one before goes home at once
    infoText->SetText(text);
    if (const LocalizationManager* languages = LocalizationManager::Instance)
        languages->ApplyFontToTMP(infoText, languages->CurrentLanguage());
    notice->SetActive(true);
    const Vector3 home = notice->LocalPosition();
    auto* plate = notice->Get<Plate>();
    const auto fade = [=, label = infoText](float alpha) {
        if (plate) plate->SetAlpha(alpha);
        label->SetAlpha(alpha);
    };
    fade(0);
    Sequence& rise = Tweens::NewSequence();
    // Fades in during the first 0.2 seconds of a rise that takes 1, waits 0.2 and fades out in
    // 0.2: 1.4 seconds in all.
    rise.Append(Tweens::Value(0, 1, 0.2f, fade))
        .Join(Tweens::LocalMove(notice, home + Vector3(0, 150, 0), 1).SetEase(Ease::OutQuart));
    rise.AppendInterval(0.2f).Append(Tweens::Value(1, 0, 0.2f, fade));
    // Also runs when the next message cuts this one short, and so gives it the right place to
    // start from.
    rise.SetTarget(notice).OnComplete([notice, home] {
        notice->SetLocalPosition(home);
        notice->SetActive(false);
    });
}
