#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "model/maps.h"
#include "net/http_client.h"

// The HTML directory listing of a map repository.
namespace qv::maprepo {

// The bytes in a size column such as "123", "1.5K" or "2G"; nullopt for "-" and anything else.
std::optional<std::int64_t> parse_size(std::string_view text);

// One entry for each link to a ".pk3" file in the listed directory, in page order. `url` is the
// listing's address and ends in "/". Throws Error when the page exceeds the pattern limits: a
// partial result would remove maps from the catalog.
std::vector<MapRepoEntry> parse_listing(std::string_view html, std::string_view url, Time seen_at);

// Sorts by file name and keeps the first entry of each name.
void remove_duplicates(std::vector<MapRepoEntry>& entries);

// The entries of one repository, sorted and without duplicates. Throws Error.
std::vector<MapRepoEntry> fetch_index(const net::HttpClient& client, const std::string& source,
                                      const std::stop_token& stop = {});

}  // namespace qv::maprepo
