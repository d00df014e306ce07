#pragma once
#include "sdk/PhoneServices.h"

// A store that behaves like a real one: it answers in a later frame or never, takes money that survives
// a crash, and offers what isn't confirmed again after a restart. It sells the products of IAPSettings.
// One for each run; its books are a file of the save folder, written when the money is taken.
class StandInStore final : public IStore, public std::enable_shared_from_this<StandInStore> {
public:
    enum class Answer { Pay, Cancel, Decline, Defer, Silent };

    explicit StandInStore(std::string folder);              // empty: in memory only

    // For scripts and testers: what becomes of the next purchase; then purchases are paid again.
    Answer nextAnswer = Answer::Pay;
    double answerSeconds = 0.3;                 // real time between the request and the answer
    bool isReachable = true;
    bool asksPlayer = false;                    // on a card, whether to pay
    void PayDeferred();                         // the player pays what was put off, also in earlier runs
    void CallOffDeferred(bool tells = true);  // or never will; a real store often says nothing of it
    bool HasSold(const std::string& productId, const std::string& transactionId, const std::string& token) const;

    Task<std::vector<StoreProduct>> Connect() override;
    void Buy(const std::string& productId) override;
    std::vector<StorePurchase> Unconfirmed() override;
    std::optional<std::vector<std::string>> PutOff() override { return deferred; }
    void Confirm(const std::string& transactionId) override;
    Task<std::vector<StorePurchase>> Restore() override;
    std::optional<StorePurchase> LastPurchase(const std::string& productId) override;

private:
    struct Sale {
        StorePurchase purchase;
        bool isConfirmed = false, isForGood = false;
    };
    static Task<void> Serve(std::shared_ptr<StandInStore> self, std::string productId, Answer answer);
    void TakeMoney(const std::string& productId);
    void Read();
    void SetAside();
    void Write() const;

    std::string path;
    std::vector<StoreProduct> products;
    std::vector<Sale> sales;                    // confirmed consumables leave the list
    std::vector<std::string> deferred;
};
