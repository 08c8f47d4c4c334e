// Learns how much the signs of unwanted mail say, from folders of mail, and writes the source of the keyword database that
// holds them. README.md tells how to use it.
#include "../MailFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "tools/keywords/KeywordCompiler.h"
#include "Weights.h"
#include <cmath>
#include <iostream>
#include <map>

namespace {

constexpr size_t Parts = 8;
constexpr double WronglyRefused = 0.012; // of the ordinary mail kept apart
constexpr int Unit = 40;                 // points for a weight of 1
constexpr int Limit = 100;               // from here on the group holds

std::string Compiled(const std::string &sources, const std::string &learned, const std::string &signs) {
  TKeywordCompiler compiler;
  for (const std::string &path : MailsIn(sources))
    if (path.ends_with(".kws") && !std::filesystem::equivalent(path, learned)) compiler.AddSource(path, ReadFile(path));
  compiler.AddSource(signs, ReadFile(signs));
  std::string database = compiler.Compile();
  for (const std::string &error : compiler.Errors()) std::cerr << error << '\n';
  if (!compiler.Errors().empty()) throw ETovarelle("The signs don't compile.");
  return database;
}

size_t PartOf(const std::string &source) {
  if (source == "taint.org" || source == "spamassassin.taint.org" || source.ends_with(".example")) return Parts;
  uint32_t hash = 2166136261;
  for (const char c : source) hash = (hash ^ static_cast<uint8_t>(c)) * 16777619;
  return (hash >> 8) % Parts;
}

bool IsUnwanted(const std::string &path) { return path.find("/spam") != std::string::npos; }

/// The mails of each part judged by what the others teach. Returns the sum from which on a mail is refused.
double Try(const TMailSigns &mails) {
  std::vector<double> sums(mails.Mails.size());
  for (size_t part = 0; part < Parts; ++part) {
    const TWeights weights =
        LearnWeights(mails, [part](const TLearnedMail &mail) { return PartOf(mail.Source) != part; });
    for (size_t i = 0; i < sums.size(); ++i)
      if (PartOf(mails.Mails[i].Source) == part) sums[i] = weights.Sum(mails.Mails[i]);
  }
  std::vector<double> ordinary;
  for (size_t i = 0; i < sums.size(); ++i)
    if (!mails.Mails[i].Unwanted && PartOf(mails.Mails[i].Source) != Parts) ordinary.push_back(sums[i]);
  std::sort(ordinary.rbegin(), ordinary.rend());
  const double limit = ordinary[static_cast<size_t>(WronglyRefused * static_cast<double>(ordinary.size()))];
  for (double q : {.005, .01, .015, .02, .025}) {
    double l = ordinary[static_cast<size_t>(q * static_cast<double>(ordinary.size()))];
    int a = 0, b = 0, c = 0, d = 0, h = 0;
    for (size_t i = 0; i < sums.size(); ++i) {
      bool n = mails.Mails[i].Path.find("/new/") != std::string::npos;
      if (mails.Mails[i].Unwanted) (n ? a : b) += sums[i] > l, ++(n ? c : d);
      else h += n && sums[i] > l;
    }
    std::cout << q << " limit " << l << " new " << 100. * a / c << " old " << 100. * b / d << " wrong new " << h << "\n";
  }
  std::map<std::string, std::pair<int, int>> folders;
  for (size_t i = 0; i < sums.size(); ++i) {
    const std::string &path = mails.Mails[i].Path;
    auto &[refused, count] = folders[path.substr(0, path.rfind('/'))];
    refused += sums[i] > limit;
    ++count;
  }
  std::cout << "Mail of senders that weren't learned from:\n";
  for (const auto &[folder, counts] : folders)
    std::cout << "  " << folder << ": " << counts.first << " of " << counts.second << " refused\n";
  return limit;
}

std::string Written(const TMailSigns &mails, const TWeights &weights, double limit) {
  const auto points = [](double weight) { return static_cast<int>(std::lround(weight * Unit)); };
  const int start = Limit + points(weights.Start - limit);
  std::string text = "; Written by LearnKeywords (src/tools/learnkeywords): how much each sign of unwanted mail says.\n"
                     "; Don't change this file but the signs, and learn again.\n\n"
                     "=== BlackWordGroups: values\n<150>+Unwanted\n\n"
                     "=== Unwanted-GroupRegex: rules\n<1>Any:(Subject=.)|(Subject<>.)\n";
  for (const std::string section : SignSections) {
    const bool isRules = section == "Unwanted-Regex";
    text += "\n=== " + section + (isRules ? ": rules\n" : ": phrases plural\n");
    if (isRules) text += "<" + std::to_string(start - 1) + ">Any:(Subject=.)|(Subject<>.)\n";
    for (size_t i = 0; i < mails.Signs.size(); ++i)
      if (const TSign &sign = mails.Signs[i]; sign.Section == section && points(weights.Of[i]) != 0)
        text += "<" + std::to_string(points(weights.Of[i])) + ">" + DecodeText(sign.Text, WindowsCodePage) + "\n";
  }
  return text;
}

} // namespace

int main(int count, char **arguments) try {
  if (count < 5) {
    std::cerr << "usage: LearnKeywords SOURCES SIGNS.kws LEARNED.kws MAILS...\n";
    return 2;
  }
  const std::string database = Compiled(arguments[1], arguments[3], arguments[2]);
  TMailSigns mails(database);
  for (int i = 4; i < count; ++i)
    for (const std::string &path : MailsIn(arguments[i]))
      if (path.ends_with(".eml")) mails.Read(path, ReadFile(path), IsUnwanted(path));
  const double limit = Try(mails);
  const TWeights weights = LearnWeights(mails, [](const TLearnedMail &) { return true; });
  WriteFile(arguments[3], Written(mails, weights, limit));
  return 0;
} catch (const std::exception &error) {
  std::cerr << error.what() << '\n';
  return 1;
}
