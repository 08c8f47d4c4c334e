/*
 * Checks how texts are recognised as versions of one message, or as different ones, from short
 * sketches instead of the texts themselves. SketchOfWords condenses a text, and the comparisons
 * work on two such strings, some with a third for the former issue or for the numbers.
 * TracesOfWords turns a sketch into strings of which related messages should have at least one in
 * common. Much of the test data shares a greeting or a footer, since such a frame must not make
 * different messages look alike.
 */
#include "campaign/WordSketch.h"
#include "shared/Strings.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

namespace {

const std::string foot =
    "\r\nYou get this newsletter since you are a customer of Martin & Sons, 12 Harbour Street, Bristol. "
    "If you don't want it any more, unsubscribe here: <https://news.example.com/u?c=1>";
// Must stay below foot: globals of one file are initialised in the order of their definitions, and
// this one appends it.
const std::string june =
    "June news\r\nDear {Name}, strawberries are ripe! Pick your own from 8 to 18 o'clock, 3.50 a kilo, and "
    "visit our café in the old barn on Sunday. <https://x.example/june>" +
    foot;

bool IsSame(const std::string &text, const std::string &other) {
  return SayNearlySame(SketchOfWords(text), SketchOfWords(other));
}

} // namespace

TEST(WordSketch, KnowsACorrectedMessageFromTheNextOne) {
  // Case, punctuation, an accent, two numbers and the link differ, and it still counts as the same
  // message. The July text has the same greeting and footer, which must not be enough.
  EXPECT_TRUE(
      IsSame(june, "JUNE NEWS: dear {Name} – strawberries are ripe. Pick your own from 9 to 18 o'clock, 3.90 a kilo, "
                   "and visit our cafe in the old barn on Sunday! <https://x.example/strawberries>" +
                       foot));
  EXPECT_FALSE(
      IsSame(june, "July news\r\nDear {Name}, the first cherries have come. Order them by telephone until Thursday, "
                   "we bring them to your door. <https://x.example/july>" +
                       foot));
  EXPECT_FALSE(IsSame("Hello", "Summer"));
  // Only the link targets differ. In so short a text the words inside the mailto link would weigh
  // heavily if they were counted.
  EXPECT_TRUE(IsSame("Come and see the garden. Unsubscribe <mailto:shop@example.com?subject=No%20more%20news>",
                     "Come and see the garden. Unsubscribe <https://example.com/u>"));
}

TEST(WordSketch, AFewHundredCharactersAreEnoughForALongMessage) {
  const auto words = [](int from, int to) {
    std::string text;
    for (int i = from; i < to; ++i) text += "word" + std::to_string(i) + " ";
    return text;
  };
  EXPECT_LT(SketchOfWords(words(0, 5000)).size(), 1000U);
  // The first pair shares 4900 of 5100 different words, about 96 %, the second 3000 of 7000, about
  // 43 %. The limit for nearly the same has to lie between them, even though a sketch this small
  // can't list all the words.
  EXPECT_TRUE(IsSame(words(0, 5000), words(100, 5100)));
  EXPECT_FALSE(IsSame(words(0, 5000), words(2000, 7000)));
}

TEST(WordSketch, AFewWordsOfAShortMessageAreACorrection) {
  const auto isOther = [](const char *text, const char *later) {
    return SaysSomethingElse(SketchOfWords(text), SketchOfWords(later));
  };
  EXPECT_FALSE(isOther("Sale this mnth", "Sale this month"));
  EXPECT_TRUE(isOther("Sale this month", "The harvest is over: come and taste our apples"));
}

TEST(WordSketch, TracesTellTheSameOfMessagesOfOneFamily) {
  const auto share = [](const std::string &text, const std::string &other, const char *family = "a") {
    const std::vector<std::string> ours = TracesOfWords(SketchOfWords(text), "a"),
                                   theirs = TracesOfWords(SketchOfWords(other), family);
    return std::ranges::find_first_of(ours, theirs) != ours.end();
  };
  // Numbers are 100 apart and only 20 are used, so two texts with different numbers share just the
  // opening sentence. A mistyped day leaves 26 of 27 words equal.
  const auto text = [](int number, const std::string &day) {
    std::string words = "Dear customers, our sale begins on " + day;
    for (int i = 0; i < 20; ++i) words += " word" + std::to_string(100 * number + i);
    return words;
  };
  int same = 0, others = 0;
  for (int i = 0; i < 100; ++i) {
    same += share(text(i, "Mnday"), text(i, "Monday"));
    others += share(text(i, "Monday"), text(i + 1, "Monday"));
  }
  // One common trace is enough for a match, so some pairs may miss or meet by chance; the bounds
  // leave room for that. The last check compares a text with itself, but under two families, which
  // must have no trace in common.
  EXPECT_GE(same, 97);
  EXPECT_LE(others, 5);
  EXPECT_FALSE(share(june, june, "b"));
}

// The frame outweighs the offers, so ShareNewWords looks at what is new since the former issue. In
// the third row Tuesday brings plums 2.90 and cherries 5.40. The colleague's text has them too,
// Friday's has grapes and walnuts instead.
TEST(WordSketch, NewOffersInTheSameFrameAreNoCorrection) {
  const std::string frame = foot +
                            " Opening hours: Monday to Friday from 9 to 18, Saturday from 9 to 13. Phone 0117 555 "
                            "010. Follow us on Facebook and Instagram. All prices include VAT, while stocks last. "
                            "Can't read this message? Open it in your browser.";
  const struct {
    const char *Former, *Tuesday, *Colleague, *Friday;
  } weeks[] = {
      {"Offers of the week: garden chair Oslo 49 pounds, parasol Rimini 89 pounds, table Bergen 129 pounds.",
       "Offers of the week: wheelbarrow Max 59 pounds, hedge trimmer Green 99 pounds, lawn seed 12 pounds.",
       "Our offers of the week: Wheelbarrow Max for 59 pounds, hedge trimmer Green for 99, lawn seeds for 12 pounds!",
       "Offers of the week: barbecue Texas 149 pounds, charcoal 8 pounds, picnic blanket 15 pounds."},
      {"Menu of the week. Monday: lentil soup. Tuesday: roast chicken with rice. Wednesday: lasagne.",
       "Menu of the week. Monday: tomato soup. Tuesday: beef stew with potatoes. Wednesday: risotto.",
       "This week's menu. Monday: tomato soup. Tuesday: beef stew and potatoes. Wednesday: mushroom risotto.",
       "Menu of the week. Monday: pea soup. Tuesday: meatballs with noodles. Wednesday: pancakes."},
      {"This week: apples 2.50, pears 3.20.", "This week: plums 2.90, cherries 5.40.",
       "New this week: cherries 5.40, plums 2.90!", "This week: grapes 4.10, walnuts 7.80."},
      {"Le marché de la semaine : fraises de Plougastel, asperges vertes, fromage de chèvre.",
       "Le marché de la semaine : tomates anciennes, melons de Cavaillon, miel de lavande.",
       "Au marché cette semaine : tomates anciennes, melon de Cavaillon et miel de lavande !",
       "Le marché de la semaine : haricots verts, pêches blanches, saucisson sec."},
  };
  for (const auto &week : weeks) {
    const auto sketch = [&](const char *text) { return SketchOfWords(text + frame); };
    const std::string former = sketch(week.Former), tuesday = sketch(week.Tuesday);
    EXPECT_TRUE(SayNearlySame(sketch(week.Colleague), tuesday)) << week.Colleague;
    EXPECT_TRUE(ShareNewWords(sketch(week.Colleague), tuesday, former)) << week.Colleague;
    EXPECT_FALSE(ShareNewWords(sketch(week.Friday), tuesday, former)) << week.Friday;
    // With the former issue equal to Tuesday's nothing is new, and having no new words to share
    // must not make the texts different. One mistyped word more doesn't change that.
    EXPECT_TRUE(ShareNewWords(tuesday, tuesday, tuesday)) << "the same every week";
    EXPECT_TRUE(ShareNewWords(SketchOfWords(week.Tuesday + frame + " Welcom"), tuesday, tuesday)) << "mistyped";
  }
}

TEST(WordSketch, KnowsTwoVersionsOfOneInvitationFromTwoOffersInOneFrame) {
  // The pairs are tried bare, with a short frame and with a long one, and the frame must not alter
  // the answer.
  const std::string frames[] = {"", " Your shop in {Town}. Unsubscribe", foot + foot + " All prices include VAT."};
  const auto offer = [](const std::string &word, int words) {
    std::string text = "Dear {Name},\nnew in our shop:";
    // A full stop follows each ninth word, so 5 words make no finished sentence, 20 make two and
    // 200 make 22.
    for (int i = 0; i < words; ++i) text += " " + word + std::to_string(i) + (i % 9 == 8 ? "." : "");
    return text;
  };
  std::vector<std::pair<std::string, std::string>> same = {
      {"We meet on Monday at 7 in the cellar.", "We meet on Tuesday at 7 in the cellar."},
      {"Come to our wine tasting in the cellar! It begins at seven, with twelve bottles from Tuscany. Please call us.",
       "Come to the wine tasting in our cellar. It starts at seven, with twelve bottles from Tuscany. Please phone "
       "us."},
      {offer("chair", 100), offer("chair", 100) + " See you soon!"}};
  std::vector<std::pair<std::string, std::string>> others = {
      {"Prices May.pdf\nHello {Name}, see attached.", "Invitation.pdf\nHello {Name}, see attached."},
      {"Today: plums, 20 % off.", "Today: grapes, 30 % off."},
      {"Welcome {First_name}, wine tasting in our cellar begins at seven, reserve your chair by telephone.",
       "Ahoy {First_name}, the river boats sail again from Monday, children travel free on the upper deck."}};
  const std::string evening =
      " The piece is loud, so take care of small ears. Each ticket costs 12 pounds, by card or in coins.";
  // Title, weekday, date and time differ while the wording around them and the two closing
  // sentences are the same. That has to count as another event, although a changed weekday alone,
  // as in the first pair above, does not.
  others.emplace_back("Othello comes to us on Thursday 9 September. Doors open at 18:30." + evening,
                      "Romeo comes to us on Saturday 11 September. Doors open at 19:00." + evening);
  for (const int words : {5, 20, 200}) others.emplace_back(offer("chair", words), offer("boat", words));
  for (const std::string &frame : frames) {
    const auto areSame = [&](const auto &texts) {
      return HaveSameSentences(SketchOfSentences(texts.first + frame), SketchOfSentences(texts.second + frame));
    };
    for (const auto &texts : same) EXPECT_TRUE(areSame(texts)) << texts.second << frame;
    for (const auto &texts : others) EXPECT_FALSE(areSame(texts)) << texts.second << frame;
  }
}

/// Each was copied from last month's.
TEST(WordSketch, TheFrameOfATemplateLeavesNoTraces) {
  const auto text = [&](int number) {
    std::string words = "Dear customers, this is new in our shop:" + foot;
    for (int i = 0; i < 20; ++i) words += " word" + std::to_string(100 * number + i);
    return SketchOfWords(words);
  };
  int same = 0;
  for (int i = 1; i < 300; ++i) {
    // Text 0 plays last month's issue. NewWords takes its greeting and footer out before the
    // traces are made; otherwise neighbours, whose numbered words all differ, could meet in the
    // words of the template.
    const std::vector<std::string> ours = TracesOfWords(NewWords(text(i), text(0)), "a"),
                                   theirs = TracesOfWords(NewWords(text(i + 1), text(0)), "a");
    same += std::ranges::find_first_of(ours, theirs) != ours.end();
  }
  EXPECT_EQ(same, 0);
}

TEST(WordSketch, AnotherDateDaysLaterMakesTheNextIssue) {
  // The misspelt word is needed: a check below corrects it with Replace, which would find nothing
  // to change if it were spelt properly here.
  const std::string text = "Dear members, on Sunday the 7th we play against Leeds at 15:00. Bring your freinds!";
  const auto isNext = [&](const std::string &later) {
    return IsNextIssue(SketchOfWords(text), SketchOfWords(later), SketchOfNumbers(later));
  };
  EXPECT_FALSE(isNext(text));
  EXPECT_FALSE(isNext(Replace(text, "freinds", "friends")));
  EXPECT_FALSE(isNext(text + foot)) << "nothing else was said";
  // One word changes here as in the correction above, but it is a number, and that makes it the
  // next issue. In the last check the 7th and 15:00 stay, and the different wording decides.
  EXPECT_TRUE(isNext(Replace(text, "7th", "14th")));
  EXPECT_TRUE(isNext("Dear members, on the 7th at 15:00 there is cake for everybody in the bar of the club!"));
}

TEST(WordSketch, ReadsWhateverAFileHolds) {
  // Neither a stray character nor a megabyte of them is a proper sketch, and both must give a
  // plain no instead of an error. Two empty sketches count as the same.
  EXPECT_FALSE(SayNearlySame("0", SketchOfWords(june)));
  EXPECT_FALSE(SayNearlySame(std::string(1 << 20, 'z'), SketchOfWords(june)));
  EXPECT_TRUE(SayNearlySame("", ""));
}
