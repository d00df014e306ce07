#pragma once
#include "app/services/purchases/GlimraPurchaseValidator.h"

// Answers in place of the receipt validation service where no address is set. It accepts what the stand-in store has
// sold and nothing else; with a real store it never decides. One for each run.
struct StandInValidator {
    enum class Answer { Check, Refuse, Pending, Garbled };

    Answer answer = Answer::Check;  // for scripts and testers; holds until it is changed
    double answerSeconds = 0.2;
    int requests = 0;

    static StandInValidator& Get();
    static Task<GlimraPurchaseValidation> Ask(ProductReceivedInfo purchase, CancellationToken token);
};
