/*
 * Turns a text into one checked file and back. Writing packs the text, encrypts it if asked, takes
 * the check sum of the result and puts the head before it; reading undoes this in the opposite
 * order and throws at the first step that doesn't fit. The key is fetched on the caller's thread
 * before the work is handed over; packing, encryption and disk access then run on a worker. Reads
 * and writes of one PackedFiles share a lock, which Exists and the deletions don't take.
 */
#include "sdk/standin/PackedFiles.h"

#include "engine/async/Worker.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Files.h"
#include "sdk/standin/FileKeychain.h"
#include <brotli/decode.h>
#include <brotli/encode.h>
#include <cstring>
#include <zlib.h>

// ---- Packing

// windowBits as zlib wants it: 31 for gzip, −15 for bare deflate.
static std::string Deflate(std::string_view text, int windowBits) {
    z_stream stream{};
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, windowBits, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        throw IOException("The text can't be packed.");
    // The bound is the worst case for these settings, so it is asked after deflateInit2, and a
    // single deflate call with Z_FINISH has room enough to end.
    std::string packed(deflateBound(&stream, uLong(text.size())), '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = uInt(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = uInt(packed.size());
    const int result = deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    // Frees the stream before the result is judged, so that the throw below leaks nothing.
    deflateEnd(&stream);
    if (result != Z_STREAM_END) throw IOException("The text can't be packed.");
    return packed;
}

static std::string Inflate(std::string_view packed, int windowBits) {
    z_stream stream{};
    if (inflateInit2(&stream, windowBits) != Z_OK) throw IOException("The text can't be unpacked.");
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
    stream.avail_in = uInt(packed.size());
    std::string text;
    int result = Z_OK;
    // The unpacked size isn't known, so the text is gathered in parts: 100000 bytes come as six
    // full parts of 16384 and one of 1696. If the input ends too early, inflate can't go on and
    // returns Z_BUF_ERROR, which ends the loop and throws below.
    while (result == Z_OK) {
        char part[16384];
        stream.next_out = reinterpret_cast<Bytef*>(part);
        stream.avail_out = sizeof part;
        result = inflate(&stream, Z_NO_FLUSH);
        text.append(part, sizeof part - stream.avail_out);
    }
    inflateEnd(&stream);
    if (result != Z_STREAM_END) throw FormatException("A packed text is damaged.");
    return text;
}

static std::string BrotliPack(std::string_view text) {
    size_t size = BrotliEncoderMaxCompressedSize(text.size());
    std::string packed(size + 1, '\0');
    // size goes in as the room available and comes back as the length used.
    if (!BrotliEncoderCompress(5, BROTLI_DEFAULT_WINDOW, BROTLI_MODE_TEXT, text.size(),
            reinterpret_cast<const uint8_t*>(text.data()), &size, reinterpret_cast<uint8_t*>(packed.data())))
        throw IOException("The text can't be packed.");
    packed.resize(size);
    return packed;
}

static std::string BrotliUnpack(std::string_view packed) {
    const std::unique_ptr<BrotliDecoderState, decltype(&BrotliDecoderDestroyInstance)> state(
        BrotliDecoderCreateInstance(nullptr, nullptr, nullptr), &BrotliDecoderDestroyInstance);
    const uint8_t* next = reinterpret_cast<const uint8_t*>(packed.data());
    size_t left = packed.size();
    std::string text;
    for (;;) {
        // Without an output buffer the decoder keeps what it has unpacked and asks for more room;
        // the text is then taken from its own memory.
        size_t space = 0;
        const BrotliDecoderResult result =
            BrotliDecoderDecompressStream(state.get(), &left, &next, &space, nullptr, nullptr);
        // Zero asks for everything that is ready, and the call replaces it with the number of
        // bytes. They belong to the decoder, so they are copied before it runs again.
        size_t size = 0;
        const uint8_t* part = BrotliDecoderTakeOutput(state.get(), &size);
        text.append(reinterpret_cast<const char*>(part), size);
        if (result == BROTLI_DECODER_RESULT_SUCCESS) return text;
        // The whole input was given at the start, so a wish for more input means a text that was
        // cut off.
        if (result != BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT) throw FormatException("A packed text is damaged.");
    }
}

static std::string Pack(const std::string& text, CompressionAlgo algo) {
    switch (algo) {
        case CompressionAlgo::None: return text;
        case CompressionAlgo::GZip: return Deflate(text, 31);
        case CompressionAlgo::Deflate: return Deflate(text, -15);
        case CompressionAlgo::Base64: return Crypto::Base64(text);
        case CompressionAlgo::Brotli: return BrotliPack(text);
    }
    throw ArgumentOutOfRangeException("compressionAlgo");
}

static std::string Unpack(const std::string& packed, CompressionAlgo algo) {
    switch (algo) {
        case CompressionAlgo::None: return packed;
        case CompressionAlgo::GZip: return Inflate(packed, 31);
        case CompressionAlgo::Deflate: return Inflate(packed, -15);
        case CompressionAlgo::Base64:
            if (auto text = Crypto::FromBase64(packed)) return *text;
            throw FormatException("A packed text is damaged.");
        case CompressionAlgo::Brotli: return BrotliUnpack(packed);
    }
    // The number comes from a byte of the file, so it may be one that no case knows.
    throw FormatException("A file is packed in an unknown way.");
}

// ---- Files: "ZTXT", how it is packed, whether it is encrypted, the check sum of the rest, the rest

static constexpr size_t headSize = 10;
static constexpr const char* NoKey = "The key of encrypted files is out of reach.";

static uint32_t CheckSum(std::string_view bytes) {
    return uint32_t(crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), uInt(bytes.size())));
}

// Bytes 0 to 3 are the mark, 4 the packing, 5 the encryption flag, 6 to 9 the check sum, and the
// body starts at 10. An empty key means no encryption.
static std::string ToFile(const std::string& text, CompressionAlgo algo, const std::string& key) {
    std::string body = Pack(text, algo);
    // Packed first, because encrypted bytes have no patterns left to pack.
    if (!key.empty()) body = Crypto::Encrypt(body, key);
    std::string file = "ZTXT";
    file += char(algo);
    file += char(!key.empty());
    // Lowest byte first, whatever the processor's order: 0x11223344 is written as 44 33 22 11.
    for (uint32_t sum = CheckSum(body), i = 0; i < 4; i++) file += char(sum >> 8 * i);
    return file + body;
}

static std::string FromFile(const std::string& file, const std::string& key) {
    if (file.size() < headSize || !file.starts_with("ZTXT"))
        throw FormatException("A file is damaged or of another kind.");
    const std::string body = file.substr(headSize);
    uint32_t sum = 0;
    // The step over uint8_t matters where char is signed: 0xF0 would otherwise widen to 0xFFFFFFF0
    // and spoil the higher bytes.
    for (size_t i = 0; i < 4; i++) sum |= uint32_t(uint8_t(file[6 + i])) << 8 * i;
    // The sum is of the body as stored, so damage is found before the key or an unpacker is
    // needed.
    if (sum != CheckSum(body)) throw FormatException("A file is damaged.");
    // A plain file opens without a key, even while the keychain is out of reach.
    if (!file[5]) return Unpack(body, CompressionAlgo(file[4]));
    if (key.empty()) throw IOException(NoKey);
    const std::optional<std::string> opened = Crypto::Decrypt(body, key);
    if (!opened) throw FormatException("An encrypted file was changed, or belongs to another installation.");
    return Unpack(*opened, CompressionAlgo(file[4]));
}

bool PackedFiles::Exists(const std::string& path) { return Files::Exists(path); }
void PackedFiles::CreateDirectory(const std::string& path) { Files::MakeFolder(path); }
void PackedFiles::DeleteIfExists(const std::string& path) { Files::Delete(path); }

void PackedFiles::DeleteDirectoryIfExists(const std::string& path, bool recursive) {
    // Checked first, since DeleteFolder takes the contents along.
    if (!recursive && !Files::List(path).empty()) throw IOException("The folder is not empty: " + path);
    Files::DeleteFolder(path);
}

// Empty while a new one can't be kept: what it encrypted, nobody could open again.
std::string PackedFiles::Key() {
    static constexpr const char* keyName = "files.key";
    // A stored key counts only if it decodes to exactly 32 bytes; otherwise a new one is made.
    if (auto known = Crypto::FromBase64(keychain->GetString(keyName)); known && known->size() == 32) return *known;
    std::string key = Crypto::RandomBytes(32);
    keychain->SetString(keyName, Crypto::Base64(key));
    // A FileKeychain is asked whether the key reached its file; a keychain of another kind is
    // taken at its word.
    if (auto* file = dynamic_cast<FileKeychain*>(keychain.get()); !file || file->IsSaved()) return key;
    // If it stayed in memory, the next call would find it there and encrypt with it after all.
    keychain->DeleteKey(keyName);
    return "";
}

// The arguments are taken by value, so they live as long as the task, and the shared lock may
// outlast the PackedFiles that started it.
static Task<void> Write(std::shared_ptr<AsyncLock> disk, std::string path, std::string contents, CompressionAlgo algo,
    std::string key, CancellationToken token) {
    // The turn is held until the task ends, so past the wait for the worker. The token can only
    // stop the wait for a turn, not the writing once it has begun.
    AsyncLock::Turn turn = co_await disk->Enter(token);
    auto written = Worker::Run([path, contents, algo, key] { Files::Write(path, ToFile(contents, algo, key)); });
    co_await written;
}

static Task<std::string> Read(
    std::shared_ptr<AsyncLock> disk, std::string path, std::string key, CancellationToken token) {
    AsyncLock::Turn turn = co_await disk->Enter(token);
    auto text = Worker::Run([path, key] {
        std::string file;
        // This tells a missing file, an IOException, from an empty one, which FromFile refuses as
        // damaged.
        if (!Files::Read(path, file)) throw IOException("There is no file " + path);
        return FromFile(file, key);
    });
    co_return co_await text;
}

Task<void> PackedFiles::WriteTextAsync(
    std::string path, std::string contents, CompressionAlgo compressionAlgo, bool encryption, CancellationToken token) {
    std::string key = encryption ? Key() : "";
    // Fails rather than writing unencrypted what was meant to be secret.
    if (encryption && key.empty()) return Task<void>::FromException(IOException(NoKey));
    return Write(disk, std::move(path), std::move(contents), compressionAlgo, std::move(key), std::move(token));
}

Task<std::string> PackedFiles::ReadTextAsync(std::string path, CancellationToken token) {
    // Whether the file is encrypted is known only from its head, so the key is fetched for plain
    // files as well; the first reading may thus create it. An empty key hurts encrypted files
    // only.
    return Read(disk, std::move(path), Key(), std::move(token));
}
