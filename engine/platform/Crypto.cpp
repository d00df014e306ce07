/*
 * Wraps OpenSSL for hashes, random bytes and AES-256-GCM, and writes the text forms hex and Base64
 * itself. Results travel as std::string buffers that are sized first and then filled by the
 * library. Check turns a refusal by OpenSSL into an exception, while Decrypt and FromBase64 answer
 * unusable input with nullopt. An encrypted message carries its own nonce and tag, so Decrypt
 * needs only the message and the key.
 */
#include "engine/platform/Crypto.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Text.h"
#include "engine/scene/Run.h"
#include <algorithm>
#include <memory>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>

// Workers may use OpenSSL until the program's very end, so it is never taken down. This has to be its first call.
static StartupHook begin(
    StartupPhase::Earliest, -1001, "cryptography", [] { OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr); });

static const unsigned char* Bytes(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
// Chosen for a string that may be written to; it must already have its full size, since OpenSSL
// writes straight into its characters.
static unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
static void Check(bool isDone) {
    if (!isDone) throw InvalidOperationException("The crypto library refused to work.");
}

static std::string Digest(std::string_view bytes, const EVP_MD* kind) {
    // The length follows from the kind: 20 bytes for SHA-1, 32 for SHA-256, 16 for MD5.
    std::string digest(size_t(EVP_MD_get_size(kind)), '\0');
    Check(EVP_Digest(bytes.data(), bytes.size(), Bytes(digest), nullptr, kind, nullptr));
    return digest;
}
std::string Crypto::Sha1(std::string_view bytes) { return Digest(bytes, EVP_sha1()); }
std::string Crypto::Sha256(std::string_view bytes) { return Digest(bytes, EVP_sha256()); }
std::string Crypto::Md5(std::string_view bytes) { return Digest(bytes, EVP_md5()); }
std::string Crypto::HmacSha256(std::string_view key, std::string_view bytes) {
    std::string digest(32, '\0');
    // HMAC returns a pointer, null on failure, which becomes the bool that Check wants.
    Check(HMAC(EVP_sha256(), key.data(), int(key.size()), Bytes(bytes), bytes.size(), Bytes(digest), nullptr));
    return digest;
}

std::string Crypto::RandomBytes(int count) {
    std::string bytes(size_t(count), '\0');
    // RAND_bytes can also fail with -1, which would pass as true without the comparison.
    Check(RAND_bytes(Bytes(bytes), count) == 1);
    return bytes;
}

std::string Crypto::NewGuid() {
    std::string bytes = RandomBytes(16);
    // The upper four bits become 4, so 0xff turns into 0x4f. In byte 8 the top two bits become 10,
    // so 0xff turns into 0xbf.
    bytes[6] = char((bytes[6] & 0x0f) | 0x40);              // version 4: random
    bytes[8] = char((bytes[8] & 0x3f) | 0x80);
    std::string text = Hex(bytes);
    // From right to left, so that a dash put in doesn't shift the places still to come. The 32
    // digits become 36 characters.
    for (const size_t place : {20, 16, 12, 8}) text.insert(place, 1, '-');
    return text;
}

// ---- encryption: nonce, encrypted bytes, tag

static constexpr int nonceSize = 12, tagSize = 16;

namespace {
// Holds the state of one message in one direction: construct, Run, then Finish. The nonce must
// have 12 bytes, the length GCM reads by default, and that isn't checked here.
struct Cipher {
    Cipher(std::string_view key, std::string_view nonce, bool encrypts) {
        if (key.size() != 32) throw ArgumentException("An encryption key has 32 bytes.", "key");
        // The context is made before this body runs, and a failed allocation stops at the first
        // operand. If Check throws, the unique_ptr still frees it.
        Check(context &&
              EVP_CipherInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(nonce), encrypts));
    }
    std::string Run(std::string_view bytes) const {
        // GCM encrypts without padding, so the result is as long as the input.
        std::string result(bytes.size(), '\0');
        int length = 0;
        Check(
            bytes.empty() || EVP_CipherUpdate(context.get(), Bytes(result), &length, Bytes(bytes), int(bytes.size())));
        return result;
    }
    // When decrypting, this is where the tag is compared. It returns false instead of throwing,
    // because a wrong tag is an expected answer for Decrypt.
    bool Finish() const {
        unsigned char rest[16];
        int length = 0;
        return EVP_CipherFinal_ex(context.get(), rest, &length) == 1;
    }
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context{EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free};
};
}

std::string Crypto::Encrypt(std::string_view bytes, std::string_view key) {
    const std::string nonce = RandomBytes(nonceSize);
    const Cipher cipher(key, nonce, true);
    const std::string encrypted = cipher.Run(bytes);
    std::string tag(tagSize, '\0');
    // The tag exists only after Finish, so the order of the two operands matters.
    Check(cipher.Finish() && EVP_CIPHER_CTX_ctrl(cipher.context.get(), EVP_CTRL_GCM_GET_TAG, tagSize, tag.data()) == 1);
    // Decrypt cuts the message by these positions: 5 bytes of content give 12 + 5 + 16 = 33.
    return nonce + encrypted + tag;
}

std::optional<std::string> Crypto::Decrypt(std::string_view encrypted, std::string_view key) {
    // Exactly 28 bytes are still valid and stand for empty content.
    if (encrypted.size() < nonceSize + tagSize) return std::nullopt;
    // A key of the wrong length throws here, unlike a wrong key of 32 bytes, which ends in
    // nullopt.
    const Cipher cipher(key, encrypted.substr(0, nonceSize), false);
    std::string tag(encrypted.substr(encrypted.size() - tagSize));
    std::string bytes = cipher.Run(encrypted.substr(nonceSize, encrypted.size() - nonceSize - tagSize));
    // Has to come before Finish, which compares against this tag. Until then the decrypted bytes
    // are unproven and must not leave this method.
    Check(EVP_CIPHER_CTX_ctrl(cipher.context.get(), EVP_CTRL_GCM_SET_TAG, tagSize, tag.data()) == 1);
    return cipher.Finish() ? std::optional(std::move(bytes)) : std::nullopt;
}

// ---- text forms

std::string Crypto::Hex(std::string_view bytes) {
    std::string text;
    for (const char byte : bytes) {
        // The & 15 also drops the sign bits that a negative char brings along when shifted.
        text += "0123456789abcdef"[byte >> 4 & 15];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}
std::string Crypto::HexUpper(std::string_view bytes) { return ToUpper(Hex(bytes)); }

static constexpr std::string_view base64Letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::string Crypto::Base64(std::string_view bytes) {
    // Rounded up to whole groups of four and filled with =, so the loop only overwrites what
    // carries bits.
    std::string text((bytes.size() + 2) / 3 * 4, '=');
    for (size_t i = 0; i * 6 < bytes.size() * 8; i++) {     // six bits a letter
        const size_t first = i * 6 / 8, shift = i * 6 % 8;
        // Two neighboring bytes form 16 bits, from which six are taken. The single byte M, 77,
        // gives 19 and 16, hence TQ==.
        const int pair = static_cast<unsigned char>(bytes[first]) << 8 |
                         (first + 1 < bytes.size() ? static_cast<unsigned char>(bytes[first + 1]) : 0);
        text[i] = base64Letters[size_t(pair >> (10 - shift) & 63)];
    }
    return text;
}

std::optional<std::string> Crypto::FromBase64(std::string_view text) {
    const size_t end = text.find_last_not_of('=');
    const size_t letters = end == text.npos ? 0 : end + 1;
    // One letter over a group of four holds just 6 bits, too few for a byte. The = may be left out
    // altogether, but if there is one the whole length must fit: TQ and TQ== pass, TQ= doesn't.
    if (letters % 4 == 1 || text.size() - letters > 2 || (letters < text.size() && text.size() % 4))
        return std::nullopt;
    std::string bytes;
    uint32_t bits = 0;
    for (size_t i = 0; i < letters; i++) {
        const char letter = text[i] == '-' ? '+' : text[i] == '_' ? '/' : text[i];
        const size_t value = base64Letters.find(letter);
        // This also turns away an = between letters, since only those at the end were cut off.
        if (value == base64Letters.npos) return std::nullopt;
        bits = bits << 6 | uint32_t(value);
        // The first letter of a group completes no byte; the next three do, with 4, 2 and 0 bits
        // left over. For TQ, (19 * 64 + 16) >> 4 is 77, or M. Older bits run out at the top of
        // bits without harm.
        if (i % 4) bytes += char(bits >> (6 - 2 * (i % 4)));
    }
    return bytes;
}
