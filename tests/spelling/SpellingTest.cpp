/*
 * Checks the spelling service with its dictionaries: which one is used, what the person teaches
 * it, and a walk through a text with its undo. Answers arrive through callbacks, so the helpers
 * Wrong and Suggestions wait for them and return plain values. A test session holds the folders
 * and the campaign; the service can be replaced on top of it, which stands for a new start of the
 * program. TText plays the widget whose text is walked through.
 */
#include "base/Files.h"
#include "shared/Loc.h"
#include "spelling/SpellWalk.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <filesystem>
#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;

namespace {

class TSpellingTest : public testing::Test {
protected:
  TSpellingTest() {
    // The language comes first, because a new TSpelling chooses its dictionary by it.
    SetLanguage("us");
    LoadLanguage();
    Begin();
  }
  // What is not stored in the session's folders, such as ignored words, is gone afterwards.
  void Begin() { spelling = std::make_unique<TSpelling>(session); }
  std::vector<std::string> Wrong(const std::string &text) {
    std::vector<std::string> words;
    bool answered = false;
    spelling->Check({text}, [&](const TSpelling::TMistakes &mistakes) {
      for (const TSpellMistake &mistake : mistakes.at(0)) words.push_back(mistake.Word);
      answered = true;
    });
    EXPECT_TRUE(WaitUntil([&] { return answered; }));
    return words;
  }
  std::vector<std::string> Suggestions(const std::string &word) {
    std::optional<std::vector<std::string>> words;
    spelling->Suggest(word, [&](const std::vector<std::string> &found) { words = found; });
    EXPECT_TRUE(WaitUntil([&] { return words.has_value(); }));
    return words.value_or(std::vector<std::string>());
  }
  std::string Options() { return ReadFile(session.Folders.ApplicationData() + "Options.Ini"); }

  TTestSession session;
  std::unique_ptr<TSpelling> spelling;
};

/// A text as a widget holds it.
class TText : public TSpellTarget {
public:
  explicit TText(std::vector<std::string> texts) : texts(std::move(texts)) {}
  void Read(std::function<void(const std::vector<std::string> &)> then) override { then(texts); }
  void Select(size_t text, size_t begin, size_t end) override { selected = texts.at(text).substr(begin, end - begin); }
  void Replace(size_t text, size_t begin, size_t end, const std::string &by) override {
    texts.at(text).replace(begin, end - begin, by);
  }
  std::vector<std::string> texts;
  std::string selected;
};

TEST_F(TSpellingTest, EachLanguageBeginsWithItsDictionary) {
  for (const auto &[language, name, right] :
       {std::tuple("fr", "french.adm", "L’été arrive aujourd'hui, c'est l'ordinateur"),
        {"us", "american.adm", "You don't receive John's e-mail"},
        {"de", "german.adm", "Schöne Grüße an die Empfängerliste"},
        {"es", "spanish.adm", "Mañana llegará el envío"}}) {
    // Lets each language begin without stored options, as on a first start.
    DeleteFile(session.Folders.ApplicationData() + "Options.Ini");
    SetLanguage(language);
    Begin();
    EXPECT_TRUE(Wrong(right).empty()) << language;
    // A made-up word must be found, or the empty result above could mean that nothing was checked.
    EXPECT_THAT(Wrong("qwrtzx"), ElementsAre("qwrtzx"));
    EXPECT_THAT(Options(), testing::HasSubstr(std::string("MainDictionaries=") + name + "\r\n"));
  }
}

TEST_F(TSpellingTest, TheDictionaryFollowsTheLanguageUntilSomebodyChooses) {
  const auto right = [&] { return std::pair(Wrong("bonjour").empty(), Wrong("weather").empty()); };
  SetLanguage("fr");
  Begin();
  EXPECT_EQ(right(), std::pair(true, false));
  SetLanguage("us"); // while the program runs
  LoadLanguage();
  EXPECT_EQ(right(), std::pair(false, true));
  TSpellSettings settings = spelling->Settings();
  settings.Rules.RepeatedWords = !settings.Rules.RepeatedWords; // says nothing of dictionaries
  spelling->ChangeSettings(settings);
  SetLanguage("fr");
  Begin();
  EXPECT_EQ(right(), std::pair(true, false));
  // Order matters: 1 adds the American dictionary, and only then may 0 drop the French one, as the
  // last cannot go. From here on a choice exists, and neither language below changes it.
  EXPECT_TRUE(spelling->ToggleDictionary(1));
  EXPECT_TRUE(spelling->ToggleDictionary(0));
  for (const char *language : {"de", "fr"}) {
    SetLanguage(language);
    Begin();
    EXPECT_EQ(right(), std::pair(false, true)) << language;
  }
}

TEST_F(TSpellingTest, TheDictionaryFollowsTheMessage) {
  // Long enough to tell its language. The two words of the next check are not, so they show which
  // dictionary is in use by then.
  const std::string letter = "Le invitamos con una entrada para los socios del museo";
  EXPECT_TRUE(Wrong(letter).empty());
  EXPECT_THAT(Wrong("mañana weather"), ElementsAre("weather"));
  emit session.Campaign.Opened(); // another one
  EXPECT_THAT(Wrong("mañana weather"), ElementsAre("mañana"));
  // An English text settles the message, so the Spanish one after it no longer switches.
  EXPECT_TRUE(Wrong("This is the weather for you and for all of our friends").empty());
  EXPECT_FALSE(Wrong(letter).empty()) << "a quotation";
  emit session.Campaign.Opened();
  EXPECT_TRUE(spelling->ToggleDictionary(2));
  EXPECT_FALSE(Wrong(letter).empty()) << "somebody has chosen";
}

TEST_F(TSpellingTest, OptionsThatCannotBeReadAreToldOncePerMessage) {
  const std::string letter = "Le invitamos con una entrada para los socios del museo";
  EXPECT_TRUE(Wrong("weather").empty());
  const std::string options = session.Folders.ApplicationData() + "Options.Ini";
  DeleteFile(options);
  std::filesystem::create_directory(options);
  int changes = 0;
  QObject::connect(spelling.get(), &TSpelling::Changed, [&] { ++changes; }); // views check again then
  // One signal for three checks: as each signal makes views check again, one per check would never
  // end.
  for (int i = 0; i < 3; ++i) Wrong(letter);
  EXPECT_EQ(changes, 1);
}

TEST_F(TSpellingTest, TickedDictionariesHoldTogetherAndTheLastOneStays) {
  // Number 1 is the American dictionary, the only one ticked, so it must stay.
  EXPECT_FALSE(spelling->ToggleDictionary(1));
  EXPECT_THAT(Wrong("hello bonjour"), ElementsAre("bonjour"));
  EXPECT_TRUE(spelling->ToggleDictionary(2));
  EXPECT_TRUE(spelling->ToggleDictionary(0));
  EXPECT_THAT(Options(), testing::HasSubstr("MainDictionaries=french.adm,american.adm,german.adm\r\n"));
  EXPECT_TRUE(Wrong("hello bonjour Grüße").empty());
  EXPECT_EQ(Suggestions("recieve").at(0), "receive");
}

TEST_F(TSpellingTest, KeepsWhatThePersonSays) {
  spelling->Add("tovarelle");
  spelling->AddCorrection("teh", "the");
  spelling->Learn("blakc", "bleak");
  spelling->IgnoreAll("xyzzyq");
  EXPECT_THAT(Wrong("tovarelle, Tovarelle, TOVARELLE xyzzyq"), ElementsAre());
  // A word added in small letters covers a capital at the beginning and capitals throughout, but
  // not this mixture.
  EXPECT_THAT(Wrong("toVarelle"), ElementsAre("toVarelle"));
  Begin();
  // IgnoreAll lasts as long as the object; added words, corrections and learned suggestions come
  // back after a new start.
  EXPECT_THAT(Wrong("Tovarelle xyzzyq"), ElementsAre("xyzzyq"));
  EXPECT_EQ(Suggestions("blakc").at(0), "bleak");
  EXPECT_THAT(Suggestions("blakc"), Contains("black"));
  std::string right;
  // Teh uses the stored correction and takes over the capital; THis has no entry and is corrected
  // for its second capital.
  for (const auto &[typed, wanted] : {std::pair("Teh", "The"), {"THis", "This"}}) {
    spelling->Correct(typed, [&](const std::string &by) { right = by; });
    EXPECT_TRUE(WaitUntil([&, wanted = std::string(wanted)] { return right == wanted; })) << typed;
  }
}

TEST_F(TSpellingTest, NeverSavesOverWordsThatItCouldNotRead) {
  const std::string file = session.Folders.ApplicationData() + "DCustom.dic";
  ForcePath(file + "/"); // a folder can't be read as a file
  session.Person.Answer(Modal::Ok);
  spelling->PrepareDictionnaries();
  spelling->Add("tovarelle");
  EXPECT_EQ(session.Person.Asked.size(), 2u);
  EXPECT_THAT(Wrong("tovarelle"), ElementsAre("tovarelle"));
}

TEST_F(TSpellingTest, WalksWithEveryCommandAndBack) {
  const std::vector<std::string> texts{"A tset of of it, and blakc", "More blakc tset wordz"};
  TText text(texts);
  TSpellWalk walk(*spelling, text);
  int finished = 0;
  QObject::connect(&walk, &TSpellWalk::Finished, [&] { ++finished; });
  // Waits until the walk has selected the word and returns the word of its current mistake, which
  // must agree.
  const auto at = [&](const char *word) {
    EXPECT_TRUE(WaitUntil([&] { return text.selected == word; })) << word << " " << text.selected;
    return walk.Mistake() ? walk.Mistake()->Word : "";
  };
  walk.Resume();
  EXPECT_EQ(at("tset"), "tset");
  walk.ChangeAll("testing");
  EXPECT_EQ(at("of of"), "of of");
  // An empty replacement drops the repeated word together with one space.
  walk.Change("");
  EXPECT_EQ(at("blakc"), "blakc");
  EXPECT_EQ(text.texts, (std::vector<std::string>{"A testing of it, and blakc", "More blakc testing wordz"}));
  // Also passes over blakc in the second text, so the walk goes on to wordz.
  walk.IgnoreAll();
  EXPECT_EQ(at("wordz"), "wordz");
  walk.AutoCorrect("words");
  EXPECT_EQ(text.texts[1], "More blakc testing words");
  EXPECT_EQ(finished, 1);
  EXPECT_EQ(spelling->Personal().CorrectionOf("wordz"), "words");
  // Undo takes back the stored correction with the change and returns to wordz, which Add then
  // accepts.
  walk.Undo();
  EXPECT_EQ(spelling->Personal().CorrectionOf("wordz"), "");
  walk.Add();
  EXPECT_EQ(finished, 2);
  while (walk.CanUndo()) walk.Undo();
  EXPECT_EQ(text.texts, texts);
  EXPECT_EQ(at("tset"), "tset");
  // The ignored and the added word count as wrong again, so undoing reached the word lists too.
  EXPECT_THAT(Wrong("blakc wordz"), ElementsAre("blakc", "wordz"));

  walk.Ignore();
  EXPECT_EQ(at("of of"), "of of");
  // The tset at 2 was ignored, and the walk goes on from its place in the changed text: a at 18, a
  // space, then tset at 20.
  text.texts[0] = "A tset of it, and a tset"; // written meanwhile
  walk.Resume();
  EXPECT_TRUE(WaitUntil([&] { return walk.Mistake() && walk.Mistake()->Begin == 20; }));
}

} // namespace
