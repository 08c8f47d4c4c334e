/*
 * Checks that a greeting written as text is recognised again, in four languages and in both the
 * short and the long form. Language and form are settings of the whole process, so the tests set
 * them before asking.
 */
#include "shared/Greetings.h"
#include "shared/Loc.h"
#include <gtest/gtest.h>

TEST(Greetings, EveryFormIsRecognisedInEveryLanguage) {
  for (const char *language : {"fr", "us", "de", "es"}) {
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
    for (const bool useShort : {true, false}) {
      SetUseShortGreeting(useShort);
      // Starts at 1 because 0 is None, whose text is empty and can't be told from an unknown one.
      for (int i = 1; i < GreetingCount; ++i) {
        const std::string text = GetGreetingToWriteInQV(static_cast<Greeting>(i));
        EXPECT_EQ(static_cast<int>(GetTCiviliteWithGreetingQV(text)), i) << language << " " << text;
      }
    }
  }
  // Back to the short form, which would otherwise stay changed for later tests.
  SetUseShortGreeting(true);
}

TEST(Greetings, HaveAShortAndALongForm) {
  SetLanguage("fr");
  ASSERT_TRUE(LoadLanguage());
  EXPECT_EQ(GetGreetingLabel(Greeting::Woman), "Mme");
  SetUseShortGreeting(false);
  EXPECT_EQ(GetGreetingLabel(Greeting::Woman), "Madame");
  SetUseShortGreeting(true);
  EXPECT_EQ(GetGreetingToWriteInQV(Greeting::None), "");
  EXPECT_EQ(GetGreetingLabel(static_cast<Greeting>(9)), "");
  EXPECT_EQ(GetTCiviliteWithGreetingQV("MADAME"), Greeting::Woman);
  EXPECT_EQ(GetTCiviliteWithGreetingQV("Docteur"), Greeting::None);
  EXPECT_EQ(GetTCiviliteWithGreetingQV(""), Greeting::None);
  EXPECT_EQ(GreetingChoices()[0] + GreetingChoices()[8], "< Aucune >Mlle");
}
