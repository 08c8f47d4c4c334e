/*
 * Fits the weights by going down the slope of the error over the chosen mails, in a fixed number
 * of rounds. First each mail gets a count, from which a bound for the steepness follows, and from
 * that one step length for all rounds. Each round then measures the slope at a point ahead of the
 * weights and moves both.
 */
#include "Weights.h"
#include <algorithm>
#include <cmath>
#include <map>

namespace {

constexpr int Rounds = 1500;
constexpr double Smallness = 1; // how much a weight costs
constexpr double MailsOfAKind = 500;

std::vector<double> CountsOf(const std::vector<const TLearnedMail *> &mails) {
  std::map<std::pair<std::string, bool>, double> sources;
  for (const TLearnedMail *mail : mails) ++sources[{mail->Source, mail->Unwanted}];
  double sums[2] = {};
  std::vector<double> counts;
  for (const TLearnedMail *mail : mails) {
    // Four unwanted mails of one source count 1/2 each, 2 together. Its ordinary mails are counted
    // apart.
    counts.push_back(1 / std::sqrt(sources[{mail->Source, mail->Unwanted}]));
    sums[mail->Unwanted] += counts.back();
  }
  // Brings each kind to the same total, however many mails it has. A kind without mails is never
  // divided by.
  for (size_t i = 0; i < mails.size(); ++i) counts[i] *= MailsOfAKind / sums[mails[i]->Unwanted];
  return counts;
}

/// A bound for how fast the slope can change: by power iteration.
double Steepness(const std::vector<const TLearnedMail *> &mails, const std::vector<double> &counts, size_t signs) {
  std::vector<double> direction(signs, 1), next;
  double start = 1, length = 1;
  // Each round applies the counted mails to the direction and scales it back to length 1; the
  // length before scaling approaches the greatest steepness.
  for (int round = 0; round < 30; ++round) {
    next.assign(signs, 0);
    double nextStart = 0;
    for (size_t i = 0; i < mails.size(); ++i) {
      double sum = start;
      for (const auto &[sign, count] : mails[i]->Found) sum += direction[sign] * count;
      sum *= counts[i];
      nextStart += sum;
      for (const auto &[sign, count] : mails[i]->Found) next[sign] += sum * count;
    }
    length = nextStart * nextStart;
    for (const double value : next) length += value * value;
    length = std::sqrt(length);
    for (double &value : next) value /= length;
    start = nextStart / length;
    direction.swap(next);
  }
  // The logistic curve rises by 1/4 at most. The tenth on top is a margin, since the iteration
  // comes near the true value from below; Smallness is what the cost of the weights adds.
  return 1.1 * length / 4 + Smallness;
}

} // namespace

double TWeights::Sum(const TLearnedMail &mail) const {
  double sum = Start;
  for (const auto &[sign, count] : mail.Found) sum += Of[sign] * count;
  return sum;
}

/// Accelerated descent, with each step taken back into the directions that are allowed.
TWeights LearnWeights(const TMailSigns &all, const std::function<bool(const TLearnedMail &)> &use) {
  std::vector<const TLearnedMail *> mails;
  for (const TLearnedMail &mail : all.Mails)
    if (use(mail)) mails.push_back(&mail);
  const std::vector<double> counts = CountsOf(mails);
  const double step = 1 / Steepness(mails, counts, all.Signs.size());
  TWeights weights{std::vector<double>(all.Signs.size())}, ahead = weights;
  std::vector<double> slope;
  double pace = 1;
  for (int round = 0; round < Rounds; ++round) {
    slope.assign(all.Signs.size(), 0);
    double startSlope = 0;
    for (size_t i = 0; i < mails.size(); ++i) {
      // The estimated chance minus the truth: a sum of 0 gives 0.5, so an unwanted mail pulls with
      // -0.5 times its count.
      const double error = counts[i] * (1 / (1 + std::exp(-ahead.Sum(*mails[i]))) - mails[i]->Unwanted);
      startSlope += error;
      for (const auto &[sign, count] : mails[i]->Found) slope[sign] += error * count;
    }
    // The push is 0 in the first round and grows towards 1 as the pace rises.
    const double nextPace = (1 + std::sqrt(1 + 4 * pace * pace)) / 2, push = (pace - 1) / nextPace;
    pace = nextPace;
    const auto move = [&](double &weight, double &from, double change, int direction) {
      double next = from - step * change;
      // With direction 1, a step to -0.2 ends at 0. Direction 0 lets both signs through, as the
      // product is never negative.
      if (next * direction < 0) next = 0;
      // Needs the weight of the round before, so it comes before that is replaced.
      from = next + push * (next - weight);
      weight = next;
    };
    for (size_t i = 0; i < slope.size(); ++i)
      move(weights.Of[i], ahead.Of[i], slope[i] + Smallness * ahead.Of[i], all.Signs[i].Direction);
    // The start costs nothing and has no direction, so it can settle wherever the mails put it.
    move(weights.Start, ahead.Start, startSlope, 0);
  }
  return weights;
}
