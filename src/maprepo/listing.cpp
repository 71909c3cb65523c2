#include "maprepo/listing.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <limits>

#include "base/pattern.h"
#include "base/text.h"

namespace qv::maprepo {
namespace {

double unit_factor(char unit) {
    if (unit == 'K' || unit == 'k') return 0x1p10;
    if (unit == 'M' || unit == 'm') return 0x1p20;
    if (unit == 'G' || unit == 'g') return 0x1p30;
    return 1;
}

}  // namespace

std::optional<std::int64_t> parse_size(std::string_view text) {
    text = trim(text);
    double factor = 1;
    if (!text.empty() && std::isalpha(static_cast<unsigned char>(text.back()))) {
        factor = unit_factor(text.back());
        text.remove_suffix(1);
    }
    if (text.find_first_not_of("0123456789.") != text.npos) return std::nullopt;

    double number = 0;
    const char* const end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number);
    if (result.ec != std::errc{} || result.ptr != end) return std::nullopt;
    const double bytes = number * factor;
    return bytes < 0x1p63 ? static_cast<std::int64_t>(bytes)
                          : std::numeric_limits<std::int64_t>::max();
}

std::vector<MapRepoEntry> parse_listing(std::string_view html, std::string_view url, Time seen_at) {
    // (*SKIP) keeps the search linear on a page of unclosed tags.
    static const Pattern link(
        R"re((?i)<a\s+href="([^"?#/][^"?#/]*\.pk3)"[^>]*+(*SKIP)>[^<]*</a>\s*([^<\r\n]*))re");
    static const Pattern date_and_size(
        R"((?i)(\d{4}-\d{2}-\d{2}\s+\d{2}:\d{2}(?::\d{2})?|\d{1,2}-[A-Za-z]{3}-\d{4}\s+\d{2}:\d{2}))"
        R"(\s+([\d\.]+[KMG]?|-))");

    const std::string page = repair_utf8(html);
    std::vector<MapRepoEntry> entries;
    for (const Pattern::Match& match : link.match_all(page)) {
        MapRepoEntry entry;
        entry.filename = trim(match[1]);
        if (entry.filename.find('\\') != std::string::npos) continue;
        if (const auto columns = date_and_size.match_all(match[2]); !columns.empty()) {
            entry.mtime = columns.front()[1];
            entry.size = parse_size(columns.front()[2]);
        }
        entry.source_url = std::string(url) + entry.filename;
        entry.last_seen_at = seen_at;
        entries.push_back(std::move(entry));
    }
    return entries;
}

void remove_duplicates(std::vector<MapRepoEntry>& entries) {
    std::ranges::stable_sort(entries, {}, &MapRepoEntry::filename);
    const auto repeats = std::ranges::unique(entries, {}, &MapRepoEntry::filename);
    entries.erase(repeats.begin(), repeats.end());
}

std::vector<MapRepoEntry> fetch_index(const net::HttpClient& client, const std::string& source,
                                      const std::stop_token& stop) {
    const std::string url = source.ends_with('/') ? source : source + "/";
    const net::HttpResponse response = client.get(url, stop);
    if (!response.ok()) throw Error("HTTP {} fetching {}", response.status_text(), url);

    std::vector<MapRepoEntry> entries = parse_listing(response.body, url, now());
    remove_duplicates(entries);
    return entries;
}

}  // namespace qv::maprepo
