/*
 * Reads the stored hits of a campaign once and builds an open hash table from each person to the
 * start of their first line. A lookup jumps there, and `ForEach` reads on until another person's
 * line comes, so the lines must be ordered by key. `hits_` looks into `file_` or `ordered_`, which
 * must not change afterwards.
 */
#include "reports/HitIndex.h"
#include "base/LargePages.h"
#include "reports/StoredResults.h"
#include <bit>

THitIndex::THitIndex(const std::string &campaignFolder, const TUnsubscribeJudge &judge, const TNewKeys &moved)
    : file_(ReadStoredResults(campaignFolder)), hits_(OrderedResults(file_, ordered_)) {
  if (auto people = WithoutProgramClicks(hits_, judge)) hits_ = ordered_ = std::move(*people);
  if (auto others = WithNewKeys(hits_, moved)) hits_ = ordered_ = std::move(*others);
  std::vector<TPlace> people;
  std::string_view last;
  for (std::string_view rest = hits_; !rest.empty();) {
    const size_t start = hits_.size() - rest.size();
    const std::string_view line = TakeLine(rest), key = line.substr(line.find('\t') + 1, last.size());
    if (!last.empty() && key == last) continue; // reading it would take most of the time
    const THit hit = *ReadStoredHit(line);
    last = hit.Key;
    if (people.empty() || people.back().Key != hit.Recipient) people.push_back({hit.Recipient, start});
  }
  // For 100 people this gives 256 places and a shift of 56. At least half stay free, which ends
  // every search in `From`.
  const size_t size = std::bit_ceil(std::max<size_t>(people.size() * 2, 16));
  shift_ = 64 - std::countr_zero(size);
  // Reserved first, so the hint about pages comes before `resize` touches the memory.
  table_.reserve(size);
  PreferLargePages(table_.data(), size * sizeof(TPlace));
  table_.resize(size);
  for (const TPlace &person : people) {
    size_t place = PlaceOf(person.Key);
    while (table_[place].Start != Free) place = (place + 1) & (size - 1);
    table_[place] = person;
  }
}

std::string_view THitIndex::From(const TRecipientKey &person) const {
  for (size_t place = PlaceOf(person);; place = (place + 1) & (table_.size() - 1)) {
    const TPlace &found = table_[place];
    if (found.Start == Free) return {};
    if (found.Key == person) return hits_.substr(found.Start);
  }
}
