#include "liveops/offers/OfferPopupScheduler.h"

void OfferPopupScheduler::RegisterLevelResult(bool) {}  // unbuilt
