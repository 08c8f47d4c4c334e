#include "campaign/FormerMessages.h"
#include "shared/Strings.h"

namespace {

constexpr size_t most = 20;

std::vector<int32_t> ReadLinks(std::string_view text) {
  std::vector<int32_t> links;
  for (const std::string &link : ParseTokens(text, ",")) links.push_back(static_cast<int32_t>(converttoint(link)));
  return links;
}

} // namespace

std::vector<TFormerMessage> ReadFormerMessages(std::string_view text) {
  std::vector<TFormerMessage> messages;
  constexpr size_t longest = 100'000; // letters: a stranger may name millions
  if (text.size() > longest) text.remove_prefix(std::min(text.find(';', text.size() - longest), text.size()));
  for (const std::string &entry : ParseTokens(text, ";"))
    if (const std::vector<std::string> fields = ParseTokens(entry, " "); fields.size() >= 2)
      messages.push_back({fields[0], ReadLinks(fields[1]), ReadLinks(fields.size() > 2 ? fields[2] : "")});
  return messages;
}

std::string WithoutMessages(std::string_view text, const std::set<std::string> &ids) {
  std::string kept;
  for (const std::string &entry : ParseTokens(text, ";"))
    if (const auto read = ReadFormerMessages(entry); !read.empty() && !ids.contains(read.front().Id))
      kept += (kept.empty() ? "" : ";") + entry;
  return kept;
}

std::string AddFormerMessage(std::string_view text, const std::string &id, std::span<const TTrackedLink> links) {
  std::string unsubscribing, others;
  for (const TTrackedLink &link : links) {
    if (link.LinkId < 0 || (!link.Tracked && !link.Unsubscribe)) continue;
    std::string &list = link.Unsubscribe ? unsubscribing : others;
    list += (list.empty() ? "" : ",") + std::to_string(link.LinkId);
  }
  std::vector<std::string> entries = ParseTokens(text, ";");
  if (!id.empty() && !unsubscribing.empty()) entries.push_back(id + " " + unsubscribing + " " + others);
  std::string joined;
  for (size_t i = entries.size() > most ? entries.size() - most : 0; i < entries.size(); ++i)
    joined += (joined.empty() ? "" : ";") + entries[i];
  return joined;
}
