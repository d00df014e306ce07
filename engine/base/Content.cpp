#include "engine/base/Content.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

// In the working folder, else beside the program or above it. Other projects have a folder of that name, too, and so
// have the tests and benchmarks of this one.
static fs::path FindRoot() {
    std::error_code error;
    if (fs::is_directory("content/fonts", error)) return "content";
    for (fs::path at = fs::read_symlink("/proc/self/exe", error).parent_path(); at.has_relative_path();
        at = at.parent_path())
        if (fs::is_directory(at / "content/fonts", error)) return at / "content";
    return "content";
}

static std::vector<fs::path>& Folders() {
    static auto& folders = *new std::vector<fs::path>{FindRoot()};  // never destroyed: workers may still read
    return folders;
}

void Content::AddFolder(const std::string& path) {
    const fs::path folder = Folders().front().parent_path() / path;
    if (std::find(Folders().begin(), Folders().end(), folder) == Folders().end()) Folders().push_back(folder);
}

std::string Content::FullPath(std::string_view path) {
    std::error_code error;
    for (const fs::path& folder : Folders())
        if (fs::exists(folder / path, error)) return folder / path;
    return Folders().front() / path;
}

bool Content::Exists(std::string_view path) {
    std::error_code error;
    return fs::exists(FullPath(path), error);
}

bool Content::Read(std::string_view path, std::string& bytes) {
    std::ifstream file(FullPath(path), std::ios::binary | std::ios::ate);
    const std::streamoff size = file.tellg();
    if (!file || size < 0 || size == std::streamoff(SIZE_MAX >> 1)) return false;  // a folder opens, but has no size
    bytes.resize(size_t(size));
    file.seekg(0);
    return bool(file.read(bytes.data(), size));
}

std::vector<std::string> Content::List(std::string_view folder, std::string_view ending) {
    std::vector<std::string> files;
    std::error_code error;
    for (const fs::path& root : Folders())
        for (fs::recursive_directory_iterator at(root / folder, error), end; !error && at != end; at.increment(error)) {
            std::string path = at->path().lexically_relative(root).generic_string();
            if (path.ends_with(ending) && at->is_regular_file(error)) files.push_back(std::move(path));
        }
    std::sort(files.begin(), files.end());
    files.erase(std::unique(files.begin(), files.end()), files.end());
    return files;
}
