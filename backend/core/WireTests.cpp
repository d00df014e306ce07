/*
 * Pins down the field numbers and the presence rules of the messages by looking at their
 * serialized bytes. Decode turns the bytes into text without using the message classes, so a
 * renumbered field shows up as a different string. The test case fills messages, serializes them
 * and compares that text.
 */
#include "nakama.pb.h"
#include "playerprofile.pb.h"
#include "presence.pb.h"
#include "updatecheck.pb.h"
#include <doctest/doctest.h>
#include <google/protobuf/struct.pb.h>

namespace wire = nakama::api;

// Reads the bytes by the rules of the wire alone: "2:abc 4:-1 5:{1:7}" for texts, numbers and messages.
// Which fields hold messages is told by their path.
static std::string Decode(std::string_view bytes, const std::string& messages = "", const std::string& path = "") {
    // Seven bits a byte, the lowest first; a byte of 128 or more says that another follows. AC 02
    // gives 44 + (2 << 7) = 300.
    const auto number = [&] {
        uint64_t value = 0;
        for (int shift = 0;; shift += 7) {
            REQUIRE(!bytes.empty());
            const uint8_t byte = uint8_t(bytes.front());
            bytes.remove_prefix(1);
            value |= uint64_t(byte & 127) << shift;
            if (byte < 128) return value;
        }
    };
    std::string text;
    while (!bytes.empty()) {
        // The key holds the field's number above three bits for its kind: 0x12 is 18, so field 2
        // of kind 2, a length and then that many bytes.
        const uint64_t key = number();
        const std::string field = std::to_string(key >> 3), place = path + "/" + field;
        text += (text.empty() ? "" : " ") + field + ":";
        // Negative numbers travel as 64 bits in two's complement; the cast brings -60 back.
        if ((key & 7) == 0) text += std::to_string(int64_t(number()));
        else if ((key & 7) == 2) {
            const size_t size = number();
            REQUIRE(size <= bytes.size());
            const std::string_view content = bytes.substr(0, size);
            // The bytes don't tell a text from a message, hence the list of paths. The spaces
            // around both sides keep "/5" from being found inside "/5/28".
            text += (" " + messages + " ").find(" " + place + " ") == std::string::npos
                        ? std::string(content)
                        : "{" + Decode(content, messages, place) + "}";
            bytes.remove_prefix(size);
        } else FAIL("an unexpected kind of field");
    }
    return text;
}

TEST_CASE("fields travel under their odd numbers, and only when they say something") {
    wire::Session session;
    session.set_token("t");
    session.set_refresh_token("r");
    session.set_user_id("u");
    CHECK(Decode(session.SerializeAsString()) == "2:t 3:r 4:u");

    wire::AuthenticateDeviceRequest device;
    device.mutable_account()->set_id("d");
    device.set_mavrin_id("m");
    device.set_utc_offset(-60);
    CHECK(Decode(device.SerializeAsString(), "/1") == "1:{1:d} 3:m 4:-60");

    wire::OnSessionInitReq init;
    CHECK(Decode(init.SerializeAsString()) == "");
    init.mutable_ob_params();                   // present, though it says nothing
    CHECK(Decode(init.SerializeAsString(), "/5") == "5:{}");
    init.mutable_ob_params()->set_last_active_since(9);
    (*init.mutable_ob_params()->mutable_custom_params())["k"] = "v";
    // A map travels as one message per entry, with the key as field 1 and the value as field 2.
    CHECK(Decode(init.SerializeAsString(), "/5 /5/28") == "5:{22:9 28:{1:k 2:v}}");

    wire::UpdatePlayerProfileReq profile;
    profile.mutable_avatar_id();                // emptied, not left alone
    // An element of a list is written even when it is empty, unlike a plain text field.
    profile.add_badge_ids("");
    CHECK(Decode(profile.SerializeAsString(), "/2") == "2:{} 6:");

    wire::UpdateCheckRequest update;
    update.set_platform(wire::ANDROID);
    // ANDROID is the default value, so it leaves no bytes, and an action that wasn't sent reads as
    // FORCE.
    CHECK(update.SerializeAsString() == "");
    wire::UpdateCheckResponse nothing;
    CHECK(nothing.action() == wire::FORCE);
}
