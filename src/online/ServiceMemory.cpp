#include "online/ServiceMemory.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include "shared/TrackedAddress.h"
#include <algorithm>
#include <cctype>
#include <fmt/format.h>
#include <map>

namespace {

constexpr const char *markFile = "mark", *sendsFile = "sends", *owedFile = "owed", *serviceFile = "service",
                     *idsFile = "ids";

/// It names a file.
bool IsCampaignId(std::string_view id) {
  return !id.empty() && id.size() < 100 &&
         std::ranges::all_of(id, [](unsigned char c) { return c < 128 && (std::isalnum(c) || c == '-'); });
}

bool IsServiceId(std::string_view id) {
  return !id.empty() && id.size() < 100 &&
         std::ranges::all_of(id, [](unsigned char c) { return c < 128 && (std::isalnum(c) || c == '-' || c == '_'); });
}

} // namespace

std::string TServiceMemory::Mark() const { return Trim(ReadFileIfExists(folder_ + markFile).value_or("")); }

void TServiceMemory::SetMark(const std::string &mark) const {
  ForcePath(folder_);
  WriteFile(folder_ + markFile, mark + "\r\n");
}

TServiceMemory::TService TServiceMemory::Service() const {
  const std::vector<std::string> lines = ParseTokens(ReadFileIfExists(folder_ + serviceFile).value_or(""), "\r\n");
  return lines.size() == 2 && IsServiceId(lines[0]) ? TService{lines[0], lines[1]} : TService();
}

void TServiceMemory::SetService(const TService &service) const {
  if (!IsServiceId(service.Id)) return;
  ForcePath(folder_);
  WriteFile(folder_ + serviceFile, service.Id + "\r\n" + service.Address + "\r\n");
}

/// When it is interrupted, the next time goes on with it.
void TServiceMemory::GoTo(const TService &service, const std::set<std::string> &ids) const {
  if (!IsServiceId(service.Id)) return;
  const std::string left = folder_ + Service().Id + "/", next = folder_ + service.Id + "/";
  const TElsewhere others = Elsewhere();
  std::string text = ReadFileIfExists(left + idsFile).value_or("");
  for (const std::string &id : ids)
    if (!others.Has(id)) text += std::string(StemOfId(id)) + "\r\n";
  ForcePath(left);
  WriteFile(left + idsFile, text);
  const auto move = [](const std::string &from, const std::string &to) {
    for (const std::string &path : GetFiles(from, "*.*"))
      if (const std::string name = FileNameOf(path); name != serviceFile && name != idsFile) MovePath(path, to + name);
  };
  move(folder_, left);
  SetService(service);
  move(next, folder_);
  DelTree(next);
}

bool TServiceMemory::TElsewhere::Has(std::string_view id) const {
  return id.empty() ? !IsEmpty() : stems_.contains(StemOfId(id));
}

TServiceMemory::TElsewhere TServiceMemory::Elsewhere() const {
  TElsewhere elsewhere;
  for (const TSubFolder &left : GetFolders(folder_))
    for (std::string &id : ParseTokens(ReadFileIfExists(folder_ + left.name + "/" + idsFile).value_or(""), "\r\n"))
      elsewhere.stems_.insert(std::move(id));
  return elsewhere;
}

void TServiceMemory::AddLinks(std::string_view list) const {
  const std::vector<std::string> lines = ParseTokens(list, "\r\n");
  if (lines.size() < 2) return;
  const std::string campaign = lines[1].substr(0, lines[1].find('\t')), path = folder_ + campaign + ".txt";
  if (!IsCampaignId(campaign)) return;
  const std::string former = ReadFileIfExists(path).value_or("");
  std::map<std::string, std::string> links; // by their numbers, with the mark of those that unsubscribe behind them
  for (const std::vector<std::string> &some : {ParseTokens(former, "\r\n"), lines})
    for (const std::string &line : some)
      if (const std::vector<std::string> fields = StringToList(line, '\t'); fields.size() > 1) {
        links[fields[1] + (fields.size() == 2 ? "u" : "")] = line;
        if (fields.size() > 2) links.erase(fields[1] + "u"); // it follows when it still holds
      }
  std::string text = lines[0] + "\r\n";
  for (const auto &[link, line] : links) text += line + "\r\n";
  if (text == former) return;
  ForcePath(folder_);
  WriteFile(path, text);
}

std::vector<std::string> TServiceMemory::Links() const {
  std::vector<std::string> lists;
  for (const std::string &path : GetFiles(folder_, "*.txt")) lists.push_back(ReadFile(path));
  return lists;
}

void TServiceMemory::AddSend(const TReportedSend &send, const std::string &message) const {
  std::string text;
  for (const std::string &line : Sends())
    if (!line.starts_with(send.Record + "\t") || !line.ends_with("\t" + message)) text += line + "\r\n";
  ForcePath(folder_);
  WriteFile(folder_ + sendsFile,
            text + fmt::format("{}\t{}\t{}\t{}\t{}\r\n", send.Record, send.Size, send.People, send.Time, message));
}

bool TServiceMemory::IsOwedSends() const { return FileExists(folder_ + owedFile); }

void TServiceMemory::SetOwedSends(bool isOwed) const {
  if (!isOwed) return void(DeleteFile(folder_ + owedFile));
  ForcePath(folder_);
  WriteFile(folder_ + owedFile, "");
}

std::vector<std::string> TServiceMemory::Sends() const {
  return ParseTokens(ReadFileIfExists(folder_ + sendsFile).value_or(""), "\r\n");
}
