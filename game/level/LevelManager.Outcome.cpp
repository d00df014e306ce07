// How LevelManager ends a level. A loss must still be true after two seconds, for balls may be on their way.
#include "game/level/LevelManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Task.h"
#include "engine/base/Random.h"
#include "engine/platform/Haptics.h"
#include "engine/platform/Preferences.h"
#include "engine/render/Camera.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Texts.h"
#include "engine/ui/WorldText.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/PassServerMode.h"

static bool IsReplayFinished() { return GameManager::instance && GameManager::instance->IsQaReplayFinished(); }

// Ends a replay in place of the usual outcome: Success and OnFail return through here before any
// coins, sounds or events.
static void FinishReplay(bool won) {
    GameManager::instance->CompleteQaReplay(won);
    if (LevelBase::instance) LevelBase::instance->StopAllPoints();
}

// ---- won

// Levels with a tutorial count as easy, whatever they say.
int LevelManager::DifficultyOf(const LevelData& level, int rank) {
    const InitializeManager* hub = InitializeManager::instance;
    if (level.hasTutorial && !level.tutorialStages.empty()) return 0;
    // The remote order goes by rank, not by level, and replaces the level's own difficulty while
    // it is enabled.
    return hub && hub->remoteDifficultyOrder.enabled ? hub->remoteDifficultyOrder.GetDifficulty(rank)
                                                     : int(level.difficulty);
}

static int PassTokensFor(int difficulty) {
    const InitializeManager* hub = InitializeManager::instance;
    // The difficulty may come from a remote list, so it is checked before it becomes an index;
    // outside 0 to 3 it earns nothing.
    if (!hub || difficulty < 0 || difficulty > 3) return 0;
    const RemotePassv225& pass = hub->remotePassv225;
    const int tokens[] = {pass.tokenEasy, pass.tokenMedium, pass.tokenHard, pass.tokenVeryHard};
    return tokens[difficulty];
}

static int WinCoinsFor(int difficulty) {
    const InitializeManager* hub = InitializeManager::instance;
    const RemoteLevelRewards218 rewards = hub ? hub->levelRewards : RemoteLevelRewards218();
    const int coins[] = {rewards.rewardEasy, rewards.rewardMedium, rewards.rewardHard, rewards.rewardVeryHard};
    // An unknown difficulty still pays, namely the flat coins of the base economy. Without a hub,
    // default-constructed rewards apply.
    return difficulty >= 0 && difficulty <= 3 ? coins[difficulty]
                                              : (hub ? hub->baseEconomy : BaseEconomy218()).levelWinCoin;
}

int LevelManager::WinReward() const {
    return selectedLevel ? WinCoinsFor(DifficultyOf(*selectedLevel, calculatedLevel())) : 0;
}

// Gives what the win is worth in the season pass: nothing while that isn't open, or it would pile up until it is.
static int AddPassTokens(int difficulty, int wonLevel) {
    using namespace GlimraPass;
    // When the server mode has counted the win, its number is final and the local pass isn't
    // touched.
    if (const std::optional<int> counted = PassServerMode::CountWin(wonLevel, difficulty)) return *counted;
    const int tokens = PassTokensFor(difficulty);
    const PassTimer* timer = PassTimer::instance.Get();
    if (timer && GameManager::instance && !timer->IsOpenTo(wonLevel)) return 0;
    PassProgression* pass = PassProgression::instance;
    // The number is returned even when there is no pass to add it to; Success hands it to the
    // analytics.
    if (tokens <= 0 || !pass) return tokens;
    // Before the first unlock has been recorded, the tokens are queued instead of added.
    if (timer && GameManager::instance && !timer->HasFirstUnlockTimestampRecorded())
        PassProgression::QueueDeferredTokensFromFirstUnlockWin(tokens);
    else pass->AddTokens(tokens);
    return tokens;
}

static void PayWinCoins(int coins) {
    GameManager* game = GameManager::instance;
    // Read before the money is added, because the flying coins need both ends: with 100 coins and
    // a win of 20, the range is 100 to 120.
    const int before = game ? game->money : 0;
    if (PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->AddCoinBalance(coins);
    if (game) {
        game->AddMoney(coins, false);
        CoinPanelPolishBinder::QueueFlyCoinHudRange(before, game->money);
    }
    // Success has already moved the game on to the next level, so the level that was won is one
    // less.
    if (PuzzleAnalytics::Instance)
        PuzzleAnalytics::Instance->OnItemTransaction(
            ItemIAP::Coins, coins, 1, Placement::level_win, ItemIAP::Coins, game ? game->level - 1 : 0);
}

// A board that is cleared while a loss waits for its confirmation is won.
void LevelManager::Success() {
    if (isSuccess || (isFailed && _failFinalized)) return;
    if (isFailed) {
        isFailed = false;
        // ConfirmFail may still be waiting with the old number; the change makes it give up
        // instead of ending a level that is won.
        _failAttemptGeneration++;
    }
    isSuccess = true;
    // A replay stops here, before the level counter, the pass and the coins are touched.
    if (GameManager::IsQaReplay()) return FinishReplay(true);

    SavesTogether saves;                        // a kill leaves the next level with its coins, or neither
    GameManager* game = GameManager::instance;
    // Must be read before LevelUp; the pass and the analytics below need the level that was won.
    const int wonLevel = game ? game->level : 1;
    if (game) game->LevelUp();                  // whoever hears of the win already sees the next level
    if (UIManager::instance && UIManager::instance->successCamera) UIManager::instance->successCamera->SetEnabled(true);
    const int difficulty = DifficultyOf(*selectedLevel, calculatedLevel());
    const int tokens = AddPassTokens(difficulty, wonLevel);
    BusSystem::CallOnLevelComplete(true);
    Haptics::Play(Haptic::Success);
    SoundManager::Play("Success");
    if (PuzzleAnalytics::Instance) {
        PuzzleAnalytics::Instance->SetMovesLeft(0);         // else it would be reported as lost
        PuzzleAnalytics::Instance->OnGameFinish(tokens);
        PuzzleAnalytics::Instance->LevelEndEvent(wonLevel);
    }
    endGameEvent.Raise(true);
    if (LevelBase::instance) LevelBase::instance->StopAllPoints();
    PayWinCoins(WinReward());
}

// ---- lost

void LevelManager::Fail(FailType failType) {
    if (IsReplayFinished()) return;
    if (_failFinalized && isFailed) return;
    _failFinalized = false;                     // a continue has cleared the loss before
    if (IsGameEnded() || !LevelBase::instance) return;
    isFailed = true;
    // Each attempt takes a new number, which also makes any earlier one that is still waiting out
    // of date. Nobody waits for the task, so it has to check for itself whether it still matters.
    ConfirmFail(failType, LevelBase::instance, ++_failAttemptGeneration, GameManager::IsQaReplay()).Forget();
}

// Tells whether a waiting loss still concerns the same manager, the same board and the same kind
// of play. The null checks come first, since the last two conditions read from the owner.
bool LevelManager::IsCurrentFailAttempt(
    const LevelManager* owner, const LevelBase* levelBase, bool wasQaReplay, int attemptGeneration) {
    return owner && instance == owner && levelBase && LevelBase::instance == levelBase &&
           wasQaReplay == GameManager::IsQaReplay() && !IsReplayFinished() &&
           owner->_failAttemptGeneration == attemptGeneration && !owner->_failFinalized;
}

Task<void> LevelManager::ConfirmFail(
    FailType failType, Ref<LevelBase> levelBase, int attemptGeneration, bool wasQaReplay) {
    // isFailed and isSuccess are read through this manager, which may have gone during a wait.
    // They must therefore stay behind the check on the owner.
    const auto isCurrent = [&, owner = Ref<LevelManager>(this)] {
        return IsCurrentFailAttempt(owner, levelBase, wasQaReplay, attemptGeneration) && isFailed && !isSuccess;
    };
    co_await Seconds(2);
    if (!isCurrent()) co_return;
    const bool isConfirmed = levelBase->CheckSecondAreaFail();
    co_await EndOfFrame();
    // The end of the frame is a second chance: a board cleared in the meantime has reset isFailed
    // and changed the number, and the win stands.
    if (!isCurrent()) co_return;
    if (isConfirmed) OnFail(failType);
    else isFailed = false;                      // play goes on
}

void LevelManager::FailWithoutSecondCheck(FailType failType) {
    if (!IsGameEnded()) OnFail(failType);
}

void LevelManager::OnFail(FailType failType) {
    if (IsReplayFinished() || isSuccess || (_failFinalized && isFailed)) return;
    // Set before anyone is told, so that a Success called from a listener returns at once.
    _failFinalized = isFailed = true;
    _failAttemptGeneration++;                   // no pending attempt counts any more
    if (GameManager::IsQaReplay()) return FinishReplay(false);
    Haptics::Play(Haptic::Error);
    // Stored before the event is raised, so that listeners can already read the reason.
    if (UIManager::instance) UIManager::instance->failType = failType;
    SoundManager::Play("Fail");
    endGameEvent.Raise(false);
}

// Closes the level as lost without sound, haptics or event. Afterwards neither Success nor a
// waiting attempt can change the outcome.
void LevelManager::Abandon() {
    _failFinalized = isFailed = true;
    _failAttemptGeneration++;
}

// ---- praise

void LevelManager::ShowAffirmationText() {
    const GameManager* game = GameManager::instance;
    const bool isShown = affirmTextSequence && affirmTextSequence->IsPlaying();
    if (!game || game->level < 10 || affirmTexts.empty() || !affirmText || !affirmTextParent || isShown) return;
    const std::string& word = affirmTexts[size_t(Random::Range(0, int(affirmTexts.size())))];
    affirmText->SetText(Texts::Find("UIs", word, word));
    // The last praise left the text one unit up, so it starts again from the origin.
    affirmTextParent->SetLocalPosition(Vector3(0));
    // Captures the text by value, because the tween goes on calling these functions after this
    // method has returned.
    const auto fade = [text = affirmText](float alpha) -> Tween& {
        return Tweens::To([text] { return text->color.a; }, [text](float now) { text->color.a = now; }, alpha, 0.3f);
    };
    // The rise takes one second. The text fades in during the first 0.3 seconds and out from 0.7
    // to 1.0, so it vanishes just as the rise ends.
    Sequence& praise = Tweens::NewSequence();
    praise.Append(Tweens::LocalMoveY(affirmTextParent, 1, 1).SetEase(Ease::OutCubic));
    praise.Join(fade(1).SetEase(Ease::OutCubic));
    praise.Insert(0.7f, fade(0).SetEase(Ease::InQuad));
    // Ties the sequence to the object that it moves, for that may be destroyed while the praise is
    // playing.
    praise.LinkTo(affirmTextParent);
    affirmTextSequence = &praise;
}
