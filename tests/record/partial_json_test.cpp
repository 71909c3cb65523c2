#include "record/partial_json.h"

#include <gtest/gtest.h>

#include "record/table.h"

namespace qv::record {
namespace {

struct IdHead {
    std::int64_t id = 0;

    QV_RECORD(IdHead, QV_FIELD(id));
};

TEST(PartialJson, reads_the_head_of_both_forms_of_a_record) {
    for (const auto body : {R"({"rest": [{"id": 1}], "id": 7})", R"([7, [{"id": 1}], 2])", "[7]"}) {
        EXPECT_EQ(from_body_head<IdHead>(body).id, 7) << body;
    }
    for (const auto body : {R"({"id": 7, "id": 8})", "{}", "[]", R"([{"": {}}])", "7"}) {
        EXPECT_THROW(from_body_head<IdHead>(body), ReadError) << body;
    }
}

TEST(PartialJson, finds_the_same_text_as_a_full_parse) {
    for (const auto body :
         {R"({"a": {"path": "inner"}, "p\u0061th": "x\ny", "b": "\t"})", R"({"path": ["x"]})",
          R"({"path": "x", "path": 1})", R"({"path": 1, "path": "x"})", R"(["x"])", "null", "{}"}) {
        EXPECT_EQ(text_in_body(body, "path"), text_at(from_body<Json>(body), "path")) << body;
    }
    for (const auto body : {"", R"({"path": "x", )", "[1,]"}) {
        EXPECT_THROW(text_in_body(body, "path"), ReadError) << body;
    }
}

}  // namespace
}  // namespace qv::record
