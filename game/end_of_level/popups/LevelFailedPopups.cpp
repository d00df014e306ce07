// The popups that tell that the level is lost, and lead on.
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiMoves.h"
#include "game/end_of_level/EGPDebug.h"
#include "game/end_of_level/popups/EGPPopup.h"
#include "game/flow/SoundManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "liveops/foundation/core_streak/CoreStreakMainMenu.h"

namespace {

// Base of the two that show the lives, in a HeartRow, and the time to the next one.
class EGPHeartsPopup : public EGPPopup {
public:
    void OnClickClose() {
        PressCloseThen([this] { controller->TryOpenGlimraJourneyFailPopupOrMainMenu(); });
    }

    Ref<Label> healthDurationCounterText;

protected:
    void OnLateFrame() override {
        if (LifeSystem::Instance) healthDurationCounterText->SetText(LifeSystem::Instance->TimePillText());
    }
};

// A life is left: again, or to the menu. The win streak comes up below, and loses its dots.
class EGPLevelFailedPopup : public EGPHeartsPopup {
public:
    void OnClickTryAgain() { controller->TryRestartFromLevelFailed(); }

    Ref<CoreStreakMainMenu> coreStreakPanel;

protected:
    void OnEnable() override {
        EGPPopup::OnEnable();
        const bool hasStreak = CoreStreakConfig::InUse() && CoreStreakConfig::InUse()->IsUnlocked();
        coreStreakPanel->object->SetActive(hasStreak);
        if (!hasStreak) return;
        coreStreakPanel->SetStreakDots();
        coreStreakPanel->AnimateProgress(1);
        RectTransform* plate = RectTransform::Of(coreStreakPanel->object);
        plate->SetAnchoredPosition({0, -900});
        UiMoves::AnchoredMove(plate, {0, 0}, 0.7f).SetEase(Ease::OutBack).SetUnscaled().SetTarget(this);
    }
};

// None is left: one for a video, all for coins, or an hour without end. A life that comes by itself leads on, too.
class EGPLevelFailedZeroHealthPopup : public EGPHeartsPopup {
public:
    void OnClickRewarded() { controller->TryRewardedForLifeAndOpenFailed(); }
    void OnClickRefill() { controller->TryRefillFromZeroHealthAndOpenFailed(); }

    Ref<Label> refillCostText;
    Ref<Button> happyHourButton;

protected:
    void OnEnable() override {
        EGPHeartsPopup::OnEnable();
        WireHappyHour();
    }
    void OnFrame() override {
        refillCostText->SetText("<sprite=coin 70><space=8>" + ThousandsApart(EGPController::RefillCoinCost()));
        if (EGPController::HasPlayableLife() && !controller->IsPurchaseRunning())
            controller->OpenPopup(EGPPopupId::LevelFailedPopup);
    }

private:
    void WireHappyHour() {
        const auto trace = [](const std::string& line) { EGPDebugTrace::Log("ZeroH", line); };
        if (!happyHourButton) return trace("WireHappyHour: happyHourButton INSPECTOR’DA BOŞ");
        if (!controller) return trace("WireHappyHour: EGPController yok (sahne/EGP_Canvas)");
        happyHourButton->onClick.Clear();
        happyHourButton->onClick.Add(controller.Get(), &EGPController::OnHappyHourPurchaseFromZeroHealth);
        trace("WireHappyHour OK → " + happyHourButton->object->name);
    }
};

// On the way to the menu: the journey's stage begins anew.
class EGPLevelFailedGlimraJourneyPopup : public EGPPopup {
public:
    void OnClickContinue() { controller->GoToMainMenu(true); }
    void OnClickClose() {
        OnClickContinue();
        SoundManager::Play("Popup");
    }
};

}

TYPE_TABLE(EGPHeartsPopup, EGPPopup, FIELD(healthDurationCounterText), METHOD(OnClickClose));
TYPE_TABLE(EGPLevelFailedPopup, EGPHeartsPopup, FIELD(coreStreakPanel), METHOD(OnClickTryAgain));
TYPE_TABLE(EGPLevelFailedZeroHealthPopup, EGPHeartsPopup, FIELD(refillCostText), FIELD(happyHourButton),
    METHOD(OnClickRewarded), METHOD(OnClickRefill));
TYPE_TABLE(EGPLevelFailedGlimraJourneyPopup, EGPPopup, METHOD(OnClickContinue), METHOD(OnClickClose));
