#pragma once
#include "app/startup/InitializeManager.h"
#include "engine/base/Content.h"
#include "engine/base/JsonValue.h"
#include "engine/platform/Files.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/ui/OfferPopupsCanvasController.h"
#include "tests/play/PurchaseTest.h"

// The menu at level 30 with the offers and no event, on a Monday: the bronze and the silver kit run, and once a
// server has told the time, the endless offer.
struct OfferTest : TestGame {
    OfferTest() {
        std::string everything;
        REQUIRE(Content::Read("remote/everything_on.json", everything));
        const JsonValue remote = JsonValue::Object(
            {{"RemoteOfferPopupConfig", JsonValue::ParseContent(everything)["RemoteOfferPopupConfig"]}});
        Files::Write(SaveFolder() + "/remote.json", remote.ToText());
        Do("remote " + SaveFolder() + "/remote.json");
        Do("set level 30");
        Arrive();
    }

    void Arrive() {
        REQUIRE(RunUntil("scene MainMenu", 5));
        Wait(0.5f);
    }
    void GoTo(const std::string& day) { Do("servertime 2026-01-" + day + "T08:00:00Z"); }
    void Press(const std::string& name) {
        REQUIRE(Sees(name, 5));
        Wait(0.4f);                             // until it has come to rest
        Do("press \"" + name + "\"");
    }
    PlayAnswer Sees(const std::string& name, float within = 0) { return RunUntil("visible \"" + name + "\"", within); }
    std::string TextOf(const std::string& name) { return Print("text \"" + name + "\""); }

    static OfferPopupConfig& Config() { return *InitializeManager::instance->offerPopupConfig; }
    static OfferPopupsCanvasController& Panels() { return **OfferPopupsCanvasController::Instance; }
    static int Coins() { return GameManager::instance->money; }
};
