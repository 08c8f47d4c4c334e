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
/// Of the received ordinary mail kept apart. What the other checks refuse wrongly comes to that.
constexpr double WronglyRefused = 0.015;
// A weight of 0.5 gives 20 points.
constexpr int Unit = 40;   // points for a weight of 1
constexpr int Limit = 100; // from here on the group holds
constexpr size_t ShownMistakes = 12, ShownSigns = 6;

const std::string Sources = "src/engine/scoring/keywords/sources/", Learned = Sources + "learned.kws";
const std::string Signs = "src/tools/learnkeywords/signs.kws", Letters = "src/tools/learnkeywords/letters/";

/// All sources but the one that is written anew, and the signs.
std::string Compiled() {
  TKeywordCompiler compiler;
  // The learned source has lines in the same sections as the signs, so with it the old results
  // would be taken for signs again.
  for (const std::string &path : MailsIn(Sources))
    if (path.ends_with(".kws") && path != Learned) compiler.AddSource(path, ReadFile(path));
  compiler.AddSource(Signs, ReadFile(Signs));
  std::string database = compiler.Compile();
  for (const std::string &error : compiler.Errors()) std::cerr << error << '\n';
  if (!compiler.Errors().empty()) throw ETovarelle("The signs don't compile.");
  return database;
}

/// Which part of the senders this one belongs to; Parts: always learned from, for without it a kind of mail would lack.
size_t PartOf(const TLearnedMail &mail) {
  if (mail.OfMany) return Parts;
  // An FNV-1a hash of the source, so that all mails of one sender fall into the same part and none
  // is judged by what its own sender taught. Another run divides them alike.
  uint32_t hash = 2166136261;
  for (const char c : mail.Source) hash = (hash ^ static_cast<uint8_t>(c)) * 16777619;
  // The lowest three bits depend on nothing but the lowest three bits of the characters, so higher
  // ones are taken.
  return (hash >> 8) % Parts;
}

// Points into the list of mails, which must not grow while trials are in use.
struct TTrial {
  const TLearnedMail *Mail;
  double Sum;
  std::string Why;
};

std::string Why(const TMailSigns &mails, const TLearnedMail &mail, const TWeights &weights) {
  std::vector<std::pair<double, size_t>> found;
  // What a sign adds to the sum: a weight of -0.3, found twice, gives -0.6 and is shown as -24.
  for (const auto &[sign, count] : mail.Found) found.emplace_back(weights.Of[sign] * count, sign);
  // By size without regard to the sign, so that what speaks for a mail is shown as well.
  std::sort(found.begin(), found.end(),
            [](const auto &a, const auto &b) { return std::abs(a.first) > std::abs(b.first); });
  std::string text;
  for (size_t i = 0; i < std::min(ShownSigns, found.size()); ++i)
    text += "  " + mails.Signs[found[i].second].Text.substr(0, 20) + " " +
            std::to_string(std::lround(found[i].first * Unit));
  return text;
}

/// Each part judged by what the others teach.
std::vector<TTrial> Try(const TMailSigns &mails) {
  std::vector<TTrial> trials;
  for (size_t part = 0; part < Parts; ++part) {
    // Mails with the part number Parts differ from every part here: they are learned from each
    // time and never judged.
    const TWeights weights = LearnWeights(mails, [part](const TLearnedMail &mail) { return PartOf(mail) != part; });
    for (const TLearnedMail &mail : mails.Mails)
      if (PartOf(mail) == part) trials.push_back({&mail, weights.Sum(mail), Why(mails, mail, weights)});
  }
  // The highest sum first; LimitOf and Tell rely on this order.
  std::sort(trials.begin(), trials.end(), [](const TTrial &a, const TTrial &b) { return a.Sum > b.Sum; });
  return trials;
}

/// The sum from which on a mail is refused.
double LimitOf(const std::vector<TTrial> &trials, double wronglyRefused) {
  // Takes over the falling order of the trials. Invented mail would distort the share, so it is
  // left out.
  std::vector<double> ordinary;
  for (const TTrial &trial : trials)
    if (!trial.Mail->Unwanted && !trial.Mail->Invented) ordinary.push_back(trial.Sum);
  if (ordinary.empty() || ordinary.size() == trials.size()) throw ETovarelle("Both kinds of mail are needed.");
  // With 210 ordinary mails and a share of 0.015 this is the entry at index 3. As only sums above
  // the limit are refused, at most the three before it are. The share must be below 1 to stay
  // within the list.
  return ordinary[static_cast<size_t>(wronglyRefused * static_cast<double>(ordinary.size()))];
}

std::map<std::string, std::pair<int, int>> RefusedByFolder(const std::vector<TTrial> &trials, double limit) {
  std::map<std::string, std::pair<int, int>> folders;
  for (const TTrial &trial : trials) {
    auto &[refused, count] = folders[trial.Mail->Path.substr(0, trial.Mail->Path.rfind('/'))];
    // A mail exactly at the limit is let through.
    refused += trial.Sum > limit;
    ++count;
  }
  return folders;
}

/// What each share of errors would buy.
void TellRates(const std::vector<TTrial> &trials) {
  std::cout << "Refused, in percent, by the share of ordinary mail that may be:\n";
  for (const double wrong : {0.005, 0.01, 0.015, 0.02, 0.03}) {
    std::cout << "  " << wrong * 100 << ":";
    // Each share gets its own limit from the same trials, so nothing is learned anew. Only the
    // last two parts of the folder are shown: "mail/2010/spam" becomes "2010/spam".
    for (const auto &[folder, counts] : RefusedByFolder(trials, LimitOf(trials, wrong)))
      std::cout << "  " << folder.substr(folder.rfind('/', folder.rfind('/') - 1) + 1) << ' '
                << std::lround(100.0 * counts.first / counts.second);
    std::cout << '\n';
  }
}

void Tell(const std::vector<TTrial> &trials, double limit) {
  std::cout << "Mail of senders that nothing was learned from:\n";
  for (const auto &[folder, counts] : RefusedByFolder(trials, limit))
    std::cout << "  " << folder << ": " << counts.first << " of " << counts.second << " refused\n";
  const auto show = [&](const TTrial &trial) {
    // The distance from the limit in points: 0.25 above it shows as 10, and a negative number
    // means that the mail passed.
    std::cout << "  " << std::lround((trial.Sum - limit) * Unit) << "  " << trial.Mail->Path << trial.Why << '\n';
  };
  std::cout << "Ordinary mail that comes nearest:\n";
  size_t shown = 0;
  // The trials fall, so the first ordinary ones have the highest sums, those wrongly refused among
  // them. The count goes up only for mail of the right kind.
  for (auto trial = trials.begin(); trial != trials.end() && shown < ShownMistakes; ++trial)
    if (!trial->Mail->Unwanted && ++shown) show(*trial);
  std::cout << "Unwanted mail that is farthest:\n";
  shown = 0;
  // From the other end, where the lowest sums are.
  for (auto trial = trials.rbegin(); trial != trials.rend() && shown < ShownMistakes; ++trial)
    if (trial->Mail->Unwanted && ++shown) show(*trial);
}

std::string Written(const TMailSigns &mails, const TWeights &weights, double limit) {
  const auto points = [](double weight) { return static_cast<int>(std::lround(weight * Unit)); };
  const auto line = [](int score, const std::string &text) { return "<" + std::to_string(score) + ">" + text + "\n"; };
  const std::string always = "Any:(Subject=.)|(Subject<>.)";
  std::string text =
      "; Written by LearnKeywords (src/tools/learnkeywords): how much each sign of unwanted mail says. Change the\n"
      "; signs there, not this file.\n\n"
      "=== BlackWordGroups: values\n<250>+Unwanted\n\n"
      "=== Unwanted-GroupRegex: rules\n" +
      line(1, always);
  for (const std::string section : SignSections) {
    const bool isRules = section == "Unwanted-Regex";
    text += "\n=== " + section + (isRules ? ": rules\n" : ": phrases plural\n");
    // The start and the limit go into one line that is to count for each mail. With a start of -2
    // and a limit of 0.5 it gets 99 - 100 = -1 point; signs worth 2.55 add 102, and the 101 points
    // reach Limit. Exactly at the limit there would be 99, one too few.
    if (isRules) text += line(Limit - 1 + points(weights.Start - limit), always);
    // A weight that rounds to no points, such as 0.01, gets no line. The texts are held in
    // Windows-1252, while sources are UTF-8, so they are converted.
    for (size_t i = 0; i < mails.Signs.size(); ++i)
      if (const TSign &sign = mails.Signs[i]; sign.Section == section && points(weights.Of[i]) != 0)
        text += line(points(weights.Of[i]), DecodeText(sign.Text, WindowsCodePage));
  }
  return text;
}

} // namespace

int main(int count, char **arguments) try {
  if (count < 2) {
    std::cerr << "usage, in the folder of the project: LearnKeywords FOLDER...\n";
    return 2;
  }
  std::vector<std::string> folders(arguments + 1, arguments + count);
  folders.push_back(Letters);
  // Must outlive the signs, which use its bytes where they lie.
  const std::string database = Compiled();
  TMailSigns mails(database);
  for (const std::string &folder : folders)
    for (const std::string &path : MailsIn(folder))
      if (path.ends_with(".eml")) {
        mails.Read(path, ReadFile(path), path.find("/spam") != std::string::npos);
        // Read has just appended this mail, so it is the last one.
        mails.Mails.back().Invented = folder == Letters || path.find("/invented") != std::string::npos;
      }
  // Needs the number of all mails, and must come before Try, which divides them by the result.
  mails.FindLargeSources();
  const std::vector<TTrial> trials = Try(mails);
  // The limit comes from mail judged by weights that had not seen its sender; on mail already
  // learned from, the sums would look better than they are.
  const double limit = LimitOf(trials, WronglyRefused);
  TellRates(trials);
  Tell(trials, limit);
  // The weights that are written learn from all mails, those of the trials included.
  const TWeights weights = LearnWeights(mails, [](const TLearnedMail &) { return true; });
  // Comes last, so an error before it leaves the earlier source untouched.
  WriteFile(Learned, Written(mails, weights, limit));
  return 0;
} catch (const std::exception &error) {
  std::cerr << error.what() << '\n';
  return 1;
}
