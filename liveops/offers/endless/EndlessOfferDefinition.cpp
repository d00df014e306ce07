#include "liveops/offers/endless/EndlessOfferDefinition.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "liveops/offers/OfferIapIds.h"

RECORD_TABLE(EndlessOfferReward, FIELD(coins), FIELD(extraSlot), FIELD(moveBlockedBucket), FIELD(fillABucket),
    FIELD(infiniteLifeMinutes));
RECORD_TABLE(EndlessOfferStep, FIELD(id), FIELD(type), FIELD(sku), FIELD(reward));
RECORD_TABLE(EndlessOfferDefinition, FIELD(schemaVersion), FIELD(revision), FIELD(enabled), FIELD(unlockLevel),
    FIELD(priority), FIELD(skipFrequency), FIELD(dailyImpressionLimit), FIELD(startDurationHoursMondayToSunday),
    FIELD(steps));

bool EndlessOfferReward::IsPositiveAndNonNegative() const {
    const auto [least, most] = std::minmax({coins, extraSlot, moveBlockedBucket, fillABucket, infiniteLifeMinutes});
    return least >= 0 && most > 0;
}

const char* EndlessOfferDefinition::GetExpectedSku(int paidOrdinal) {
    return paidOrdinal >= 1 && paidOrdinal <= PaidStepCount ? OfferIapIds::EndlessProductIds[paidOrdinal - 1]
                                                            : OfferIapIds::Endless6;
}

static const char* ProblemOfSteps(const std::vector<EndlessOfferStep>& steps) {
    if (steps.size() != EndlessOfferDefinition::StepCount) return "Catalog must contain exactly 26 steps.";
    int paid = 0;
    for (auto step = steps.begin(); step != steps.end(); ++step) {
        if (IsBlank(step->id)) return "Every step must have a stable id.";
        if (std::ranges::find(steps.begin(), step, step->id, &EndlessOfferStep::id) != step)
            return "Step ids must be unique.";
        if (!step->reward.IsPositiveAndNonNegative())
            return "Every step needs a positive reward bundle without negative values.";
        if (step->IsFree()) {
            if (!step->sku.empty()) return "Free steps must not define a SKU.";
        } else if (!step->IsPaid()) return "Step type must be Free or Paid.";
        else if (++paid > EndlessOfferDefinition::PaidStepCount ||
                 step->sku != EndlessOfferDefinition::GetExpectedSku(paid))
            return "Paid steps must use sequential Endless1 through Endless6 SKUs.";
    }
    return paid == EndlessOfferDefinition::PaidStepCount ? nullptr : "Catalog must contain exactly six paid steps.";
}

static const char* ProblemOf(const EndlessOfferDefinition& chain) {
    if (chain.schemaVersion != 1) return "Unsupported schemaVersion.";
    if (IsBlank(chain.revision)) return "revision is required.";
    if (chain.unlockLevel < 1 || std::min({chain.priority, chain.skipFrequency, chain.dailyImpressionLimit}) < 0)
        return "Unlock, priority, skip frequency, and daily limit values are invalid.";
    if (chain.startDurationHoursMondayToSunday.size() != 7) return "Weekly schedule must contain seven values.";
    for (int hours : chain.startDurationHoursMondayToSunday)
        if (hours < 0 || hours > 168) return "Weekly schedule values must be between 0 and 168 hours.";
    return ProblemOfSteps(chain.steps);
}

bool EndlessOfferDefinition::TryValidate(std::string& error) const {
    const char* problem = ProblemOf(*this);
    error = problem ? problem : "";
    return !problem;
}

bool EndlessOfferDefinition::IsAvailable() const { return enabled && !ProblemOf(*this); }
