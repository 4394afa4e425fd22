// What a story leaves in the graph, whatever the order in which it is told.

#include <set>

#include "base/testing/test.h"
#include "enrich/stages/facts.h"
#include "enrich/stages/testing/enriched_shard.h"
#include "exec/outcome.h"
#include "graph/builtins/names.h"

namespace kelbrant::enrich {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

struct Turn {
  std::string date;
  std::string text;
  std::vector<ScriptedFact> facts;
};

// Where somebody lives and works, and what they like.
const std::vector<Turn> kStory = {
    {"2021-03-01",
     "I work at Acme and live in Berlin.",
     {{"Ada", "WORKS_AT", "Acme"}, {"Ada", "LIVES_IN", "Berlin"}}},
    {"2021-03-02", "I like tea.", {{"Ada", "LIKES", "tea"}}},
    {"2023-09-15",
     "I started at Globex on 1 September.",
     {{"Ada", "WORKS_AT", "Globex", "2023-09-01"}}},
    {"2024-02-10", "I moved to Lisbon yesterday.", {{"Ada", "LIVES_IN", "Lisbon", "yesterday"}}},
};
const Turn kMoveBack = {"2025-06-01", "I am back in Berlin.", {{"Ada", "LIVES_IN", "Berlin"}}};

void prepare(ScriptedModel& model) {
  for (const Turn& turn : kStory) model.know(turn.text, turn.facts);
  model.know(kMoveBack.text, kMoveBack.facts);
  model.replace("WORKS_AT");
  model.replace("LIVES_IN");
}

TEST(Story, LeavesWhatIsTrueNowAndWhatWasTrueBefore) {
  EnrichedShard shard;
  prepare(shard.model());
  for (const Turn& turn : kStory) shard.tell(turn.date, turn.text);

  EXPECT_THAT(shard.facts(),
              ElementsAre("Ada LIKES tea", "Ada LIVES_IN Lisbon", "Ada WORKS_AT Globex"));
  EXPECT_THAT(shard.facts_as_of("2022-06-01"),
              ElementsAre("Ada LIKES tea", "Ada LIVES_IN Berlin", "Ada WORKS_AT Acme"));
  EXPECT_EQ(shard.search("Ada"), shard.facts());
  EXPECT_THAT(
      shard.search("Ada", "2022-06-01"),
      ElementsAre("Ada LIKES tea", "Ada LIVES_IN Berlin (stale)", "Ada WORKS_AT Acme (stale)"));
  EXPECT_THAT(shard.nodes("Entity"), SizeIs(6)) << "there is one Ada";
  for (const pb::EdgeRecord& fact : shard.edges(graph::etypes::kRelatesTo)) {
    if (shard.shown(fact) == "Ada WORKS_AT Acme") {
      EXPECT_EQ(fact.t_invalid_us, 1693526400000000);
      EXPECT_TRUE(fact.t_expired_us);
    }
  }

  // Back home: the years in between stay as they were.
  shard.tell(kMoveBack.date, kMoveBack.text);
  EXPECT_THAT(shard.facts(),
              ElementsAre("Ada LIKES tea", "Ada LIVES_IN Berlin", "Ada WORKS_AT Globex"));
  EXPECT_THAT(shard.facts_as_of("2022-06-01"),
              ElementsAre("Ada LIKES tea", "Ada LIVES_IN Berlin", "Ada WORKS_AT Acme"));
  EXPECT_THAT(shard.facts_as_of("2024-06-01"),
              ElementsAre("Ada LIKES tea", "Ada LIVES_IN Lisbon", "Ada WORKS_AT Globex"));
}

TEST(Story, LeavesTheSamePresentInAnyOrder) {
  std::vector<Turn> turns{kStory[0], kStory[2], kStory[3], kMoveBack};
  std::ranges::sort(turns, {}, &Turn::date);
  do {
    EnrichedShard shard;
    prepare(shard.model());
    std::string order;
    for (const Turn& turn : turns) {
      if (turn.date == kMoveBack.date && &turn == &turns.back()) {
        EXPECT_THAT(shard.facts(), ElementsAre("Ada LIVES_IN Lisbon", "Ada WORKS_AT Globex"))
            << order;
      }
      shard.tell(turn.date, turn.text);
      order += turn.text + ' ';
    }
    EXPECT_THAT(shard.facts(), ElementsAre("Ada LIVES_IN Berlin", "Ada WORKS_AT Globex")) << order;
  } while (std::ranges::next_permutation(turns, {}, &Turn::date).found);
}

TEST(Story, IsNotDoubledWhenItIsEnrichedAgain) {
  EnrichedShard shard;
  prepare(shard.model());
  std::vector<Episode> episodes;
  for (const Turn& turn : kStory) episodes.push_back(shard.tell(turn.date, turn.text));
  episodes.push_back(shard.tell(kMoveBack.date, kMoveBack.text));

  const auto everything = [&] {
    std::vector<std::string> all;
    for (uint32_t etype = 1; etype < 10; ++etype) {
      for (const pb::EdgeRecord& edge : shard.edges(etype)) {
        all.push_back(fmt::format("{} {} {}", shard.shown(edge), edge.t_valid_us.value_or(0),
                                  edge.t_invalid_us.value_or(0)));
      }
    }
    return all;
  };
  const auto before = everything();
  for (const Episode& episode : episodes) shard.replay(episode);
  EXPECT_EQ(everything(), before);
  EXPECT_THAT(shard.nodes("Entity"), SizeIs(6));
  EXPECT_THAT(shard.nodes("Episodic"), SizeIs(5));
}

// Ada and her old town have more facts than are read for one question.
TEST(Story, IsNotLostAmongManyFacts) {
  EnrichedShard shard;
  prepare(shard.model());
  for (const std::string text : {"Some people", "Other people"}) {
    std::vector<ScriptedFact> facts;
    for (int i = 0; i < 200; ++i) {
      const std::string person = fmt::format("{} {}", text, i);
      facts.push_back({"Ada", "KNOWS", person});
      facts.push_back({person, "LIVES_IN", "Lisbon"});
    }
    shard.model().know(text, std::move(facts));
    shard.tell("2021", text);
  }
  shard.tell(kStory[0].date, kStory[0].text);
  shard.tell(kStory[3].date, kStory[3].text);
  EXPECT_THAT(shard.facts(), Contains("Ada LIVES_IN Lisbon"));
  EXPECT_THAT(shard.facts(), testing::Not(Contains("Ada LIVES_IN Berlin")));
}

TEST(Story, GoesOnAfterAFactWasDeleted) {
  EnrichedShard shard;
  prepare(shard.model());
  for (int i = 0; i < 2; ++i) {
    shard.tell(kStory[1].date, kStory[1].text);
    EXPECT_THAT(shard.facts(), ElementsAre("Ada LIKES tea"));
    must(shard.engine().execute("MATCH ()-[f:RELATES_TO]->() DELETE f"));
    EXPECT_THAT(shard.facts(), IsEmpty());
    if (i == 0) must(shard.engine().execute("MATCH (e:Entity {name: 'tea'}) DETACH DELETE e"));
  }
}

TEST(Story, GoesOnWithWhatHasFaded) {
  EnrichedShard shard;
  prepare(shard.model());
  const auto fade = [&] {  // as DECAY does it
    for (const pb::EdgeRecord& fact : shard.edges(graph::etypes::kRelatesTo)) {
      must(shard.engine().execute(
          fmt::format("MATCH ()-[f {{uuid: '{}'}}]->() SET f.expired_at = 1700000000000000, "
                      "f.degradation_tier = 5",
                      storage::uuid_text(Uuid16::load(fact.edge_uuid.data())))));
    }
  };
  shard.tell(kStory[0].date, kStory[0].text);
  fade();
  shard.tell("2022", kStory[0].text);
  EXPECT_THAT(shard.search("Ada"), ElementsAre("Ada LIVES_IN Berlin", "Ada WORKS_AT Acme"));

  fade();
  shard.tell(kStory[3].date, kStory[3].text);
  EXPECT_THAT(shard.facts_as_of("2025"), testing::Not(Contains("Ada LIVES_IN Berlin")));
}

// What is said about one fact, turn by turn, and what then holds on some dates.
struct Retelling {
  std::string name;
  std::vector<std::pair<std::string, ScriptedFact>> turns;
  std::vector<std::string> holds_on;
  std::vector<std::string> holds_not_on;
};

TEST(Story, KeepsTheBoundsOfFacts) {
  const auto acme = [](std::optional<std::string> from, std::optional<std::string> to) {
    return ScriptedFact{"Ada", "WORKS_AT", "Acme", std::move(from), std::move(to)};
  };
  const std::vector<Retelling> cases = {
      {"no bound that nobody gave", {{"2021", acme({}, {})}}, {"2001", "2030"}, {}},
      {"a start that is said later",
       {{"2021", acme({}, {})}, {"2022", acme("2019", {})}},
       {"2019", "2030"},
       {"2018"}},
      {"the end of what is known",
       {{"2021", acme("2019", {})}, {"2022-05-01", acme({}, "now")}},
       {"2019", "2022-04"},
       {"2022-06"}},
      {"an old turn that arrives late",
       {{"2022-05-01", acme({}, "now")}, {"2021", acme({}, {})}},
       {"2020"},
       {"2022-06"}},
      {"an end before the start hides only that statement",
       {{"2021", acme("2024", "2023")}, {"2022", acme("2019", {})}},
       {"2020", "2030"},
       {"2018"}},
      {"but ends nothing that holds",
       {{"2021", acme("2019", {})}, {"2022", acme("2024", "2023")}},
       {"2020", "2030"},
       {"2018"}},
      {"a second time",
       {{"2021", acme("2019", "2020")}, {"2024", acme("2022", "2023")}},
       {"2019-06", "2022-06"},
       {"2020-06", "2023-06"}},
      {"a year that is named as the end, in which it began",
       {{"2023-09-15", acme("2023-09-01", {})}, {"2024", acme({}, "2023")}},
       {"2023-10"},
       {"2023-08", "2024"}},
      {"an end that is announced",
       {{"2021", acme({}, {})}, {"2022-05-01", acme({}, "2022-06-30")}},
       {"2020", "2022-06-30"},
       {"2022-07-01"}},
      {"a month in which it will end",
       {{"2021", acme({}, {})}, {"2022-05-01", acme({}, "2022-06")}},
       {"2020", "2022-06-30"},
       {"2022-07-01"}},
      {"a spell of what goes on",
       {{"2021", acme({}, {})}, {"2022-05-02", acme("today", "2022-05-06")}},
       {"2020", "2022-05-04", "2023"},
       {}},
      {"a few days",
       {{"2024", acme("2023-05-01", "2023-05-05")}},
       {"2023-05-05"},
       {"2023-04-30", "2023-05-06"}},
      {"one year", {{"2021", acme("2019", "2019")}}, {"2019", "2019-12"}, {"2018", "2020"}},
      {"part of a year", {{"2024", acme("2023-03", "2023")}}, {"2023-12"}, {"2023-02", "2024"}},
      {"an earlier time does not end a later one",
       {{"2021", acme("2020", {})}, {"2024", acme("2015", "2016")}},
       {"2020", "2030"},
       {}},
  };
  for (const Retelling& retelling : cases) {
    SCOPED_TRACE(retelling.name);
    EnrichedShard shard;
    int number = 0;
    for (const auto& [date, fact] : retelling.turns) {
      const std::string text = fmt::format("Turn {}.", ++number);
      shard.model().know(text, {fact});
      shard.tell(date, text);
    }
    for (const std::string& date : retelling.holds_on) {
      EXPECT_THAT(shard.facts_as_of(date), ElementsAre("Ada WORKS_AT Acme")) << date;
    }
    for (const std::string& date : retelling.holds_not_on) {
      EXPECT_THAT(shard.facts_as_of(date), IsEmpty()) << date;
    }
  }
}

TEST(Story, TakesTheLaterDatesOfWhatATurnSaysTwice) {
  EnrichedShard shard;
  shard.model().know("At Acme", {{"Ada", "WORKS_AT", "Acme", "2015", "2018"}});
  shard.model().know("Acme", {{"Ada", "WORKS_AT", "Acme", "2021"}});
  shard.tell("2022", "At Acme. Now I am at Acme again.");
  EXPECT_THAT(shard.facts_as_of("2016"), IsEmpty());
  EXPECT_THAT(shard.facts_as_of("2022"), ElementsAre("Ada WORKS_AT Acme"));
}

TEST(Story, EndsWhatOtherTurnsSaidOnTheSameDay) {
  EnrichedShard shard;
  const auto tell = [&](const std::string& text, ScriptedFact fact) {
    shard.model().know(text, {std::move(fact)});
    shard.tell("2025", text);
  };
  shard.model().replace("LIVES_IN");
  tell("Ada visits Rome.", {"Ada", "VISITS", "Rome"});
  tell("Ada's passport was stolen in Rome.", {"Ada", "VISITS", "Rome"});
  tell("Ada no longer visits Rome.", {"Ada", "VISITS", "Rome", {}, "now"});
  EXPECT_THAT(shard.facts(), IsEmpty());
  tell("Ada lives in Berlin.", {"Ada", "LIVES_IN", "Berlin"});
  tell("Ada's flat in Berlin is small.", {"Ada", "LIVES_IN", "Berlin"});
  tell("Ada lives in Lisbon.", {"Ada", "LIVES_IN", "Lisbon"});
  EXPECT_THAT(shard.facts(), ElementsAre("Ada LIVES_IN Lisbon"));
}

TEST(Story, GoesOnWhenAPlanIsOff) {
  for (const std::string last :
       {"I live in Berlin.", "It is off, I am staying in Berlin.", "I am not going there."}) {
    EnrichedShard shard;
    shard.model().replace("LIVES_IN");
    shard.model().revise("LIVES_IN");
    for (const std::string part : {"with my cat", "I live in Berlin.", "staying in Berlin"}) {
      shard.model().know(part, {{"Ada", "LIVES_IN", "Berlin"}});
    }
    shard.model().know("to Paris", {{"Ada", "LIVES_IN", "Paris", "2021-06-01"}});
    shard.model().know("not going there", {{"Ada", "LIVES_IN", "Paris"}});
    shard.tell("2021-01-01", "I live in Berlin with my cat.");
    shard.tell("2021-05-01", "I am moving to Paris on 1 June.");
    EXPECT_THAT(shard.facts(), ElementsAre("Ada LIVES_IN Paris"));
    shard.tell("2021-05-15", last);
    for (const pb::EdgeRecord& fact : shard.edges(graph::etypes::kRelatesTo)) {
      if (fact.fact.ends_with("not going there")) continue;
      // The plan never held, and all else always does.
      const bool is_plan = fact.fact.ends_with("to Paris");
      EXPECT_EQ(fact.t_valid_us, is_plan ? std::optional(at("2021-06-01")) : std::nullopt) << last;
      EXPECT_EQ(fact.t_invalid_us, fact.t_valid_us) << last << fact.fact;
    }
  }
}

// Ada lives in Berlin, and on 1 June 2091 she is to move.
TEST(Story, KnowsWhereSomebodyWillLive) {
  const auto home = [](std::string date, std::string text, std::string town,
                       std::optional<std::string> from = {}) {
    return Turn{std::move(date), std::move(text), {{"Ada", "LIVES_IN", std::move(town), from}}};
  };
  const std::string june = "2091-06-01";
  const Turn plan = home("2022-01", "To Paris on 1 June.", "Paris", june);
  const Turn stay = home("2022-03", "I am staying in Berlin.", "Berlin");
  const Turn move_earlier =
      home("2022-03", "To Paris on 15 May, not on 1 June.", "Paris", "2091-05-15");
  const Turn denial = home("2022-09", "I am not going to Paris.", "Paris");
  const Turn first = home("2021", "I live in Berlin with my cat.", "Berlin");
  const auto corrects = [](std::string_view text) {
    return denies(text) || text.contains("fell through");
  };
  struct Case {
    std::string name;
    std::vector<Turn> turns;
    std::vector<std::string> known_today;  // also what is to begin
    std::string on_20_may = "Berlin";
    std::string in_july = "Berlin";
  };
  const std::vector<Case> cases = {
      {"a start that is only that of the sentence",
       {home("2022", "I live in Berlin.", "Berlin", "now")},
       {"Berlin"}},
      {"a plan", {plan}, {"Berlin", "Paris"}, "Berlin", "Paris"},
      {"a plan beside which the present is told again",
       {plan, {"2022-05", first.text}},
       {"Berlin", "Paris"},
       "Berlin",
       "Paris"},
      {"a plan that is off", {plan, stay}, {"Berlin"}},
      {"without a word that denies it",
       {plan, home("2022-03", "The move to Paris fell through.", "Paris")},
       {"Berlin"}},
      {"as if it had ended",
       {plan,
        {"2022-03", "I am no longer moving to Paris.", {{"Ada", "LIVES_IN", "Paris", {}, "now"}}}},
       {"Berlin"}},
      {"and stays off", {plan, stay, home("2022-04", "I live in Berlin.", "Berlin")}, {"Berlin"}},
      {"but is made again",
       {plan, stay, {"2022-05", plan.text}},
       {"Berlin", "Paris"},
       "Berlin",
       "Paris"},
      {"a plan with a new date", {plan, move_earlier}, {"Berlin", "Paris"}, "Paris", "Paris"},
      {"that is off", {plan, move_earlier, denial}, {"Berlin"}},
      {"a plan that is put off",
       {plan, home("2022-03", "To Paris on 1 September, not on 1 June.", "Paris", "2091-09-01")},
       {"Berlin", "Paris"}},
      {"two plans that are off",
       {home("2022-01", "To Lyon on 1 June.", "Lyon", june), stay,
        home("2022-05", "To Paris on 1 June.", "Paris", june), denial},
       {"Berlin"}},
      {"a plan in two sentences",
       {plan, home("2022-02", "My flat in Paris is ready in June.", "Paris", june), denial},
       {"Berlin"}},
  };
  for (const Case& story : cases) {
    SCOPED_TRACE(story.name);
    EnrichedShard shard;
    shard.model().replace("LIVES_IN");
    shard.model().know(first.text, first.facts);
    shard.tell(first.date, first.text);
    for (const Turn& turn : story.turns) {
      if (!turn.facts.empty()) shard.model().know(turn.text, turn.facts);
      if (corrects(turn.text)) shard.model().revise("LIVES_IN");
      shard.tell(turn.date, turn.text);
    }
    const auto homes = [&](std::string_view known_on, std::string_view begun_by) {
      std::set<std::string> homes;
      for (const pb::EdgeRecord& fact : shard.edges(graph::etypes::kRelatesTo)) {
        if (corrects(fact.fact) && !fact.fact.contains("To Paris")) continue;
        if (!holds_at(fact, at(known_on)) || fact.t_valid_us > at(begun_by)) continue;
        homes.insert(shard.shown(fact).substr(std::string_view("Ada LIVES_IN ").size()));
      }
      return homes;
    };
    EXPECT_THAT(homes("2090", "2100"), testing::ElementsAreArray(story.known_today));
    EXPECT_THAT(homes("2091-05-20", "2091-05-20"), ElementsAre(story.on_20_may));
    EXPECT_THAT(homes("2091-07", "2091-07"), ElementsAre(story.in_july));
    EXPECT_THAT(shard.facts_as_of("2001"), Contains("Ada LIVES_IN Berlin"));
  }
}

TEST(Story, EndsWhenItWasAnnouncedUnlessThatIsTakenBack) {
  EnrichedShard shard;
  const auto know = [&](std::string text, ScriptedFact fact) {
    shard.model().know(std::move(text), {std::move(fact)});
  };
  know("I work at Acme", {"Ada", "WORKS_AT", "Acme"});
  know("I leave on 30 June", {"Ada", "WORKS_AT", "Acme", {}, "2091-06-30"});
  know("I am staying for good", {"Ada", "WORKS_AT", "Acme"});
  know("I join Globex in September", {"Ada", "WORKS_AT", "Globex", "2091-09"});
  know("I am in sales now", {"Ada", "WORKS_AT", "Acme"});
  shard.tell("2021", "I work at Acme, but I leave on 30 June.");
  EXPECT_THAT(shard.facts(), ElementsAre("Ada WORKS_AT Acme"));
  EXPECT_THAT(shard.facts_as_of("2091-07"), IsEmpty());

  shard.model().revise("WORKS_AT");
  shard.tell("2022", "I am staying for good.");
  EXPECT_THAT(shard.facts_as_of("2091-07"), ElementsAre("Ada WORKS_AT Acme"));

  shard.model().replace("WORKS_AT");
  shard.tell("2023", "I join Globex in September.");
  shard.tell("2024", "I am in sales now.");
  EXPECT_THAT(shard.facts_as_of("2091-08"), ElementsAre("Ada WORKS_AT Acme"));
  EXPECT_THAT(shard.facts_as_of("2091-10"), ElementsAre("Ada WORKS_AT Globex"));
}

// Two sentences of one relation, of which the second corrects the first.
TEST(Story, KeepsUntilWhenHoldsWhatIsCorrected) {
  struct Correction {
    std::string first;
    std::string second;
    std::optional<std::string> since = {};  // as the second says
    std::string first_since = "2021-03";
  };
  const std::vector<Correction> cases = {
      {"Ada takes 50 mg of sertraline.", "Ada takes 100 mg of sertraline."},
      {"Ada takes 50 mg of sertraline.", "Ada takes 100 mg of sertraline.", "2021-03"},
      {"Ada takes 50 mg of sertraline.", "Ada takes 100 mg of sertraline.", "2091-09", "2091-06"},
      {"Ada takes sertraline.", "Ada does not take sertraline."},
      {"Ada nimmt keinen Tee.", "Ada nimmt Tee."},
      {"Ada 不 sertraline.", "Ada sertraline."},
      {"Ada never takes sertraline.", "Ada takes sertraline."},
      {"Ada doesn’t take sertraline.", "Ada does take sertraline."}};
  for (const auto& [first, second, since, first_since] : cases) {
    SCOPED_TRACE(second);
    EnrichedShard shard;
    shard.model().revise("TAKES");
    shard.model().know(first, {{"Ada", "TAKES", "sertraline", first_since}});
    shard.model().know(second, {{"Ada", "TAKES", "sertraline", since}});
    shard.tell("2021-04", first);
    shard.tell("2021-08", second);
    const auto facts = shard.edges(graph::etypes::kRelatesTo);
    ASSERT_THAT(facts, SizeIs(2));
    const int64_t corrected_at = at(since.value_or("2021-08"));
    for (const pb::EdgeRecord& fact : facts) {
      const bool is_first = fact.fact.ends_with(first);
      EXPECT_EQ(fact.t_valid_us, is_first ? at(first_since) : corrected_at);
      EXPECT_EQ(fact.t_invalid_us, is_first ? std::optional(corrected_at) : std::nullopt);
    }
  }
}

// Ada is in Rome again and again, and each time there is something to tell.
TEST(Story, KeepsWhatIsNewWhenItIsToldAgain) {
  EnrichedShard shard;
  ScriptedModel& model = shard.model();
  const auto tell = [&](std::string_view date, const std::string& text, ScriptedFact fact) {
    model.know(text, {std::move(fact)});
    return shard.tell(date, text);
  };
  std::vector<Episode> turns{
      tell("2021", "Ada visits Rome.", {"Ada", "VISITS", "Rome"}),
      tell("2022", "Ada's passport is stolen in Rome.", {"Ada", "VISITS", "Rome"}),
      tell("2023", "Ada visits Rome and its catacombs.", {"Ada", "VISITS", "Rome"}),
      tell("2024", "In Rome, Ada visits catacombs.", {"Ada", "VISITS", "Rome"})};
  EXPECT_THAT(shard.edges(graph::etypes::kRelatesTo), SizeIs(3)) << "the last says nothing new";
  EXPECT_THAT(shard.search("passport"), ElementsAre("Ada VISITS Rome"));
  const auto before = shard.edges(graph::etypes::kRelatesTo);
  for (const Episode& turn : turns) shard.replay(turn);
  EXPECT_EQ(shard.edges(graph::etypes::kRelatesTo), before);

  // What ends one of them ends them all.
  tell("2025", "Ada no longer visits Rome.", {"Ada", "VISITS", "Rome", {}, "now"});
  EXPECT_THAT(shard.facts(), IsEmpty());
  EXPECT_THAT(shard.edges(graph::etypes::kRelatesTo), SizeIs(3)) << "the end is no fact of its own";
}

}  // namespace
}  // namespace kelbrant::enrich
