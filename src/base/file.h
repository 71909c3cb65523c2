#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace qv {

// Reads the whole file. Throws Error with only the system's message.
std::string read_file(const std::filesystem::path& path);
// The same, with nullopt in place of an error.
std::optional<std::string> try_read_file(const std::filesystem::path& path);

// Writes the whole text to an open descriptor. Throws Error with the system's message alone.
void write_all(int file, std::string_view text);

// Atomically replaces the file's content: writes a temporary file next to the target (following
// symbolic links), syncs it and renames it. An existing file keeps its owner and mode; a new one
// gets `mode`. Throws Error, leaving the old file untouched.
void replace_file(const std::filesystem::path& path, std::string_view text, int mode = 0644);
// As replace_file(), for keys and passwords: the mode is 0600 even if the old file had another.
void replace_private_file(const std::filesystem::path& path, std::string_view text);

// "~", also before a "/", becomes the home directory of the user who runs the process (`HOME`, else
// `USERPROFILE`); every other path stays as it is.
std::filesystem::path expand_home(std::string_view path);

}  // namespace qv
