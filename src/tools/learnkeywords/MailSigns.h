// What the keyword database finds in a collection of mails, as numbers to learn from.
#pragma once
#include "engine/scoring/words/LsDico.h"
#include <string>
#include <vector>

/// A line of the database that may get a weight.
struct TSign {
  std::string Section, Text; // as it was written, without a score
  int Direction = 0;         // 1: may only speak against a message, -1: only for it
  size_t Uses = 0;           // in how many mails it was found
};

struct TLearnedMail {
  struct TFound {
    size_t Sign;
    float Count;
  };
  std::string Path, Source; // Source: who sent it, as far as that can be told
  bool Unwanted = false;
  bool Invented = false; // to teach what ordinary is, not to measure it
  bool OfMany = false;   // its source has sent a large part of all mails
  std::vector<TFound> Found;
};

/// The sections of the group "Unwanted", in the order they are written.
inline constexpr const char *SignSections[] = {"Unwanted-Words", "Unwanted-SubjectWords", "Unwanted-AliasWords",
                                               "Unwanted-Regex"};

class TMailSigns {
public:
  /// Uses the bytes where they lie.
  explicit TMailSigns(TBlock database);

  std::vector<TSign> Signs;
  std::vector<TLearnedMail> Mails;

  void Read(const std::string &path, const std::string &bytes, bool unwanted);
  /// When all are read.
  void FindLargeSources();

private:
  TLsDico dico_;
};
