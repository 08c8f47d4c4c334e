// Rules of conditional contents in words: who reads a text, "(City is Cologne or Card is Yes) and Points is 100".
#pragma once
#include "message/References.h"
#include <string>

/// A rule that holds for everybody.
bool IsForEverybody(const TRegle &rule);
/// "begins with"; "???" for a comparison that this version doesn't know.
std::string GetActionTextWithIndice(SeekKind kind);
/// "and", "or"
std::string GetJointureTextWithIndice(bool isAnd);

/// "City is Cologne"
std::string SentenceOf(const TRegle &rule);
/// All rules, with brackets where they would be read otherwise: rules apply from left to right.
std::string SentenceOf(const TContenu &content);
