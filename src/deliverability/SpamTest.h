// Would the filters of the people take the message for spam? The scoring library judges it as their mail programs do; it
// lies beside the program and is loaded at the first test.
#pragma once
#include <string>

enum class SpamVerdict { NotSpam, Spam, Unknown };

struct TSpamOpinion {
  SpamVerdict Verdict = SpamVerdict::Unknown;
  std::string Cause; // "name (points);...", see SpamReasons.h
};

class TSpamTest {
public:
  explicit TSpamTest(std::string library = DefaultLibrary()) : library_(std::move(library)) {}
  static std::string DefaultLibrary();

  /// `message` as it will leave for that address. Unknown when the library is missing or fails.
  TSpamOpinion Judge(const std::string &message, const std::string &recipient) const;

private:
  std::string library_;
};
