// Times the patterns of KeywordPatterns.h over a folder of messages, one by one beside PCRE2's interpreter, then all
// of them together beside PCRE2's compiled code.
//   regex_benchmark FOLDER [-v]     -v lists each pattern with its two times
// A pattern counts when both find it in the same messages.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string_view>
#include <vector>

#include "engine/regex/KeywordPatterns.h"
#include "engine/regex/RegexSet.h"

namespace {

constexpr int rounds = 5;

// Owns a compiled pattern and the buffer for its matches. A pattern that PCRE2 refuses leaves both
// pointers null, and Matches then answers false.
class TPcre {
public:
  explicit TPcre(const char *pattern, bool compiled = false) {
    int error;
    PCRE2_SIZE offset;
    // PCRE2_DOLLAR_ENDONLY makes $ match only at the very end. By default PCRE2 also lets it match
    // before a final newline.
    code_ = pcre2_compile(reinterpret_cast<PCRE2_SPTR>(pattern), PCRE2_ZERO_TERMINATED, PCRE2_DOLLAR_ENDONLY, &error,
                          &offset, nullptr);
    // pcre2_match uses the machine code by itself once it exists. If this step fails, it goes on
    // with the interpreter.
    if (code_ && compiled) pcre2_jit_compile(code_, PCRE2_JIT_COMPLETE);
    if (code_) data_ = pcre2_match_data_create_from_pattern(code_, nullptr);
  }
  // A copy would free the same two pointers twice.
  TPcre(const TPcre &) = delete;
  ~TPcre() {
    pcre2_match_data_free(data_);
    pcre2_code_free(code_);
  }
  // pcre2_match gives a positive number for a match; no match and errors are both negative and
  // count as false. The call writes to data_ in spite of const, so one object can't be used by two
  // threads at once.
  bool Matches(std::string_view text) const {
    return code_ &&
           pcre2_match(code_, reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(), 0, 0, data_, nullptr) > 0;
  }

private:
  pcre2_code *code_ = nullptr;
  pcre2_match_data *data_ = nullptr;
};

std::vector<std::string> ReadMessages(const char *folder) {
  std::vector<std::string> messages;
  for (const auto &entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    // TRegExpr ends a subject at its first zero and PCRE2 doesn't. Cutting here gives both the
    // same text. Without a zero, find returns npos and the whole text stays.
    messages.push_back(text.substr(0, text.find('\0')));
  }
  return messages;
}

template <class Search>
double Seconds(const std::vector<std::string> &messages, std::vector<bool> &found, Search search) {
  // Cleared on each call, so after several rounds the answers are those of the last. Storing them
  // falls within the measured time, equally for each search.
  found.clear();
  const auto start = std::chrono::steady_clock::now();
  for (const std::string &message : messages) found.push_back(search(message));
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double Median(std::vector<double> times) {
  // Puts just the middle element in its place, which is enough here. The list must hold at least
  // rounds / 2 + 1 times, that is 3.
  std::nth_element(times.begin(), times.begin() + rounds / 2, times.end());
  return times[rounds / 2];
}

/// What rules look at most: single header fields.
std::vector<std::string> HeaderLines(const std::vector<std::string> &messages) {
  std::vector<std::string> lines;
  for (const std::string &message : messages) {
    // Without an empty line find returns npos and the whole message counts as header.
    const std::string_view header = std::string_view(message).substr(0, message.find("\n\n"));
    for (size_t at = 0; at < header.size();) {
      // A last line without a newline ends where the header ends; at then moves one past the size
      // and the loop stops.
      const size_t end = std::min(header.find('\n', at), header.size());
      lines.emplace_back(header.substr(at, end - at));
      at = end + 1;
    }
  }
  return lines;
}

// Runs each pattern over all texts in three ways and adds up the medians, but only for patterns on
// which both engines agree. Otherwise the sums would compare different work.
void Compare(const char *what, const std::vector<std::string> &texts, bool verbose) {
  double own = 0, ownWithPositions = 0, pcre = 0;
  int same = 0;
  for (const char *pattern : KeywordPatterns) {
    TRegExpr expression(pattern);
    const TPcre other(pattern);
    std::vector<double> times[3];
    std::vector<bool> found, foundByPcre;
    for (int round = 0; round < rounds; ++round) {
      // Asks for positions too, which costs more than the plain yes or no of Matches below. Both
      // write to found, and the later call overwrites it.
      times[0].push_back(Seconds(texts, found, [&](const std::string &text) { return expression.ExecInPlace(text); }));
      times[1].push_back(Seconds(texts, found, [&](const std::string &text) { return expression.Matches(text); }));
      times[2].push_back(Seconds(texts, foundByPcre, [&](const std::string &text) { return other.Matches(text); }));
    }
    const double medians[] = {Median(times[0]), Median(times[1]), Median(times[2])};
    // The answers compared are those of Matches and PCRE2 from the last round; those of
    // ExecInPlace are already gone.
    const bool equal = found == foundByPcre;
    if (equal) {
      ++same;
      ownWithPositions += medians[0];
      own += medians[1];
      pcre += medians[2];
    }
    if (verbose)
      std::printf("%8.2f ms %8.2f ms %6.2f  %5td %s%s\n", medians[1] * 1e3, medians[2] * 1e3, medians[2] / medians[1],
                  std::count(found.begin(), found.end(), true), pattern, equal ? "" : "   (PCRE2 answers otherwise)");
  }
  std::printf("%zu %s, %zu patterns, %d of them with the answers of PCRE2. These take\n", texts.size(), what,
              std::size(KeywordPatterns), same);
  std::printf("  %6.0f ms, with positions %.0f ms; PCRE2 %.0f ms: %.2f times as long (%.2f with positions)\n",
              own * 1e3, ownWithPositions * 1e3, pcre * 1e3, pcre / own, pcre / ownWithPositions);
}

void CompareSets(const char *what, const std::vector<std::string> &texts) {
  std::vector<TRegExpr::TProgram> programs;
  // TPcre can't be copied or moved, so a growing vector can hold it only through pointers.
  std::vector<std::unique_ptr<TPcre>> others;
  for (const char *pattern : KeywordPatterns) {
    programs.push_back(TRegExpr::Compile(pattern));
    others.push_back(std::make_unique<TPcre>(pattern, true));
  }
  // Built before the clock starts, as are the patterns of PCRE2: compiling isn't part of these
  // times.
  const TRegexSet set(programs);
  std::vector<double> times[2];
  size_t matches[2] = {};
  std::vector<bool> ignored;
  for (int round = 0; round < rounds; ++round) {
    // Counted anew in each round, so the numbers printed are those of a single one.
    matches[0] = matches[1] = 0;
    times[0].push_back(Seconds(texts, ignored, [&](const std::string &text) {
      return set.ForEachPossible(text, [&](size_t number) {
        // A number passed in only names a pattern that may match, so the pattern itself still
        // decides. Both counters add up pairs of text and matching pattern and should therefore
        // agree when the engines do.
        matches[0] += TRegExpr(set[number]).Matches(text);
        return false;
      });
    }));
    times[1].push_back(Seconds(texts, ignored, [&](const std::string &text) {
      for (const auto &other : others) matches[1] += other->Matches(text);
      return false;
    }));
  }
  std::printf("%zu %s, all patterns together: %.0f ms and %zu matches; PCRE2 compiled, one by one: %.0f ms and %zu\n",
              texts.size(), what, Median(times[0]) * 1e3, matches[0], Median(times[1]) * 1e3, matches[1]);
}

} // namespace

int main(int argc, char **argv) {
  // The comma operator prints the usage and then returns 2.
  if (argc < 2) return std::fprintf(stderr, "usage: regex_benchmark FOLDER [-v]\n"), 2;
  const std::vector<std::string> messages = ReadMessages(argv[1]);
  const bool verbose = argc > 2 && std::string_view(argv[2]) == "-v";
  Compare("messages", messages, verbose);
  // Runs the same patterns on many short texts, where the cost of starting a search weighs more
  // than on whole messages.
  Compare("header lines", HeaderLines(messages), verbose);
  CompareSets("messages", messages);
  CompareSets("header lines", HeaderLines(messages));
}
