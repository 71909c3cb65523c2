#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "every_store.h"
#include "model/chat.h"

namespace qv {

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<std::string> texts(const std::vector<ChatMessage>& lines) {
    std::vector<std::string> texts;
    for (const ChatMessage& line : lines) texts.push_back(line.message);
    return texts;
}

}  // namespace

TEST_P(EveryStore, pages_backwards_through_the_chat) {
    const auto anna = add_player("anna");
    const auto bert = add_player("bert");
    const Time long_ago = from_unix_seconds(1'600'000'000);
    std::vector<Storage::Id> ids;
    for (const auto& [player, text] : std::vector<std::pair<Storage::Id, std::string>>{
             {anna, "hello"}, {bert, "100% Hello"}, {anna, "bye"}, {anna, "😀"}}) {
        ChatMessage line;
        line.client_id = player;
        line.client_name = "name";
        line.channel = "TEAM";
        line.message = text;
        line.time_add = long_ago;
        ids.push_back(store->save_chat_message(line));
    }

    EXPECT_THAT(texts(store->get_chat_messages(2, {})), ElementsAre("😀", "bye"));
    EXPECT_THAT(texts(store->get_chat_messages(9, ids[2])), ElementsAre("100% Hello", "hello"));
    EXPECT_THAT(store->get_chat_messages(0, {}), IsEmpty());
    EXPECT_THAT(texts(store->search_chat_messages("hello", {}, 9, {})),
                ElementsAre("100% Hello", "hello"));
    EXPECT_THAT(texts(store->search_chat_messages("hello", anna, 9, ids[3])), ElementsAre("hello"));

    const ChatMessage first = store->get_chat_messages(1, ids[1]).at(0);
    EXPECT_EQ(first.id, ids[0]);
    EXPECT_EQ(first.client_id, anna);
    EXPECT_EQ(first.channel, "TEAM");
    EXPECT_EQ(first.time_add, long_ago);
    EXPECT_FALSE(first.server_id);
}

TEST_P(EveryStore, stores_votes) {
    const auto id = add_player("anna");
    for (const char* map : {"ut4_abbey", "ut4_turnpike"}) {
        VoteRecord vote;
        vote.client_id = id;
        vote.client_name = "anna";
        vote.vote_type = "map";
        vote.vote_data = map;
        store->save_vote(vote);
    }
    const auto votes = store->get_recent_votes(1);
    ASSERT_EQ(votes.size(), 1u);
    EXPECT_EQ(votes[0].vote_data, "ut4_turnpike");
    EXPECT_EQ(votes[0].client_name, "anna");
}

}  // namespace qv
