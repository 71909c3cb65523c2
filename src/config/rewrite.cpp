#include "base/error.h"
#include "base/file.h"
#include "base/file_lock.h"
#include "config/config.h"
#include "config/rewrite_error.h"
#include "config/toml_text.h"

namespace qv {

namespace {

template <class Work>
auto run_step(RewriteError::Step step, Work&& work) {
    try {
        return work();
    } catch (const Error& error) {
        throw RewriteError(step, error.what());
    }
}

}  // namespace

bool rewrite_config(const std::filesystem::path& path, const std::function<void(Json&)>& change) {
    using enum RewriteError::Step;
    std::error_code error;
    const std::filesystem::path file = std::filesystem::canonical(path, error);
    if (error) throw RewriteError(Read, system_error_text(error.value()));

    const Descriptor lock = run_step(Read, [&] { return lock_for_replacement(file); });
    const std::string old_text = run_step(Read, [&] { return read_file(file); });
    Json document = run_step(Parse, [&] { return parse_toml_document(old_text); });
    const std::string unchanged = toml_text(document);
    change(document);
    const std::string text = run_step(Validate, [&] { return toml_text(document); });
    if (text == unchanged) return false;

    run_step(Validate, [&] { QuorvaneConfig::from_text(text); });
    run_step(Write, [&] { replace_file(file, text); });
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
