// The lines of "Results.txt" in their order, handed out person by person while new ones come between them.
#pragma once
#include "reports/Hits.h"
#include <optional>
#include <string>
#include <string_view>

/// The file of the campaign; nothing without a folder (TCampaign::ResultsFolder).
std::string ReadStoredResults(const std::string &campaignFolder);
/// The file's hits, ordered as they should be, each with a whole line end: a part of `text`, or `room` when other hands
/// have been at the file. Lines that are no hits are left out.
std::string_view OrderedResults(std::string_view text, std::string &room);

class TStoredResults {
public:
  explicit TStoredResults(std::string_view ordered) : rest_(ordered) {}
  /// All lines of people who come before this one and weren't handed out yet.
  std::string_view Before(const TRecipientKey &recipient);
  /// The next hit of the person, and its line with its end. None when there is no further one.
  std::optional<THit> Next(const TRecipientKey &recipient, std::string_view &line);
  std::string_view Rest() const { return rest_; }

private:
  std::string_view rest_;
};
