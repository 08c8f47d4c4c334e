#include "reports/HitsOfPeople.h"

THitsOfPeople::THitsOfPeople(std::string_view delivered, const TRecipientMarks &people, TProgress *progress)
    : starts_(people.Count() + 2) {
  constexpr size_t LinesBetweenSteps = 4096;
  struct TFound {
    std::string_view line;
    size_t person;
  };
  std::vector<TFound> found;
  std::string_view rest = delivered;
  for (size_t count = 0; !rest.empty(); ++count) {
    const std::string_view line = TakeLine(rest);
    if (progress && count % LinesBetweenSteps == 0)
      progress->Step(static_cast<int64_t>(delivered.size() - rest.size()), static_cast<int64_t>(delivered.size()));
    const auto hit = ReadDeliveredHit(line);
    const int32_t person = hit ? people.Find(hit->Recipient) : -1;
    if (person < 0) continue;
    found.push_back({line, static_cast<size_t>(person)});
    ++starts_[static_cast<size_t>(person) + 2];
  }
  // Each start stands one place too far, and arrives at its own while the lines are put behind it.
  for (size_t i = 2; i < starts_.size(); ++i) starts_[i] += starts_[i - 1];
  lines_.resize(found.size());
  for (const TFound &hit : found) lines_[starts_[hit.person + 1]++] = hit.line;
}
