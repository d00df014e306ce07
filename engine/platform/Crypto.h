#pragma once
#include <optional>
#include <string>
#include <string_view>

// Hashes, keys and their text forms. Hashes come as raw bytes: Crypto::Hex(Crypto::Sha256(text)).
// From any thread.
class Crypto {
public:
    static std::string Sha1(std::string_view bytes);
    static std::string Sha256(std::string_view bytes);
    static std::string HmacSha256(std::string_view key, std::string_view bytes);
    static std::string Md5(std::string_view bytes);  // for names of things, never for safety

    static std::string RandomBytes(int count);  // from the system's secure source
    static std::string NewGuid();  // "0f8fad5b-d9cb-469f-a165-70867728950e"

    // AES-256 in GCM with a fresh nonce; the key has 32 bytes. None when the bytes were changed or the key is another.
    static std::string Encrypt(std::string_view bytes, std::string_view key);
    static std::optional<std::string> Decrypt(std::string_view encrypted, std::string_view key);

    static std::string Hex(std::string_view bytes);  // lower case
    static std::string HexUpper(std::string_view bytes);
    static std::string Base64(std::string_view bytes);
    // Also the form of web tokens, with - and _ and no =.
    static std::optional<std::string> FromBase64(std::string_view text);
};
