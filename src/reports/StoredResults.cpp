/*
 * Walks through stored hits in step with people in ascending order. OrderedResults has to prepare
 * the text, since TStoredResults relies on readable lines in the order of OrderOf. For each person
 * Before then gives the lines of those in between, Next the person's own hits one by one, and Rest
 * what remains at the end.
 */
#include "reports/StoredResults.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include <algorithm>
#include <tuple>
#include <vector>

namespace {

auto OrderOf(const THit &hit) { return std::tuple(hit.Recipient, hit.Minute, hit.Link); }

/// The first hit of a text and how long its line is.
std::optional<THit> FirstHit(std::string_view text, size_t &length) {
  std::string_view rest = text;
  const std::string_view line = TakeLine(rest);
  length = text.size() - rest.size();
  return ReadStoredHit(line);
}

} // namespace

std::string ReadStoredResults(const std::string &campaignFolder) {
  return campaignFolder.empty() ? "" : ReadFileIfExists(campaignFolder + CampaignFile::TrackingResults).value_or("");
}

// The result points into `text` or `room`, so both must outlive it; `room` should come in empty,
// as hits are appended to it.
std::string_view OrderedResults(std::string_view text, std::string &room) {
  if (text.starts_with("DT\t")) TakeLine(text);
  // A last line without its end would run into whatever follows it, so it forces a rebuild.
  bool asIs = text.empty() || text.ends_with("\r\n");
  std::optional<THit> last;
  for (std::string_view rest = text; asIs && !rest.empty();) {
    const auto hit = ReadStoredHit(TakeLine(rest));
    asIs = hit && (!last || OrderOf(*last) <= OrderOf(*hit));
    last = hit;
  }
  if (asIs) return text;

  std::vector<THit> hits;
  while (!text.empty())
    if (const auto hit = ReadStoredHit(TakeLine(text))) hits.push_back(*hit);
  std::ranges::stable_sort(hits, {}, OrderOf);
  for (const THit &hit : hits) AppendStoredHit(room, hit);
  return room;
}

std::string_view TStoredResults::Before(const TRecipientKey &recipient) {
  const std::string_view start = rest_;
  size_t length = 0;
  while (!rest_.empty() && FirstHit(rest_, length)->Recipient < recipient) rest_.remove_prefix(length);
  return start.substr(0, start.size() - rest_.size());
}

// Before has to be called for this person first: while an earlier person's line is in front, this
// returns none.
std::optional<THit> TStoredResults::Next(const TRecipientKey &recipient, std::string_view &line) {
  size_t length = 0;
  if (rest_.empty()) return {};
  const auto hit = FirstHit(rest_, length);
  if (hit->Recipient != recipient) return {};
  line = rest_.substr(0, length);
  rest_.remove_prefix(length);
  return hit;
}
