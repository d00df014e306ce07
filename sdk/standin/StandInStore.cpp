#include "sdk/standin/StandInStore.h"

#include "engine/async/Task.h"
#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "engine/base/JsonValue.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Files.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Time.h"
#include "engine/ui/Label.h"
#include "engine/ui/Popup.h"
#include "sdk/LogCategory.h"
#include "sdk/purchases/MavrinPurchasing.h"

static std::vector<StoreProduct> ProductsForSale() {
    std::vector<StoreProduct> products;
    const std::shared_ptr<IAPSettings> settings = IAPSettings::Load();
    if (!settings) return products;
    for (const IAPProduct& product : settings->products)
        products.push_back({product.id, product.name, product.type,
            {product.price, "EUR", Format("€{0:F2}", product.price)}, float(product.price)});
    return products;
}

StandInStore::StandInStore(std::string folder)
    : path(folder.empty() ? "" : folder + "/store.json"), products(ProductsForSale()) {
    Read();
}

Task<std::vector<StoreProduct>> StandInStore::Connect() {
    using Products = std::vector<StoreProduct>;
    if (!isReachable) return Task<Products>::FromException(IOException("The store can't be reached."));
    return Task<Products>::FromResult(products);
}

void StandInStore::Buy(const std::string& productId) {
    Serve(shared_from_this(), productId, std::exchange(nextAnswer, Answer::Pay)).Forget("Stand-in store");
}

namespace {
// A phone's own payment covers the game, which stands still below it.
struct HeldGame {
    HeldGame() { Time::SetScale(0); }
    ~HeldGame() { Time::SetScale(scale); }
    const float scale = Time::Scale();
};
}

static Task<bool> AskToPay(const Template* form, StoreProduct product) {
    const HeldGame held;
    const Ref<Object> screen = form->Create();
    screen->KeepAcrossScenes();
    screen->Find("Payment/Card/Product")->Get<Label>()->SetText(product.name);
    screen->Find("Payment/Card/Pay")->Get<Label>()->SetText(product.price.formattedPrice);
    const Ref<Popup> card = screen->GetInChildren<Popup>(true);
    card->Open();
    co_await Until([card] { return !card || !card->object->IsActiveSelf(); });
    if (!screen) co_return false;
    screen->Destroy();
    co_return screen->Find("Paid")->IsActiveSelf();
}

Task<void> StandInStore::Serve(std::shared_ptr<StandInStore> self, std::string productId, Answer answer) {
    auto moment = Delay(self->answerSeconds);
    co_await moment;
    const auto fail = [&](MavrinPurchaseFailureReason reason, const char* description) {
        self->onFailed(productId, reason, description);
    };
    for (const Sale& sale : self->sales)
        if (sale.purchase.productId == productId) {
            fail(sale.isConfirmed ? MavrinPurchaseFailureReason::DuplicateTransaction
                                  : MavrinPurchaseFailureReason::ExistingPurchasePending,
                "The player has it already.");
            co_return;
        }
    const auto product = std::ranges::find(self->products, productId, &StoreProduct::id);
    const bool asks = self->asksPlayer && self->isReachable && answer == Answer::Pay && product != self->products.end();
    if (const Template* form = asks ? LoadAsset<Template>("StandIns/Payment") : nullptr) {
        auto choice = AskToPay(form, *product);
        const bool pays = co_await choice;
        if (!pays) answer = Answer::Cancel;
    }
    if (!self->isReachable) fail(MavrinPurchaseFailureReason::StoreNotConnected, "The store can't be reached.");
    else if (answer == Answer::Pay) self->TakeMoney(productId);
    else if (answer == Answer::Cancel)
        fail(MavrinPurchaseFailureReason::UserCancelled, "The player closed the payment.");
    else if (answer == Answer::Decline) fail(MavrinPurchaseFailureReason::PaymentDeclined, "The card was declined.");
    else if (answer == Answer::Defer) {
        self->deferred.push_back(productId);
        self->Write();
        self->onDeferred(productId);
    }
}

void StandInStore::TakeMoney(const std::string& productId) {
    PurchaseProductType type = PurchaseProductType::Unknown;
    for (const StoreProduct& product : products)
        if (product.id == productId) type = product.type;

    Sale sale;
    sale.isForGood = type != PurchaseProductType::Consumable;
    sale.purchase.productId = productId;
    sale.purchase.transactionId = "TEST." + Crypto::NewGuid();
    sale.purchase.token = Crypto::NewGuid();
    const JsonValue order = JsonValue::Object({{"orderId", sale.purchase.transactionId}, {"productId", productId},
        {"purchaseTime", DateTime::UtcNow().UnixMilliseconds()}, {"purchaseToken", sale.purchase.token}});
    const JsonValue payload = JsonValue::Object({{"json", order.ToText()}, {"signature", ""}});
    sale.purchase.receipt = JsonValue::Object(
        {{"Store", "StandIn"}, {"TransactionID", sale.purchase.transactionId}, {"Payload", payload.ToText()}})
                                .ToText();
    sales.push_back(sale);
    Write();                                    // from here on the player has paid
    onPaid(sale.purchase);
}

void StandInStore::PayDeferred() {
    for (const std::string& productId : std::exchange(deferred, {}))
        if (!std::ranges::any_of(
                sales, [&](const Sale& sale) { return sale.isForGood && sale.purchase.productId == productId; }))
            TakeMoney(productId);
}

void StandInStore::CallOffDeferred(bool tells) {
    const std::vector<std::string> calledOff = std::exchange(deferred, {});
    Write();
    for (const std::string& productId : calledOff)
        if (tells) onFailed(productId, MavrinPurchaseFailureReason::UserCancelled, "The player didn't pay in time.");
}

bool StandInStore::HasSold(
    const std::string& productId, const std::string& transactionId, const std::string& token) const {
    for (const Sale& sale : sales)
        if (sale.purchase.transactionId == transactionId)
            return sale.purchase.productId == productId && sale.purchase.token == token;
    return false;
}

std::vector<StorePurchase> StandInStore::Unconfirmed() {
    std::vector<StorePurchase> purchases;
    for (const Sale& sale : sales)
        if (!sale.isConfirmed) purchases.push_back(sale.purchase);
    return purchases;
}

void StandInStore::Confirm(const std::string& transactionId) {
    std::erase_if(sales, [&](Sale& sale) {
        if (sale.purchase.transactionId != transactionId) return false;
        sale.isConfirmed = true;
        return !sale.isForGood;                 // it can be bought again
    });
    Write();
}

Task<std::vector<StorePurchase>> StandInStore::Restore() {
    std::vector<StorePurchase> owned;
    for (const Sale& sale : sales)
        if (sale.isConfirmed) owned.push_back(sale.purchase);
    for (StorePurchase& purchase : owned) purchase.isRestoration = true;
    auto moment = Delay(answerSeconds);
    const bool canAnswer = isReachable;
    co_await moment;
    if (!canAnswer) throw IOException("The store can't be reached.");
    co_return owned;
}

std::optional<StorePurchase> StandInStore::LastPurchase(const std::string& productId) {
    for (auto sale = sales.rbegin(); sale != sales.rend(); ++sale)
        if (sale->purchase.productId == productId) return sale->purchase;
    return std::nullopt;
}

void StandInStore::Read() {
    if (path.empty()) return;
    try {
        const std::string text = Files::Read(path);
        if (text.empty()) return;
        const JsonValue books = JsonValue::Parse(text);
        for (const JsonValue& json : books.Items())
            if (json["isPutOff"].AsBool()) deferred.push_back(json["productId"].AsText());
            else
                sales.push_back({{json["productId"].AsText(), json["transactionId"].AsText(), json["token"].AsText(),
                                     json["receipt"].AsText()},
                    json["isConfirmed"].AsBool(), json["isForGood"].AsBool()});
    } catch (const Exception& error) {
        CoreLogger::Core().Warn(std::string("The store's books can't be read: ") + error.what());
        if (dynamic_cast<const FormatException*>(&error)) SetAside();
        else path.clear();                      // on in memory; the file may be good
    }
}

void StandInStore::SetAside() {
    try {
        Files::Move(path, path + ".damaged");
    } catch (const Exception&) {
        path.clear();
    }
}

void StandInStore::Write() const {
    if (path.empty()) return;
    JsonValue books = JsonValue::List();
    for (const auto& [purchase, isConfirmed, isForGood] : sales)
        books.Add(JsonValue::Object(
            {{"productId", purchase.productId}, {"transactionId", purchase.transactionId}, {"token", purchase.token},
                {"receipt", purchase.receipt}, {"isConfirmed", isConfirmed}, {"isForGood", isForGood}}));
    for (const std::string& productId : deferred)
        books.Add(JsonValue::Object({{"productId", productId}, {"isPutOff", true}}));
    try {
        Files::Write(path, books.ToText(true));
    } catch (const Exception& error) {
        CoreLogger::Core().Warn(std::string("The store's books can't be written: ") + error.what());
    }
}
