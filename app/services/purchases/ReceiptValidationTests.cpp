/*
 * Tests the receipt validator from the inside out: how it reads an answer, how it identifies a
 * purchase, how it shares and repeats a validation, and what it sends over HTTP. The third test
 * puts a function in place of the service, and the last one talks to a test server. Both move the
 * delay clock themselves, so the pauses between attempts don't have to be sat through.
 */
#include "app/services/purchases/GlimraPurchaseValidator.h"
#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/base/LogWatch.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Http.h"
#include "engine/platform/TestServer.h"
#include "sdk/Blackboard.h"
#include "tests/play/TestGame.h"
#include <mutex>

using Validator = GlimraPurchaseValidator;
using enum ValidationStatus;

// Product and token are the same in each, so the transaction alone makes two of these different
// purchases.
static ProductReceivedInfo Paid(const char* transactionId = "T1") {
    return {.localizedPriceInfo = {1.99, "EUR"},
        .productId = "coin1_zubrik",
        .productType = PurchaseProductType::Consumable,
        .token = "secret",
        .transactionID = transactionId,
        .usdPrice = 1.99f};
}

TEST_CASE("receipts: only an answer that is right in every part decides") {
    const LogWatch log;
    // Each row is the inside of the data object. Success needs the word in either case or the
    // integer 0, and a transaction that isn't blank; failure needs the word or 1 and can do
    // without a transaction. A field of the wrong type leaves even a clear status pending, and so
    // does 2147483648, which is one more than a 32-bit int holds.
    const std::pair<const char*, ValidationStatus> cases[] = {
        {R"("status": "SUCCESS", "transactionId": "S")", success},
        {R"("status": 0, "transactionId": "S", "statusReason": null, "restored": true, "storeStatusCode": 7)", success},
        {R"("status": "failure", "transactionId": null)", failure},
        {R"("status": 1)", failure},
        {R"("status": "success")", pending},
        {R"("status": "success", "transactionId": " ")", pending},
        {R"("status": 3, "transactionId": "S")", pending},
        {R"("status": -1)", pending},
        {R"("status": 1.0)", pending},
        {R"("status": "1")", pending},
        {R"("status": 1, "transactionId": 5)", pending},
        {R"("status": 1, "restored": null)", pending},
        {R"("status": 1, "statusReason": 5)", pending},
        {R"("status": 1, "storeStatusCode": "7")", pending},
        {R"("status": 1, "storeStatusCode": 2147483648)", pending},
    };
    for (const auto& [data, status] : cases) {
        CAPTURE(std::string(data));
        // Doubled braces stand for single ones in Format, so the row with status 1 becomes
        // {"data": {"status": 1}}.
        const auto answer = Validator::ParseValidationResponse(true, 200, Format("{{\"data\": {{{0}}}}}", data), "own");
        CHECK(answer.status == status);
        // The service's transaction is taken over on success only. Otherwise the purchase keeps
        // the one passed in, here "own".
        CHECK(answer.originalTransactionId == (status == success ? "S" : "own"));
    }
    const char* refusal = R"({"data": {"status": 1}})";
    // 299 still counts as an answer and 300 doesn't. A store code that is absent reads as -1.
    CHECK(Validator::ParseValidationResponse(true, 299, refusal, "").storeStatusCode == -1);
    CHECK(Validator::ParseValidationResponse(true, 300, refusal, "").status == pending);
    // A failed transfer decides nothing, even with code 200 and a readable refusal.
    CHECK(Validator::ParseValidationResponse(false, 200, refusal, "").status == pending);
    for (const char* body : {"", "[]", "{\"data\": 1}", "<html>"})
        CHECK(Validator::ParseValidationResponse(true, 200, body, "").status == pending);
}

TEST_CASE("receipts: a purchase is known by its product, transaction and token") {
    // The hashed text is product, transaction and token, each after its length, so that "ab" and
    // "c" can't give the same text as "a" and "bc".
    CHECK(Validator::GetIdentity({.productId = "p1"}) == Crypto::Hex(Crypto::Sha256("2:p1|0:|0:|")));
    // Lengths are in UTF-16 units: the two Cyrillic letters count 2 and the single emoji also
    // counts 2. Counting bytes would change the identities.
    CHECK(Validator::GetIdentity({.productId = "яё", .token = "t", .transactionID = "😀"}) ==
          Crypto::Hex(Crypto::Sha256("2:яё|2:😀|1:t|")));
}

TEST_CASE("receipts: all who ask share one validation, which goes on until it is decided") {
    TestGame game({.scene = ""});
    std::vector<int> askedAt;
    ValidationStatus answer = pending;
    const double start = DelayClock::Now();
    const auto validator = std::make_shared<Validator>([&](ProductReceivedInfo, CancellationToken) {
        askedAt.push_back(int(DelayClock::Now() - start));
        return Task<GlimraPurchaseValidation>::FromResult(GlimraPurchaseValidation{.status = answer});
    });
    // A blank transaction is pending at once and the service isn't asked, as the list of times
    // below shows.
    CHECK(validator->ValidateStrictAsync(Paid(" ")).Result().status == pending);

    const auto first = validator->ValidateStrictAsync(Paid()), second = validator->ValidateStrictAsync(Paid());
    game.Wait(25);
    answer = failure;
    game.Wait(10);
    // The pauses are 1, 4 and 9 seconds and then 10 each time. The answer turns to failure after
    // 25 seconds, so the attempt at 34 is the first to see it. One list for two callers shows that
    // they shared the attempts.
    CHECK(askedAt == std::vector{0, 1, 5, 14, 24, 34});
    CHECK(first.Result().status == failure);
    CHECK(second.Result().status == failure);
    answer = success;
    // The refusal of T1 is kept: the service would now say success but isn't asked again. T2 is
    // another purchase and gets its own answer.
    CHECK(validator->ValidateStrictAsync(Paid()).Result().status == failure);
    CHECK(validator->ValidateStrictAsync(Paid("T2")).Result().status == success);

    answer = pending;
    const auto waiting = validator->ValidateStrictAsync(Paid("T3"));
    // Disposal releases the waiting caller with pending and stops the attempt due after one
    // second. The acceptance of T2 is no longer given out either.
    validator->Dispose();
    game.Wait(2);
    GlimraPurchaseValidation accepted;
    CHECK(waiting.Result().status == pending);
    CHECK_FALSE((validator->HasPendingValidation() || validator->TryGetAccepted(Paid("T2"), accepted)));
    // Six attempts for T1, one for T2 and one for T3.
    CHECK(askedAt.size() == 8);
}

TEST_CASE("receipts: the real client posts the purchase until the service says yes") {
    TestGame game({.scene = ""});
    const LogWatch log(LogLevel::Debug);
    std::mutex lock;
    std::vector<std::string> requests;
    const TestServer server([&](const std::string& request) {
        // The test reads the same list, so both sides take the lock.
        const std::lock_guard guard(lock);
        requests.push_back(request);
        // The first answer is pending, the second says success under code 500, and the third says
        // it under 200. Three requests are therefore needed, because a success under an error code
        // must not count.
        const char* status = requests.size() == 1 ? "pending" : "success";
        return Format(
            "HTTP/1.1 {0} -\r\nConnection: close\r\n\r\n{{\"data\": {{\"status\": \"{1}\", \"transactionId\": \"T1\"}}}}",
            requests.size() == 2 ? 500 : 200, status);
    });
    std::string& address = ReceiptValidationSettings::Load()->address;
    // With 2 under the server key the placeholder becomes "-dev". The same host over plain http
    // yields an empty URL.
    address = "https://receipts{0}.test";
    Blackboard::Set(Validator::AnalyticsServerKey, 2);
    CHECK(Validator::GetValidationUrl() == "https://receipts-dev.test/purchase/verify/v2");
    address = "http://receipts.test";
    CHECK(Validator::GetValidationUrl() == "");

    address = server.address;
    Http::SetTransport(nullptr);
    const auto validator = std::make_shared<Validator>();
    const auto answer = validator->ValidateStrictAsync(Paid());
    REQUIRE(MainThread::PumpUntil(
        [&] {
            // Each round moves the delay clock on by a second, so the pauses pass quickly while
            // the requests themselves take real time.
            DelayClock::Advance(1);
            return answer.IsCompleted();
        },
        60));
    CHECK(answer.Result().status == success);

    const std::lock_guard guard(lock);
    REQUIRE(requests.size() >= 3);
    CHECK(requests[0].starts_with("POST /purchase/verify/v2 "));
    CHECK(requests[0].find("Content-Type: application/json") != std::string::npos);
    const JsonValue body = JsonValue::Parse(requests[0].substr(requests[0].find("\r\n\r\n")));
    CHECK(body.Count() == 19);
    CHECK(body["platform"].AsText() == "android");
    // Compared as text, so the order of the fields matters, and so does which unset ones are null
    // and which are empty strings.
    CHECK(
        body["receipt"].ToText() ==
        R"({"transactionId":"T1","transactionUuid":"","type":"Consumable","token":"secret","productId":"coin1_zubrik","price":1.99,)"
        R"("priceId":null,"currency":"EUR","productType":null,"productName":"","sharedSecretId":null,"isRestored":false,"storeProductName":""})");
    CHECK(body["purchaseInfo"]["usdPrice"].AsDouble() == 1.99);
    CHECK(body["adjustInfo"]["eventName"].AsText() == "purchase_consumable");
    // The token is in the body that was sent but must not reach the log, which is watched from the
    // Debug level up.
    CHECK_FALSE(log.Has("secret"));
}
