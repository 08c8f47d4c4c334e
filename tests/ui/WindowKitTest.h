// What the tests of the window kit begin with: the look, and the texts of one language.
#pragma once
#include "shared/Loc.h"
#include "ui/Look.h"
#include <gmock/gmock.h>

class TWindowKitTest : public testing::Test {
protected:
  static void SetUpTestSuite() {
    static const bool started = (StartLook(), true);
    ASSERT_TRUE(started);
  }
  void SetUp() override { Speak("us"); }
  static void Speak(const char *language) {
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
  }
};
