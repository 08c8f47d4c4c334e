/*
 * Reads INI text into sections, finds and changes values by section and key, and writes the text
 * back. Lines are kept as they were read, comments and blank ones too, so changing one value
 * leaves the rest alone. Two indexes lead to them: byName_ from a name to a place in sections_,
 * and a section's keys from a key to a line number. Code that moves sections or lines with keys
 * must renew them. Section 0 has no name and holds what stands before the first header.
 */
#include "shared/Ini.h"
#include "base/Errors.h"
#include "base/Files.h"
#include <algorithm>
#include <cerrno>
#include <charconv>
#include <utility>

namespace {

std::string_view TrimIni(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

bool IsCommentOrBlank(std::string_view line) {
  line = TrimIni(line);
  return line.empty() || line.front() == ';';
}

/// Key and value of a line; a line without "=" has no key.
std::pair<std::string_view, std::string_view> SplitLine(std::string_view line) {
  // Cuts at the first "=", so "a=b=c" has the value "b=c". One pair of quotes is taken off, which
  // keeps the blanks inside it. Both results are views into the line and live no longer than its
  // text.
  const size_t equals = line.find('=');
  if (equals == std::string_view::npos || IsCommentOrBlank(line)) return {};
  std::string_view value = TrimIni(line.substr(equals + 1));
  if (value.size() >= 2 && value.front() == '"' && value.back() == '"') value = value.substr(1, value.size() - 2);
  return {TrimIni(line.substr(0, equals)), value};
}

// A line break inside a value would start another line, perhaps a header, when the text is read
// again. CR LF becomes a single blank.
std::string OneLine(std::string_view text) {
  std::string line;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\r' && text.substr(i + 1).starts_with('\n')) continue;
    line += text[i] == '\r' || text[i] == '\n' || text[i] == '\0' ? ' ' : text[i];
  }
  return line;
}

// Adds quotes where SplitLine would otherwise take something away: blanks at the ends, or quotes
// that belong to the value. "x" with its quotes is written as ""x"" and read back whole.
std::string ValueText(std::string_view value) {
  std::string text = OneLine(value);
  const bool quoted = text.size() >= 2 && text.front() == '"' && text.back() == '"';
  return quoted || TrimIni(text).size() != text.size() ? "\"" + text + "\"" : text;
}

} // namespace

TIni TIni::FromFile(const std::string &path) {
  constexpr int64_t longest = 20'000'000; // a stranger's file may have gigabytes
  // Checked before reading, so that too large a file isn't loaded first.
  if (FileSize(path) > longest) throw EFileError(path, EFBIG);
  return TIni(ReadFileIfExists(path).value_or(""));
}

void TIni::Parse(std::string_view text) {
  sections_.assign(1, {});
  // Remembers a last line without a line end, which Text then leaves open again.
  endsOpen_ = !text.empty() && text.back() != '\n';
  const size_t firstEnd = text.find('\n');
  // The first line end decides for the whole text, so mixed ones come out alike; a text without
  // any gets CR LF.
  lineEnd_ = firstEnd == std::string_view::npos || (firstEnd > 0 && text[firstEnd - 1] == '\r') ? "\r\n" : "\n";
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(text.size(), line.size() + 1));
    while (line.ends_with('\r')) line.remove_suffix(1);
    std::string_view header = TrimIni(line);
    // A byte order mark before the first header would hide its "[". It is taken off for this
    // search only; the stored line keeps it.
    if (sections_.size() == 1 && sections_[0].lines.empty() && header.starts_with("\xEF\xBB\xBF"))
      header.remove_prefix(3);
    // The last "]" closes the name: "[a]b]" is the section "a]b". A "[" without "]" makes an
    // ordinary line.
    const size_t close = header.starts_with('[') ? header.rfind(']') : std::string_view::npos;
    if (close == std::string_view::npos) sections_.back().lines.emplace_back(line);
    else sections_.push_back({std::string(TrimIni(header.substr(1, close - 1))), std::string(line), {}});
  }
  for (TSection &section : sections_) section.Index();
  IndexSections();
}

void TIni::IndexSections() {
  byName_.clear();
  for (size_t i = 1; i < sections_.size(); ++i) byName_.emplace(sections_[i].name, i);
}

void TIni::TSection::IndexLine(size_t line) {
  if (const std::string_view key = SplitLine(lines[line]).first; !key.empty()) keys.emplace(key, line);
}

void TIni::TSection::Index() {
  keys.clear();
  for (size_t line = 0; line < lines.size(); ++line) IndexLine(line);
}

std::string TIni::Text() const {
  std::string text;
  for (const TSection &section : sections_) {
    if (&section != &sections_.front()) text.append(section.header).append(lineEnd_);
    for (const std::string &line : section.lines) text.append(line).append(lineEnd_);
  }
  if (endsOpen_ && !text.empty()) text.resize(text.size() - lineEnd_.size());
  return text;
}

void TIni::SaveTo(const std::string &path) const { WriteFile(path, Text()); }

const TIni::TSection *TIni::FindSection(std::string_view name) const {
  const auto found = byName_.find(name);
  return found == byName_.end() ? nullptr : &sections_[found->second];
}

TIni::TSection *TIni::FindSection(std::string_view name) {
  return const_cast<TSection *>(std::as_const(*this).FindSection(name));
}

TIni::TSection &TIni::NeedSection(std::string_view name) {
  if (TSection *section = FindSection(name)) return *section;
  // Place 0 must be taken by the nameless section first, or Text would leave out the new header.
  if (sections_.empty()) sections_.emplace_back();
  const std::string plain = OneLine(name);
  byName_.emplace(plain, sections_.size());
  sections_.push_back({plain, "[" + plain + "]", {}});
  // The new section now ends the text, and its last line gets a line end.
  endsOpen_ = false;
  return sections_.back();
}

// None for a missing section or key, but an empty text for a key with an empty value; ReadString
// gives its default only for the former.
std::optional<std::string> TIni::Find(std::string_view section, std::string_view key) const {
  const TSection *found = FindSection(section);
  if (!found) return std::nullopt;
  const auto line = found->keys.find(key);
  if (line == found->keys.end()) return std::nullopt;
  return std::string(SplitLine(found->lines[line->second]).second);
}

std::string TIni::ReadString(std::string_view section, std::string_view key, std::string_view missing) const {
  auto value = Find(section, key);
  return value ? std::move(*value) : std::string(missing);
}

int64_t TIni::ReadInteger(std::string_view section, std::string_view key, int64_t missing) const {
  const std::string text = ReadString(section, key);
  std::string_view digits = text;
  // from_chars accepts a minus sign but no plus.
  if (digits.starts_with('+')) digits.remove_prefix(1);
  int64_t value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  // The whole value must be a number: "12px", an empty value or one beyond 64 bits gives the
  // default.
  return error == std::errc() && end == digits.data() + digits.size() ? value : missing;
}

bool TIni::ReadBool(std::string_view section, std::string_view key, bool missing) const {
  // Any number but 0 is true; a word such as "true" gives the default.
  return ReadInteger(section, key, missing) != 0;
}

void TIni::WriteString(std::string_view section, std::string_view key, std::string_view value) {
  TSection &found = NeedSection(section);
  std::string newLine = OneLine(key) + "=" + ValueText(value);
  if (const auto line = found.keys.find(key); line != found.keys.end()) {
    found.lines[line->second] = std::move(newLine);
    return;
  }
  // Blank lines at the end of a section part it from the next one.
  size_t end = found.lines.size();
  while (end > 0 && TrimIni(found.lines[end - 1]).empty()) --end;
  found.lines.insert(found.lines.begin() + static_cast<ptrdiff_t>(end), std::move(newLine));
  // Only blank lines moved down, so the other line numbers in the index still hold.
  found.IndexLine(end);
}

void TIni::WriteInteger(std::string_view section, std::string_view key, int64_t value) {
  WriteString(section, key, std::to_string(value));
}

void TIni::WriteBool(std::string_view section, std::string_view key, bool value) {
  WriteString(section, key, value ? "1" : "0");
}

bool TIni::HasSection(std::string_view section) const { return FindSection(section) != nullptr; }

std::vector<std::string> TIni::Sections() const {
  std::vector<std::string> names;
  for (size_t i = 1; i < sections_.size(); ++i) names.push_back(sections_[i].name);
  return names;
}

// Goes through the lines, not the index, which keeps their order and repeated keys.
std::vector<std::pair<std::string, std::string>> TIni::Values(std::string_view section) const {
  std::vector<std::pair<std::string, std::string>> values;
  if (const TSection *found = FindSection(section))
    for (const std::string &line : found->lines)
      if (const auto [name, value] = SplitLine(line); !name.empty()) values.emplace_back(name, value);
  return values;
}

std::vector<std::string> TIni::Lines(std::string_view section) const {
  std::vector<std::string> lines;
  if (const TSection *found = FindSection(section))
    for (const std::string &line : found->lines)
      if (!TrimIni(line).empty()) lines.push_back(line);
  return lines;
}

void TIni::SetLines(std::string_view section, const std::vector<std::string> &lines) {
  TSection &found = NeedSection(section);
  found.lines.clear();
  for (const std::string &line : lines) found.lines.push_back(OneLine(line));
  found.Index();
}

void TIni::EraseKey(std::string_view section, std::string_view key) {
  TSection *found = FindSection(section);
  if (!found || !found->keys.contains(key)) return;
  // Takes out all lines of the key, since a second one would be found once the index is renewed.
  std::erase_if(found->lines, [&](const std::string &line) { return TSameName()(SplitLine(line).first, key); });
  found->Index();
}

void TIni::EraseSection(std::string_view section) {
  if (!HasSection(section)) return;
  // Begins behind section 0, which stays. The check above makes certain that there is one, as
  // begin() + 1 needs.
  sections_.erase(std::remove_if(sections_.begin() + 1, sections_.end(),
                                 [&](const TSection &found) { return TSameName()(found.name, section); }),
                  sections_.end());
  IndexSections();
}
