/*
 * Groups delivered lines by person with a counting sort. Large texts are cut between lines and
 * parsed by several threads, each filling a `TPart` of its own; then one thread counts the hits of
 * each person and puts the lines into one array. What it holds are views into the delivered text.
 */
#include "reports/HitsOfPeople.h"
#include <algorithm>
#include <thread>

namespace {

struct TFound {
  std::string_view line;
  int32_t person;
};

/// The text in parts of about the same size, cut between lines.
std::vector<std::string_view> Parts(std::string_view text, size_t count) {
  std::vector<std::string_view> parts;
  for (; count > 1; --count) {
    // Each turn cuts one `count`th of what is left, and on to the end of that line. The text must
    // not be empty, or `size() - 1` would wrap around.
    const size_t end = std::min(text.find('\n', text.size() / count), text.size() - 1) + 1;
    parts.push_back(text.substr(0, end));
    text.remove_prefix(end);
    if (text.empty()) return parts;
  }
  parts.push_back(text);
  return parts;
}

struct TPart {
  std::vector<TFound> known;
  std::vector<std::string_view> strangers;
};

TPart FindPeople(std::string_view part, const TRecipientMarks &people) {
  TPart found;
  while (!part.empty()) {
    const std::string_view line = TakeLine(part);
    const auto hit = ReadDeliveredHit(line);
    if (!hit) continue;
    if (const int32_t person = people.Find(hit->Recipient); person >= 0) found.known.push_back({line, person});
    else found.strangers.push_back(line);
  }
  return found;
}

} // namespace

THitsOfPeople::THitsOfPeople(std::string_view delivered, const TRecipientMarks &people) : starts_(people.Count() + 2) {
  constexpr size_t WorthAThread = 1 << 20;
  if (delivered.empty()) return;
  // One thread for each full MiB, up to eight: 3.5 MiB take three.
  const size_t threads = std::clamp<size_t>(delivered.size() / WorthAThread, 1, 8);
  const std::vector<std::string_view> parts = Parts(delivered, threads);
  std::vector<TPart> found(parts.size());
  {
    // The threads are joined at the end of this block, before `found` is read.
    std::vector<std::jthread> workers;
    for (size_t i = 1; i < parts.size(); ++i) workers.emplace_back([&, i] { found[i] = FindPeople(parts[i], people); });
    found[0] = FindPeople(parts[0], people);
  }
  size_t count = 0;
  for (const auto &part : found) {
    count += part.known.size();
    strangers_.insert(strangers_.end(), part.strangers.begin(), part.strangers.end());
    for (const TFound &hit : part.known) ++starts_[static_cast<size_t>(hit.person) + 2];
  }
  // Each start stands one place too far, and arrives at its own while the lines are put behind it.
  for (size_t i = 2; i < starts_.size(); ++i) starts_[i] += starts_[i - 1];
  lines_.resize(count);
  // With two hits of person 0 and one of person 1, `starts_` is 0, 0, 2, 3 before this loop and 0,
  // 2, 3, 3 after it. Going through the parts in order keeps each person's hits in the order of
  // the text.
  for (const auto &part : found)
    for (const TFound &hit : part.known) lines_[starts_[static_cast<size_t>(hit.person) + 1]++] = hit.line;
}
