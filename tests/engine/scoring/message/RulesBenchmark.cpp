// Applies thousands of rules to every message of a folder, then compares the patterns of each value with PCRE2's
// compiled code, one by one.
//   rules_benchmark FOLDER [RULES]
// The rules are made of words that occur in the messages, so that many of them come close to holding.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include "Dictionary.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/message/ParsedMsg.h"
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <map>

namespace {

/// Of the processor, whatever else the machine does.
double Now() {
  timespec time;
  // Counts the processor time of all threads in the process; time spent waiting for the disk isn't
  // in it.
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  // Seconds with a fraction: 2 s and 500,000,000 ns give 2.5.
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

// Loads the regular files below the folder, one after the other, into the same message object and
// calls use() while it holds the current one. Whatever use() wants to keep it must copy, as the
// next load overwrites the message. A folder that can't be opened throws from the iterator.
// Returns the number of files read.
template <class TUse> size_t ForEachMessage(const char *folder, TParsedMsg &message, TUse use) {
  size_t count = 0;
  for (const auto &entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    message.LoadFromFile(entry.path().string(), true);
    message.ParseWords();
    use();
    ++count;
  }
  return count;
}

/// Words of letters only, so that they are patterns as they stand.
std::vector<std::string> CollectWords(const char *folder) {
  // The map is sorted, so the same folder gives the words in the same order, and MakeTest makes
  // the same rules in each run.
  std::map<std::string, int> counts;
  TParsedMsg message;
  ForEachMessage(folder, message, [&] {
    for (const TBlock word : message.BodyWords)
      if (word.Len > 3 && word.Len < 20 && BlockTestAllBitSet(word, cbLower)) ++counts[word.Str()];
  });
  // Keeps words seen at least four times; with their 4 to 19 letters they are long enough for the
  // two that MakeTest cuts off.
  std::vector<std::string> words;
  for (const auto &[word, count] : counts)
    if (count > 3) words.push_back(word);
  return words;
}

// One comparison of a rule. MakeRules joins the two with =, while ComparePatterns uses the pattern
// alone.
struct TTest {
  std::string Variable, Pattern;
};

// Makes the test from its number alone, without chance, so that the rules and the comparison with
// PCRE2 use the same patterns. The remainder by 12 picks the variable and the shape. Number 19 has
// remainder 7 and gives AdnId with ^, two letters and d{2}, since 19 % 9 + 1 = 2.
TTest MakeTest(const std::vector<std::string> &words, size_t number) {
  // Different steps pick different places: with 100 words, number 20 takes word 40 for step 7 and
  // word 60 for step 13. The list must not be empty, or the remainder divides by zero; main sees
  // to that.
  const auto word = [&](size_t step) { return words[number * step % words.size()]; };
  const std::string letters = word(17).substr(0, 2);
  switch (number % 12) {
  case 0: return {"Subject", "(?i)" + word(7) + " " + word(13)};
  case 1: return {"Subject", "(?i)^" + word(7)};
  case 2: return {"Content", "(?i)" + word(7) + " " + word(13)};
  case 3: return {"Content", "(?i)" + word(7) + "[^.]{1,30}" + word(13)};
  case 4: return {"HttpHost", "(^|\\.)" + word(7) + "\\.(com|net|org)$"};
  case 5: return {"Url", "/" + word(7) + "/[0-9]+"};
  case 6: return {"AdnHtml", "/TA/TR/TD.*" + std::string(1, static_cast<char>('A' + number % 26)) + "/" + letters};
  case 7: return {"AdnId", "^" + letters + "d{" + std::to_string(number % 9 + 1) + "}"};
  case 8: return {"From", "(?i)" + word(7) + "@"};
  case 9: return {"Mailer", "(?i)" + word(7)};
  case 10: return {"Words", "^" + word(7) + "$"};
  default: return {"Linktext", "(?i)" + word(7) + " (here|now)"};
  }
}

std::string MakeRules(const std::vector<std::string> &words, size_t count) {
  std::string rules = "=== Rules: rules\n";
  for (size_t i = 0; i < count; ++i) {
    // Five numbers on, the variable is a different one for all twelve shapes, so the & in the rule
    // joins two variables and doesn't narrow the values of one.
    const TTest first = MakeTest(words, i), second = MakeTest(words, i + 5);
    const std::string text = first.Variable + "=" + first.Pattern;
    rules += "<1>R-" + std::to_string(i) + ":";
    // A third of the rules have one test, the others two. Rule 1 becomes
    // <1>R-1:(Subject=...)&(AdnHtml=...).
    rules += i % 3 == 0 ? text : "(" + text + ")&(" + second.Variable + "=" + second.Pattern + ")";
    rules += '\n';
  }
  return rules;
}

// Runs the section twice over the folder with one dictionary, so that the second round finds the
// rules already parsed and shows the lasting speed.
void TimeRules(const char *folder, std::string_view rules, size_t count) {
  TLsDico dico = MakeDico(rules);
  TParsedMsg message(&dico);
  double reading = 0, judging = 0;
  int32_t fired = 0;
  for (int round = 0; round < 2; ++round) { // the first one also parses the rules
    reading = judging = 0;
    fired = 0;
    const auto start = Now();
    const size_t messages = ForEachMessage(folder, message, [&] {
      const auto begin = Now();
      // With false the run doesn't end at a score limit, so that messages with many hits don't cut
      // the work short.
      fired += message.CheckRuleSection("Rules", false);
      judging += Now() - begin;
    });
    // The total less the time in CheckRuleSection leaves loading, parsing of words and walking
    // through the folder.
    reading = Now() - start - judging;
    std::printf("%s: %zu messages, %zu rules, %d fired: %.0f messages a second; reading the messages: %.0f a second\n",
                round == 0 ? "with parsing" : "parsed", messages, count, fired, static_cast<double>(messages) / judging,
                static_cast<double>(messages) / reading);
  }
}

// Owns a compiled pattern and the memory for its matches. A pattern that PCRE2 can't compile
// leaves code_ null and matches nothing.
class TPcre {
public:
  explicit TPcre(const std::string &pattern) {
    int error;
    PCRE2_SIZE offset;
    // By default $ also matches before a line break at the very end; this option binds it to the
    // end alone.
    code_ = pcre2_compile(reinterpret_cast<PCRE2_SPTR>(pattern.data()), pattern.size(), PCRE2_DOLLAR_ENDONLY, &error,
                          &offset, nullptr);
    // pcre2_match uses the machine code by itself once it exists. If the library has no JIT, the
    // interpreter does the work and the times aren't those of compiled code.
    if (code_) pcre2_jit_compile(code_, PCRE2_JIT_COMPLETE);
    if (code_) data_ = pcre2_match_data_create_from_pattern(code_, nullptr);
  }
  // A copy would free the same two pointers a second time.
  TPcre(const TPcre &) = delete;
  ~TPcre() {
    pcre2_match_data_free(data_);
    pcre2_code_free(code_);
  }
  // Above 0 means a match and below 0 none or an error. 0 would mean too little room for the
  // groups, which can't happen because data_ was sized from the pattern.
  bool Matches(TBlock text) const {
    return code_ && text.Ptr &&
           pcre2_match(code_, reinterpret_cast<PCRE2_SPTR>(text.Ptr), static_cast<size_t>(text.Len), 0, 0, data_,
                       nullptr) > 0;
  }

private:
  pcre2_code *code_ = nullptr;
  // Written by every match although Matches is const, so one object can't serve two threads at
  // once.
  pcre2_match_data *data_ = nullptr;
};

/// The patterns that ask one variable.
struct TPatterns {
  // Programs and Others hold the same patterns in the same order. Own and Pcre are seconds of
  // processor time, and the two match counts are of pairs of value and pattern, so that equal
  // counts show that both engines agree.
  std::vector<TRegExpr::TProgram> Programs;
  std::vector<std::unique_ptr<TPcre>> Others;
  std::unique_ptr<TRegexSet> Set;
  double Own = 0, Pcre = 0;
  size_t OwnMatches = 0, PcreMatches = 0;
};

void ComparePatterns(const char *folder, const std::vector<std::string> &words, size_t count) {
  std::map<std::string, TPatterns> variables;
  for (size_t i = 0; i < count; ++i) {
    const TTest test = MakeTest(words, i);
    variables[test.Variable].Programs.push_back(TRegExpr::Compile(test.Pattern));
    variables[test.Variable].Others.push_back(std::make_unique<TPcre>(test.Pattern));
  }
  // Waits until all patterns are sorted by variable, because a set takes its patterns together
  // when it is built.
  for (auto &[name, patterns] : variables) patterns.Set = std::make_unique<TRegexSet>(patterns.Programs);
  TParsedMsg message;
  TBlockList values;
  ForEachMessage(folder, message, [&] {
    for (auto &[name, patterns] : variables) {
      // Stands before the clock starts, so that working out the values counts for neither side.
      message.SetRegexFields(GetVariableId(name), name, &values);
      auto start = Now();
      for (const TBlock value : values)
        patterns.Set->ForEachPossible(value, [&](size_t number) {
          // The set names patterns that may match, and ExecRegex decides. The bool adds 1 or 0.
          patterns.OwnMatches += ExecRegex(value, (*patterns.Set)[number]);
          // False even after a match, because the count is compared with PCRE2's, which tries all
          // patterns on the value.
          return false;
        });
      patterns.Own += Now() - start;
      start = Now();
      for (const TBlock value : values)
        for (const auto &other : patterns.Others) patterns.PcreMatches += other->Matches(value);
      patterns.Pcre += Now() - start;
    }
  });
  // The percentage is own time over PCRE2's: 50 means half the processor time.
  for (const auto &[name, patterns] : variables)
    std::printf("%-9s %4zu patterns together %7.1f ms, %zu matches; PCRE2 one by one %8.1f ms, %zu: %.0f %%\n",
                name.c_str(), patterns.Programs.size(), patterns.Own * 1e3, patterns.OwnMatches, patterns.Pcre * 1e3,
                patterns.PcreMatches, 100 * patterns.Own / patterns.Pcre);
}

} // namespace

int main(int argc, char **argv) {
  if (argc < 2) return std::fprintf(stderr, "usage: rules_benchmark FOLDER [RULES]\n"), 2;
  // A second argument that isn't a number makes stoul throw.
  const size_t count = argc > 2 ? std::stoul(argv[2]) : 4'000;
  const std::vector<std::string> words = CollectWords(argv[1]);
  // Stops before MakeTest would divide by zero. The list is also empty when there are messages but
  // no word occurs in them more than three times.
  if (words.empty()) return std::fprintf(stderr, "no messages there\n"), 1;
  TimeRules(argv[1], MakeRules(words, count), count);
  ComparePatterns(argv[1], words, count);
}
