// The popups that follow the first one, each with one more reason to go on, and the one of a blocked board.
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/ProgressBar.h"
#include "engine/ui/Texts.h"
#include "game/end_of_level/Blockers.h"
#include "game/end_of_level/EndPanel.h"
#include "game/end_of_level/EventsAtStake.h"
#include "game/end_of_level/PaymentRow.h"
#include "game/end_of_level/PictureStage.h"
#include "game/end_of_level/popups/EGPPopup.h"
#include "game/flow/SoundManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/core_streak/CoreStreakMainMenu.h"

namespace {

// The last warning before the loss is accepted. With a race and a streak both running, closing
// leads from the free space offer to the race, then to the streak, then to the outcome; with
// neither, from the offer to the last life and then to the outcome.
EGPPopupId LastWarning() {
    return EventsAtStake::IsStreakRunning() ? EGPPopupId::CoreStreakPopup : EGPPopupId::OutOfSpace_LastLifePopup;
}

void AcceptLoss(EGPController* controller) {
    // Lives until the function returns, so both calls below fall within it.
    const SavesTogether saves;  // the report with what the loss costs
    controller->NotifyNoMoreReviveAndSendGameFinishIfNeeded();
    controller->OpenLevelFailedOutcomePopup();
}

// The second offer of space, with a clip of what it buys.
class EGPOutOfSpaceFreeSpaceOfferPopup : public EGPContinuePopup {
public:
    void OnClickClose() {
        PressCloseThen([this] {
            // The choice is made when the press has ended, so it goes by the events that run at
            // that moment.
            controller->OpenPopup(EventsAtStake::IsRaceRunning() ? EGPPopupId::GlimraRacePopup : LastWarning());
        });
    }

    Ref<LocalizedText> actionTitleText;
    void PreloadOfferVideo() override { offerVideoPlayer->Prepare(); }

    Ref<OfferClip> offerVideoPlayer;
    bool loopOfferVideo = true;

protected:
    EGPPopupId Id() const override { return EGPPopupId::OutOfSpace_FreeSpaceOfferPopup; }
    const char* OfferLogLine() const override {
        return "UI: OutOfSpace_FreeSpaceOfferPopup — buybutton / last chance tıklandı.";
    }
    void OnEnable() override {
        // Runs first because its RefreshCostText calls ResolveEndPanel, while the lines below read
        // endPanel directly.
        EGPContinuePopup::OnEnable();
        actionTitleText->SetKey("UIs", payments->TitleOf(controller->endPanel->NextContinue()));
        // True shows a bucket being filled, false a slot joining the row, so the clip matches what
        // the continue would do.
        offerVideoPlayer->Play(controller->ShouldUseFillABoxInEgp(), loopOfferVideo);
        PulseBestPayment();
    }
};

// The life at stake, on the template Losing/LostHeart. Endless lives lose none.
class LostHeart : public Component {
public:
    Ref<Image> heart;
    Ref<Object> count;
    const Sprite* usualHeart = nullptr;
    const Sprite* endlessHeart = nullptr;

protected:
    // Sets the picture at once, so that the heart of an earlier opening isn't seen until the first
    // frame.
    void OnEnable() override { OnFrame(); }
    void OnFrame() override {
        // Asked on each frame, since endless lives may begin or run out while the popup is open.
        // Without a LifeSystem it shows the usual heart with its count.
        const bool isEndless = LifeSystem::Instance && LifeSystem::Instance->IsEndlessLives();
        heart->sprite = isEndless ? endlessHeart : usualHeart;
        count->SetActive(!isEndless);
    }
};

// The last one: a life is at stake, and in a tournament its streak.
class EGPOutOfSpaceLastLifePopup : public EGPContinuePopup {
public:
    void OnClickClose() {
        PressCloseThen([this] { AcceptLoss(controller); });
    }

    Ref<Object> middleImage, middleImageGlimraRush;

protected:
    EGPPopupId Id() const override { return EGPPopupId::OutOfSpace_LastLifePopup; }
    const char* OfferLogLine() const override { return "UI: OutOfSpace_LastLifePopup — last chance tıklandı."; }
    void OnEnable() override {
        EGPContinuePopup::OnEnable();
        middleImageGlimraRush->SetActive(EventsAtStake::IsTournamentShown());
        // Reads back what the line above has set, so that just one of the two pictures shows.
        middleImage->SetActive(!middleImageGlimraRush->IsActiveSelf());
        PulseBestPayment();
    }
};

// Warns that the race would be lost.
class EGPGlimraRacePopup : public EGPContinuePopup {
public:
    void OnClickClose() {
        // Opens the next popup without the press animation. PressCloseThen would have played the
        // sound, so it is played here.
        controller->OpenPopup(LastWarning());
        SoundManager::Play("Popup");
    }

    Ref<Label> stepCountText;
    Ref<ProgressBar> stepBar;

protected:
    EGPPopupId Id() const override { return EGPPopupId::GlimraRacePopup; }
    const char* OfferLogLine() const override { return "UI: GlimraRace — last chance tıklandı."; }
    void OnEnable() override {
        EGPContinuePopup::OnEnable();
        const auto [completed, total] = EventsAtStake::Race();
        stepCountText->SetText(Format("{0:N0}/{1:N0}", completed, total));
        // 3 of 10 steps read "3/10" and fill the bar to 0.3. A total of 0 leaves the bar empty
        // instead of dividing by it.
        stepBar->Set(total > 0 ? float(completed) / float(total) : 0);
    }
};

// Warns that the win streak would end.
class EGPCoreStreakPopup : public EGPContinuePopup {
public:
    void OnClickClose() {
        // LastWarning picks this popup in place of the last life one, so closing it accepts the
        // loss directly.
        AcceptLoss(controller);
        SoundManager::Play("Popup");
    }

    Ref<CoreStreakMainMenu> coreStreakProgress;

protected:
    EGPPopupId Id() const override { return EGPPopupId::CoreStreakPopup; }
    const char* OfferLogLine() const override { return "UI: CoreStreak — last chance tıklandı."; }
    void OnEnable() override {
        EGPContinuePopup::OnEnable();
        // The panel is brought up to date at each opening, not just when it is made.
        coreStreakProgress->Refresh();
    }
};

// Nothing can be tapped: it names what would be taken away. Where nothing would, a box may still be filled.
class EGPBlockerFailPopup : public EGPContinuePopup {
public:
    // Coins take the blockers away here instead of adding space. The video button keeps the base's
    // way through TryAddSpaceRVFromPopup.
    void OnClickContinueWithCoin() override { controller->TryRemoveBlockersFromPopup(Id()); }
    // Only a running race is still warned about. Without one the outcome opens directly, with no
    // warning for the streak or the last life.
    void OnClickGiveUp() {
        if (EventsAtStake::IsRaceRunning()) controller->OpenPopup(EGPPopupId::GlimraRacePopup);
        else controller->OpenLevelFailedOutcomePopup();
    }

    Ref<LocalizedText> blockerInfoText;
    Ref<Object> blockerBarrier, blockerCompass, blockerSwitchBox, blockerRainbowBox, blockerCage;

protected:
    EGPPopupId Id() const override { return EGPPopupId::BlockerFailPopup; }
    const char* OfferLogLine() const override { return "UI: BlockerFail — last chance tıklandı."; }
    void OnEnable() override {
        EGPContinuePopup::OnEnable();
        // The board is read once per opening, and the pictures and the caption come from this one
        // reading, so they agree.
        const Blockers found = Blockers::OnBoard();
        blockerBarrier->SetActive(found.barrier);
        blockerCompass->SetActive(found.compass);
        blockerSwitchBox->SetActive(found.switchBox);
        blockerRainbowBox->SetActive(found.rainbow);
        blockerCage->SetActive(found.cage);
        // Without any picture to show, the object around the cage is switched off as well, so that
        // no empty frame is left.
        blockerCage->Parent()->SetActive(found.HasPicture());
        const ContinueKind kind = controller->endPanel->NextContinue();
        // Names the blockers only when taking them away is what the continue would do. With no
        // continue left it says that nothing can move; otherwise it takes the same title as the
        // payment row, such as the one for filling a box.
        blockerInfoText->SetKey("UIs", kind == ContinueKind::RemoveBlockers ? std::string(found.Caption())
                                       : kind == ContinueKind::None         ? "No box can move."
                                                                            : payments->TitleOf(kind));
    }
};

}

// The tables here list only what each class adds; payments, the offer and their buttons are in
// that of EGPContinuePopup.
TYPE_TABLE(EGPOutOfSpaceFreeSpaceOfferPopup, EGPContinuePopup, FIELD(actionTitleText), FIELD(offerVideoPlayer),
    FIELD(loopOfferVideo), METHOD(OnClickClose));
TYPE_TABLE(LostHeart, Component, FIELD(heart), FIELD(count), FIELD(usualHeart), FIELD(endlessHeart));
TYPE_TABLE(EGPOutOfSpaceLastLifePopup, EGPContinuePopup, FIELD(middleImage), FIELD(middleImageGlimraRush),
    METHOD(OnClickClose));
TYPE_TABLE(EGPGlimraRacePopup, EGPContinuePopup, FIELD(stepCountText), FIELD(stepBar), METHOD(OnClickClose));
TYPE_TABLE(EGPCoreStreakPopup, EGPContinuePopup, FIELD(coreStreakProgress), METHOD(OnClickClose));
// OnClickContinueWithCoin is overridden above but already listed in the base's table, so it isn't
// repeated.
TYPE_TABLE(EGPBlockerFailPopup, EGPContinuePopup, FIELD(blockerInfoText), FIELD(blockerBarrier), FIELD(blockerCompass),
    FIELD(blockerSwitchBox), FIELD(blockerRainbowBox), FIELD(blockerCage), METHOD(OnClickGiveUp));
