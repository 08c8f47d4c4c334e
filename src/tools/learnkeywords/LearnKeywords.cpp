// Learns how much the signs of unwanted mail say, from folders of mail, and writes the source of the keyword database that
// holds them. README.md tells how to use it.
#include "../MailFiles.h"
#include "Weights.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "tools/keywords/KeywordCompiler.h"
#include <cmath>
#include <iostream>
#include <map>

namespace {

constexpr size_t Parts = 8;
/// Of the ordinary mail kept apart. What the other checks refuse wrongly comes to that.
constexpr double WronglyRefused = 0.015;
constexpr int Unit = 40;   // points for a weight of 1
constexpr int Limit = 100; // from here on the group holds
constexpr size_t ShownMistakes = 12, ShownSigns = 6;

/// All sources but the one that is written anew, and the signs.
std::string Compiled(const std::string &sources, const std::string &learned, const std::string &signs) {
  TKeywordCompiler compiler;
  for (const std::string &path : MailsIn(sources))
    if (path.ends_with(".kws") && path != learned) compiler.AddSource(path, ReadFile(path));
  compiler.AddSource(signs, ReadFile(signs));
  std::string database = compiler.Compile();
  for (const std::string &error : compiler.Errors()) std::cerr << error << '\n';
  if (!compiler.Errors().empty()) throw ETovarelle("The signs don't compile.");
  return database;
}

/// Which part of the senders this one belongs to.
size_t PartOf(const TLearnedMail &mail) {
  uint32_t hash = 2166136261;
  for (const char c : mail.Source) hash = (hash ^ static_cast<uint8_t>(c)) * 16777619;
  return (hash >> 8) % Parts;
}

struct TTrial {
  const TLearnedMail *Mail;
  double Sum;
  std::string Why;
};

std::string Why(const TMailSigns &mails, const TLearnedMail &mail, const TWeights &weights) {
  std::vector<std::pair<double, size_t>> found;
  for (const auto &[sign, count] : mail.Found) found.emplace_back(weights.Of[sign] * count, sign);
  std::sort(found.begin(), found.end(), [](const auto &a, const auto &b) { return std::abs(a.first) > std::abs(b.first); });
  std::string text;
  for (size_t i = 0; i < std::min(ShownSigns, found.size()); ++i)
    text += "  " + mails.Signs[found[i].second].Text.substr(0, 20) + " " + std::to_string(std::lround(found[i].first * Unit));
  return text;
}

/// Each part judged by what the others teach.
std::vector<TTrial> Try(const TMailSigns &mails) {
  std::vector<TTrial> trials;
  for (size_t part = 0; part < Parts; ++part) {
    const TWeights weights = LearnWeights(mails, [part](const TLearnedMail &mail) { return PartOf(mail) != part; });
    for (const TLearnedMail &mail : mails.Mails)
      if (PartOf(mail) == part) trials.push_back({&mail, weights.Sum(mail), Why(mails, mail, weights)});
  }
  std::sort(trials.begin(), trials.end(), [](const TTrial &a, const TTrial &b) { return a.Sum > b.Sum; });
  return trials;
}

/// The sum from which on a mail is refused.
double LimitOf(const std::vector<TTrial> &trials) {
  std::vector<double> ordinary;
  for (const TTrial &trial : trials)
    if (!trial.Mail->Unwanted) ordinary.push_back(trial.Sum);
  if (ordinary.empty() || ordinary.size() == trials.size()) throw ETovarelle("Both kinds of mail are needed.");
  return ordinary[static_cast<size_t>(WronglyRefused * static_cast<double>(ordinary.size()))];
}

void Tell(const std::vector<TTrial> &trials, double limit) {
  std::map<std::string, std::pair<int, int>> folders;
  for (const TTrial &trial : trials) {
    auto &[refused, count] = folders[trial.Mail->Path.substr(0, trial.Mail->Path.rfind('/'))];
    refused += trial.Sum > limit;
    ++count;
  }
  std::cout << "Mail of senders that nothing was learned from:\n";
  for (const auto &[folder, counts] : folders)
    std::cout << "  " << folder << ": " << counts.first << " of " << counts.second << " refused\n";
  const auto show = [&](const TTrial &trial) {
    std::cout << "  " << std::lround((trial.Sum - limit) * Unit) << "  " << trial.Mail->Path << trial.Why << '\n';
  };
  std::cout << "Ordinary mail that comes nearest:\n";
  size_t shown = 0;
  for (auto trial = trials.begin(); trial != trials.end() && shown < ShownMistakes; ++trial)
    if (!trial->Mail->Unwanted && ++shown) show(*trial);
  std::cout << "Unwanted mail that is farthest:\n";
  shown = 0;
  for (auto trial = trials.rbegin(); trial != trials.rend() && shown < ShownMistakes; ++trial)
    if (trial->Mail->Unwanted && ++shown) show(*trial);
}

std::string Written(const TMailSigns &mails, const TWeights &weights, double limit) {
  const auto points = [](double weight) { return static_cast<int>(std::lround(weight * Unit)); };
  const auto line = [](int score, const std::string &text) { return "<" + std::to_string(score) + ">" + text + "\n"; };
  const std::string always = "Any:(Subject=.)|(Subject<>.)";
  std::string text = "; Written by LearnKeywords (src/tools/learnkeywords): how much each sign of unwanted mail says. Change the\n"
                     "; signs there, not this file.\n\n"
                     "=== BlackWordGroups: values\n<250>+Unwanted\n\n"
                     "=== Unwanted-GroupRegex: rules\n" +
                     line(1, always);
  for (const std::string section : SignSections) {
    const bool isRules = section == "Unwanted-Regex";
    text += "\n=== " + section + (isRules ? ": rules\n" : ": phrases plural\n");
    if (isRules) text += line(Limit - 1 + points(weights.Start - limit), always);
    for (size_t i = 0; i < mails.Signs.size(); ++i)
      if (const TSign &sign = mails.Signs[i]; sign.Section == section && points(weights.Of[i]) != 0)
        text += line(points(weights.Of[i]), DecodeText(sign.Text, WindowsCodePage));
  }
  return text;
}

} // namespace

int main(int count, char **arguments) try {
  if (count < 5) {
    std::cerr << "usage: LearnKeywords SOURCES SIGNS.kws LEARNED.kws FOLDER...\n";
    return 2;
  }
  const std::string learned = arguments[3], database = Compiled(arguments[1], learned, arguments[2]);
  TMailSigns mails(database);
  for (int i = 4; i < count; ++i)
    for (const std::string &path : MailsIn(arguments[i]))
      if (path.ends_with(".eml")) mails.Read(path, ReadFile(path), path.find("/spam") != std::string::npos);
  const std::vector<TTrial> trials = Try(mails);
  const double limit = LimitOf(trials);
  Tell(trials, limit);
  if (getenv("DBG")) {
    size_t h = 0, hn = 0, n = 0, o = 0, nn = 0, oo = 0;
    for (auto &t : trials) if (t.Mail->Unwanted) ++(t.Mail->Path.find("/new/") != std::string::npos ? nn : oo);
    for (auto &t : trials) {
      bool isNew = t.Mail->Path.find("/new/") != std::string::npos;
      if (t.Mail->Unwanted) { ++(isNew ? n : o); continue; }
      ++h; hn += isNew;
      if (h % 3 == 0 && h < 30) std::cerr << h << " wrong (" << hn << " new): new " << 100 * n / nn << " old " << 100 * o / oo << "\n";
    }
  }
  const TWeights weights = LearnWeights(mails, [](const TLearnedMail &) { return true; });
  WriteFile(learned, Written(mails, weights, limit));
  return 0;
} catch (const std::exception &error) {
  std::cerr << error.what() << '\n';
  return 1;
}
