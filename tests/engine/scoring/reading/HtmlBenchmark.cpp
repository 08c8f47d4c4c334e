// Newsletters read per second: their text, links, pictures and signatures here, a tree by Gumbo. Also the plain
// tokenizer, and everything that the scoring rules read of a text.
//   engine_scoring_reading_benchmark FOLDER...
#include "TestKeywords.h"
#include "engine/scoring/reading/BlockPhone.h"
#include "engine/scoring/reading/HtmlContext.h"
#include "engine/scoring/reading/ParseWords.h"
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gumbo.h>

namespace {

constexpr int Rounds = 300;

std::vector<std::string> ReadPages(int count, char **folders) {
  std::vector<std::string> pages;
  for (int i = 0; i < count; ++i)
    for (const auto &entry : std::filesystem::recursive_directory_iterator(folders[i])) {
      if (entry.path().extension() != ".html") continue;
      std::ifstream file(entry.path(), std::ios::binary);
      pages.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    }
  return pages;
}

/// The best of all rounds, in MB a second.
void Measure(const char *name, const std::vector<std::string> &pages, const std::function<void(std::string &)> &read) {
  double best = 1e9, bytes = 0;
  for (const std::string &page : pages) bytes += static_cast<double>(page.size());
  for (int round = 0; round < Rounds; ++round) {
    std::vector<std::string> copies = pages;
    const auto start = std::chrono::steady_clock::now();
    for (std::string &page : copies) read(page);
    best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
  std::printf("%-28s %7.1f MB/s %8.0f pages/s\n", name, bytes / best / 1e6, static_cast<double>(pages.size()) / best);
}

} // namespace

int main(int argc, char **argv) {
  const std::vector<std::string> pages = ReadPages(argc - 1, argv + 1);
  if (pages.empty()) return 2;
  TLsDico dico = TestDico();
  THtmlContext context;
  Measure("items", pages, [](std::string &page) {
    TBlock rest(page);
    THtmlItemRec item;
    for (GetFirstHtmlItem(rest, item); item.Kind != THtmlItemKind::Null;) GetNextHtmlItem(rest, item);
  });
  Measure("whole analysis", pages, [&](std::string &page) { LsHtmlparse(page, context, &dico); });
  Measure("analysis, words and phones", pages, [&](std::string &page) {
    LsHtmlparse(page, context, &dico);
    TBlockList lines, words, emails;
    std::string kinds;
    TBlockPhoneList phones;
    BlockToBlockList(context.Text, lines, '\n', true);
    ParseLinesWords(lines, words, &emails, kinds);
    BlockParsePhones(context.Text, phones);
  });
  Measure("Gumbo", pages, [](std::string &page) {
    GumboOutput *output = gumbo_parse_with_options(&kGumboDefaultOptions, page.data(), page.size());
    gumbo_destroy_output(&kGumboDefaultOptions, output);
  });
}
