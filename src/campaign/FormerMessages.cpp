/*
 * Turns the stored list of former messages into records and back, and adds or removes single ones.
 * Reading and writing share the form of one entry: what OtherLinksText writes, ReadOtherLinks
 * takes apart. The latest message stands last, and both limits rely on that: whatever is too much
 * goes from the front.
 */
#include "campaign/FormerMessages.h"
#include "shared/Strings.h"

namespace {

constexpr size_t most = 20;

std::vector<int32_t> ReadLinks(std::string_view text) {
  std::vector<int32_t> links;
  for (const std::string &link : ParseTokens(text, ",")) links.push_back(static_cast<int32_t>(converttoint(link)));
  return links;
}

std::string Joined(const std::vector<int32_t> &links) {
  std::string text;
  for (const int32_t link : links) text += (text.empty() ? "" : ",") + std::to_string(link);
  return text;
}

} // namespace

std::string OtherLinksText(const TFormerMessage &message) {
  return Joined(message.OtherLinks) + (message.Corrected.empty() ? "" : "/" + Joined(message.Corrected));
}

void ReadOtherLinks(std::string_view text, TFormerMessage &message) {
  // "3,5/4" has its "/" at 3, so "3,5" are the other links and "4" is corrected. Without "/" both
  // positions are held at the end of the text, and nothing counts as corrected.
  const size_t end = std::min(text.find('/'), text.size());
  message.OtherLinks = ReadLinks(text.substr(0, end));
  message.Corrected = ReadLinks(text.substr(std::min(end + 1, text.size())));
}

std::vector<TFormerMessage> ReadFormerMessages(std::string_view text) {
  std::vector<TFormerMessage> messages;
  constexpr size_t longest = 100'000; // letters: a stranger may name millions
  // Cuts at the first ";" within the last 100,000 letters, so no half entry is read as a message.
  // If there is none, nothing remains.
  if (text.size() > longest) text.remove_prefix(std::min(text.find(';', text.size() - longest), text.size()));
  for (const std::string &entry : ParseTokens(text, ";"))
    if (const std::vector<std::string> fields = ParseTokens(entry, " "); fields.size() >= 2) {
      messages.push_back({.Id = fields[0], .Unsubscribing = ReadLinks(fields[1])});
      ReadOtherLinks(fields.size() > 2 ? fields[2] : "", messages.back());
    }
  return messages;
}

// Entries that stay keep their own wording. One with fewer than two fields can't be read and goes
// too.
std::string WithoutMessages(std::string_view text, const std::set<std::string> &ids) {
  std::string kept;
  for (const std::string &entry : ParseTokens(text, ";"))
    if (const auto read = ReadFormerMessages(entry); !read.empty() && !ids.contains(read.front().Id))
      kept += (kept.empty() ? "" : ";") + entry;
  return kept;
}

std::string AddFormerMessage(std::string_view text, const std::string &id, std::span<const TTrackedLink> links) {
  TFormerMessage message;
  for (const TTrackedLink &link : links) {
    // A link without a number at the service can't be recognized later.
    if (link.LinkId < 0) continue;
    std::vector<int32_t> &list = link.Unsubscribe ? message.Unsubscribing
                                 : link.Tracked   ? message.OtherLinks
                                                  : message.Corrected;
    list.push_back(link.LinkId);
  }
  std::vector<std::string> entries = ParseTokens(text, ";");
  if (!id.empty() && !message.Unsubscribing.empty())
    entries.push_back(id + " " + Joined(message.Unsubscribing) + " " + OtherLinksText(message));
  std::string joined;
  // With 21 entries this begins at 1, and the oldest is dropped.
  for (size_t i = entries.size() > most ? entries.size() - most : 0; i < entries.size(); ++i)
    joined += (joined.empty() ? "" : ";") + entries[i];
  return joined;
}
