/*
 * Checks the platform code against published results and against the records kept for a run. The
 * hash, Base64 and encryption cases need no set-up, while the device and notification cases call
 * BeginNewRun first, because what they count belongs to one run. The notification case also puts
 * in its own clock and time zone and takes both out at its end, as later cases would otherwise
 * read a time that stands still.
 */
#include "engine/base/Callback.h"
#include "engine/base/Exceptions.h"
#include "engine/base/LogWatch.h"
#include "engine/base/PerRun.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Device.h"
#include "engine/platform/Haptics.h"
#include "engine/platform/Notifications.h"
#include <doctest/doctest.h>

TEST_CASE("hashes and text forms are those that everybody else computes") {
    CHECK(Crypto::HexUpper(Crypto::Sha1("{}")) == "BF21A9E8FBC5A3846FB05B4FA0859E0917B2202F");
    CHECK(Crypto::Hex(Crypto::Sha256("abc")) == "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    CHECK(Crypto::Hex(Crypto::Md5("")) == "d41d8cd98f00b204e9800998ecf8427e");
    CHECK(Crypto::Hex(Crypto::HmacSha256("Jefe", "what do ya want for nothing?")) ==
          "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
    // One, two and three bytes give two, one and no padding signs. The last pair splits into the
    // six-bit values 62, 63, 63, 62, so that both special signs of the alphabet appear.
    const char* const pairs[][2] = {
        {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xfb\xff\xfe", "+//+"}};
    for (const auto& [plain, text] : pairs) {
        CHECK(Crypto::Base64(plain) == text);
        CHECK(Crypto::FromBase64(text) == std::string(plain));
    }
    // Decoding also takes the web alphabet, with - for + and _ for /, and text without its
    // padding.
    CHECK(Crypto::FromBase64("-__-") == "\xfb\xff\xfe");
    CHECK(Crypto::FromBase64("Zm8") == "fo");
    // In turn: six bits that fill no byte, padding after a full group, a space, one sign too many,
    // padding in front.
    for (const char* text : {"Z", "Zm9v=", "Zm 9", "Zg===", "=Zg="}) CHECK_FALSE(Crypto::FromBase64(text).has_value());
    const std::string guid = Crypto::NewGuid();
    CHECK(guid.size() == 36);
    // The version digit, after 8 + 1 + 4 + 1 characters; 4 means a random one.
    CHECK(guid[14] == '4');
    CHECK(guid != Crypto::NewGuid());
}

TEST_CASE("encrypted bytes come back only with their key and unchanged") {
    const std::string key = Crypto::RandomBytes(32);
    for (const std::string& plain : {std::string(), std::string("token"), std::string(10000, '\0')}) {
        std::string encrypted = Crypto::Encrypt(plain, key);
        // The same text under the same key must differ each time, or equal texts could be
        // recognised.
        CHECK(encrypted != Crypto::Encrypt(plain, key));
        CHECK(Crypto::Decrypt(encrypted, key) == plain);
        CHECK_FALSE(Crypto::Decrypt(encrypted, Crypto::RandomBytes(32)).has_value());
        // One flipped bit must yield no value at all, not slightly wrong text.
        encrypted[encrypted.size() / 2] ^= 1;
        CHECK_FALSE(Crypto::Decrypt(encrypted, key).has_value());
    }
    CHECK_FALSE(Crypto::Decrypt("short", key).has_value());
    CHECK_THROWS_AS(Crypto::Encrypt("x", "short key"), ArgumentException);
}

TEST_CASE("without a player nothing reaches the real device, but tests see it") {
    BeginNewRun();
    Haptics::Play(Haptic::Medium);
    CHECK(Haptics::Played() == std::vector{Haptic::Medium});
    CHECK(Device::OpenAddress("https://example.com/?a=1&b=$(x)"));
    const LogWatch log;
    CHECK_FALSE(Device::OpenAddress("file:///etc/passwd"));
    CHECK_FALSE(Device::OpenAddress("--help"));
    CHECK(Device::OpenedAddresses().size() == 1);
    Device::SetClipboard("report");
    CHECK(Device::Clipboard() == "report");
    CHECK(Device::Language() == "en");
    BeginNewRun();
    CHECK(Device::OpenedAddresses().empty());
}

TEST_CASE("a notification is scheduled, replaced under its id and delivered at its time") {
    BeginNewRun();
    // Static, so that the clock's lambda can read it without a capture; the case moves time by
    // adding to it.
    static int64_t now = DateTime(2024, 5, 1, 17, 0, 0).Ticks();
    SetDeviceClock([] { return now; });
    SetDeviceZone([](int64_t) { return 0; });
    CHECK_FALSE(Notifications::IsAllowed());
    Notifications::AskPlayer();
    CHECK(Notifications::IsAllowed());
    const DateTime evening = DateTime::Now().AddHours(1);
    Notifications::Schedule({.id = 18000, .title = "old", .time = evening, .repeat = TimeSpan::FromDays(7)});
    Notifications::Schedule({.id = 18000, .title = "new", .time = evening, .repeat = TimeSpan::FromDays(7)});
    const int once = Notifications::Schedule({.title = "once", .time = evening});
    REQUIRE(Notifications::All().size() == 2);
    CHECK(Notifications::All()[0].title == "new");
    CHECK(Notifications::Status(once) == NotificationStatus::Scheduled);
    // Now it is exactly 18:00, the time asked for, which already counts as delivered. The weekly
    // one stays scheduled for its next turn.
    now += TimeSpan::TicksPerHour;
    CHECK(Notifications::Status(once) == NotificationStatus::Delivered);
    CHECK(Notifications::Status(18000) == NotificationStatus::Scheduled);
    Notifications::CancelDelivered();
    CHECK(Notifications::Status(once) == NotificationStatus::Unknown);
    SetDeviceClock(nullptr);
    SetDeviceZone(nullptr);
}
