// Learns how much each sign says: a logistic regression, whose weights stay small unless many mails want them large.
//
// A source counts as often as the square root of its mails, and both kinds of mail count alike, so that no sender and no
// collection decides by its size. A sign never gets a weight against its direction.
#pragma once
#include "MailSigns.h"
#include <functional>

struct TWeights {
  std::vector<double> Of; // each sign
  double Start = 0;

  /// Above 0: rather unwanted.
  double Sum(const TLearnedMail &mail) const;
};

/// From those mails that `use` takes.
TWeights LearnWeights(const TMailSigns &mails, const std::function<bool(const TLearnedMail &)> &use);
