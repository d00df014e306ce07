// Words for purchases: what the store and the receipt validation do next, and what is still open.
#include "app/services/purchases/IAPManager.h"
#include "app/services/purchases/StandInValidator.h"
#include "engine/base/EnumName.h"
#include "liveops/offers/OfferIapIds.h"
#include "sdk/standin/StandInStore.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/PlayWords.h"

template <class Answer> static void Choose(PlayWords& words, Answer& answer) {
    if (!ParseEnum(words.Text(), answer, true)) throw WrongWords("there is no such answer");
}

PLAY_WORD(payment, "pay|cancel|decline|defer|silent # what the store does with the next purchase") {
    Choose(words, StandIns::Store().nextAnswer);
}
PLAY_WORD(validator, "check|refuse|pending|garbled # what the service that checks receipts answers from now on") {
    Choose(words, StandInValidator::Get().answer);
}
PLAY_WORD(purchase, "PRODUCT # buys a product, such as coin1_zubrik") {
    const std::string id = words.Text();
    // The id may come from either source. It is checked before anything is bought, so a misspelt
    // one ends as a complaint about the words.
    if (!ProductCatalogue::Find(id) && !OfferIapIds::IsEndlessProduct(id)) throw WrongWords("there is no such product");
    // This doesn't wait for the outcome; a play can follow it with the two conditions below.
    IAPManager::Instance->BuyProduct(id);
}

PLAY_CONDITION(purchasing, "# whether a purchase is under way") { return IAPManager::Instance->IsPurchaseBusy(); }
PLAY_CONDITION(unconfirmed, "# purchases that were paid and not delivered yet") {
    // The size becomes a number as text, so that "unconfirmed 0" and "unconfirmed > 1" both work.
    return StandIns::Store().Unconfirmed().size();
}
