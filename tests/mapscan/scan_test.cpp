#include "mapscan/scan.h"

#include <gmock/gmock.h>

#include "model/maps.h"
#include "storage/create_storage.h"

namespace qv::mapscan {
namespace {

using testing::ElementsAre;
using Names = std::vector<std::string>;

class FinalizeScan : public testing::Test {
protected:
    std::int64_t finalize(std::int64_t second, const ScanOutcome& outcome) {
        return finalize_scan(*storage_, local_server_id, from_unix_seconds(second), outcome);
    }

    Names stored_maps() {
        Names names;
        for (const ServerMap& map : storage_->list_server_maps(local_server_id)) {
            names.push_back(map.map_name + (map.pending_restart ? " (pending)" : ""));
        }
        return names;
    }

    std::unique_ptr<Storage> storage_ = create_storage("sqlite://:memory:");
};

TEST_F(FinalizeScan, replaces_the_maps_but_keeps_those_pending_a_restart) {
    EXPECT_EQ(finalize(100, Names{"ut4_abbey", "ut4_casa"}), 2);
    storage_->mark_server_map_pending(local_server_id, "ut4_new", "ut4_new.pk3",
                                      from_unix_seconds(150));

    EXPECT_EQ(finalize(200, Names{"ut4_casa"}), 2);
    EXPECT_THAT(stored_maps(), ElementsAre("ut4_casa", "ut4_new (pending)"));

    EXPECT_EQ(finalize(300, Names{"ut4_new"}), 1);
    EXPECT_THAT(stored_maps(), ElementsAre("ut4_new"));
    const auto status = storage_->get_server_map_scan(local_server_id).value();
    EXPECT_TRUE(status.last_scan_ok);
    EXPECT_EQ(status.last_scan_at, from_unix_seconds(300));
    EXPECT_EQ(status.map_count, 1);
}

TEST_F(FinalizeScan, records_a_failure_and_keeps_the_maps) {
    finalize(100, Names{"ut4_abbey"});

    EXPECT_THROW(finalize(200, ScanError("timed out")), ScanError);

    EXPECT_THAT(stored_maps(), ElementsAre("ut4_abbey"));
    const auto status = storage_->get_server_map_scan(local_server_id).value();
    EXPECT_FALSE(status.last_scan_ok);
    EXPECT_EQ(status.last_scan_error, "timed out");
    EXPECT_EQ(status.map_count, 0);
}

}  // namespace
}  // namespace qv::mapscan
