#include "base/directory_lock.h"
#include "base/error.h"
#include "base/file.h"
#include "config/config.h"
#include "config/toml_text.h"

namespace qv {

bool rewrite_config(const std::filesystem::path& path, const std::function<void(Json&)>& change) {
    std::error_code error;
    const std::filesystem::path file = std::filesystem::canonical(path, error);
    if (error) throw Error(system_error_text(error.value()));

    const Descriptor lock = lock_directory(file.parent_path());
    Json document = parse_toml_document(read_file(file));
    const std::string unchanged = toml_text(document);
    change(document);
    const std::string text = toml_text(document);
    if (text == unchanged) return false;

    QuorvaneConfig::from_text(text);  // refuses what would no longer load
    replace_file(file, text);
    return true;
}

bool QuorvaneConfig::migrate_update_enabled_default(const std::filesystem::path& path) {
    return rewrite_config(path, [](Json& file) {
        if (file.contains(Json::json_pointer("/update/disabled_by_master"))) return;
        const auto enabled = Json::json_pointer("/update/enabled");
        if (file.contains(enabled) && file[enabled] == false) file[enabled] = true;
    });
}

}  // namespace qv
