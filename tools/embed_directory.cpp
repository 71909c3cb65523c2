// Generates C++ source that contains every file of a directory, compressed: embed_directory
// DIRECTORY OUTPUT
#include <zlib.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

namespace fs = std::filesystem;

std::string read(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    std::string text{std::istreambuf_iterator<char>(file), {}};
    if (!file) throw std::runtime_error("cannot read " + path.string());
    return text;
}

std::string gzip(std::string text) {
    constexpr int gzip_format = 15 + 16;
    z_stream stream{};
    deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, gzip_format, 9, Z_DEFAULT_STRATEGY);
    std::string packed(deflateBound(&stream, text.size()), '\0');
    stream.next_in = reinterpret_cast<Bytef*>(text.data());
    stream.avail_in = static_cast<uInt>(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    const int result = deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    if (result != Z_STREAM_END) throw std::runtime_error("cannot compress");
    return packed;
}

// FNV-1a, used as the ETag.
std::uint64_t hash(const std::string& text) {
    std::uint64_t value = 14695981039346656037U;
    for (const unsigned char byte : text) value = (value ^ byte) * 1099511628211U;
    return value;
}

// Escapes the bytes for a C++ string literal.
std::string escaped(const std::string& bytes) {
    std::string text;
    char octal[5];
    for (const unsigned char byte : bytes) {
        std::snprintf(octal, sizeof(octal), "\\%03o", byte);
        text += octal;
    }
    return text;
}

void embed(const fs::path& directory, const fs::path& output) {
    std::vector<fs::path> paths;
    for (const auto& entry : fs::recursive_directory_iterator(directory)) {
        if (entry.is_regular_file()) paths.push_back(fs::relative(entry.path(), directory));
    }
    std::ranges::sort(paths);

    std::ofstream source(output);
    source << "#include <array>\n\n#include \"web/embedded_file.h\"\n\nnamespace qv::web {\n\n"
           << "std::span<const EmbeddedFile> embedded_files() {\n"
           << "    static constexpr std::array<EmbeddedFile, " << paths.size() << "> files = {{\n";
    for (const fs::path& path : paths) {
        const std::string text = read(directory / path);
        const std::string packed = gzip(text);
        source << "        {\"/" << escaped(path.generic_string()) << "\", {\"" << escaped(packed)
               << "\", " << packed.size() << "}, " << text.size() << ", \"" << std::hex
               << hash(text) << std::dec << "\"},\n";
    }
    source << "    }};\n    return files;\n}\n\n}  // namespace qv::web\n";
    if (!source.flush()) throw std::runtime_error("cannot write " + output.string());
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 3) {
        std::cerr << "usage: embed_directory DIRECTORY OUTPUT\n";
        return 2;
    }
    try {
        embed(arguments[1], arguments[2]);
    } catch (const std::exception& error) {
        std::cerr << "embed_directory: " << error.what() << '\n';
        return 1;
    }
}
