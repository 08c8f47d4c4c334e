#include "message/ReferenceFiles.h"
#include "base/Files.h"
#include "message/ByName.h"
#include "shared/Charsets.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>
#include <optional>
#include <unordered_map>
#include <unordered_set>

namespace {

constexpr int64_t ReferencesVersion = 1000;
constexpr std::string_view VersionLine = "1000", LineBreak = "¤";
constexpr char FieldEnd = '\x1F';
constexpr int Utf16CodePageOfRules = 1200, Utf16BigEndianOfRules = 1201;

std::string WithMarks(std::string_view text) {
  return Replace(Replace(Replace(text, "\r\n", LineBreak), "\n", LineBreak), "\r", LineBreak);
}

std::string Number(size_t number) { return std::to_string(number); }

/// The UTF-8 key, or the one of older files, which are in the charset of their machine.
std::string ReadName(const TIni &ini, const std::string &section, const std::string &key, const std::string &olderKey) {
  const auto value = ini.Find(section, key);
  return DecodeMixed(value ? *value : ini.ReadString(section, olderKey));
}

TReference &NeedReference(TByName<TReference> &references, const std::string &name) {
  TReference *known = references.Find(name);
  return known ? *known : references.Add({name, {}});
}

/// Adds contents to a reference. One whose name is taken gets a free one, so that its text isn't lost.
class TReadContents {
public:
  explicit TReadContents(TReference &reference) : contents_(reference.Contents) {}

  void Add(TContenu content) {
    const std::string name = content.Name;
    const TContenu *taken = contents_.Find(name);
    if (taken && (taken->Text == content.Text || !again_.insert(LowerText(name) + FieldEnd + content.Text).second))
      return;
    for (size_t &number = numbers_.try_emplace(LowerText(name), 2).first->second; taken; ++number) {
      content.Name = name + "_" + Number(number);
      taken = contents_.Find(content.Name);
      if (taken && taken->Text == content.Text) return;
    }
    contents_.Add(std::move(content));
  }

private:
  TByName<TContenu> contents_;
  std::unordered_set<std::string> again_;           // texts under a name that was taken
  std::unordered_map<std::string, size_t> numbers_; // those below are taken
};

TReference ReadReference(const TIni &ini, const std::string &section) {
  TReference reference;
  reference.Name = ReadName(ini, section, "RefName_utf8", "RefName");
  TReadContents read(reference);
  const int64_t contents =
      std::min<int64_t>(ini.ReadInteger(section, "ContentCount"), static_cast<int64_t>(ini.Values(section).size()));
  for (int64_t i = 1; i <= contents; ++i) {
    const std::string number = std::to_string(i);
    TContenu content;
    content.Name = ReadName(ini, section, "CN_utf8_" + number, "CN" + number);
    content.Text = Replace(ReadName(ini, section, "CT_utf8_" + number, "CT" + number), LineBreak, "\r\n");
    content.Inverted = ini.ReadInteger(section, "CI" + number) == 1;
    if (!content.Name.empty()) read.Add(std::move(content));
  }
  return reference;
}

std::vector<TReference> ReadReferences(const TIni &ini) {
  std::vector<TReference> references;
  const int64_t count =
      std::min<int64_t>(ini.ReadInteger("General", "RefCount"), static_cast<int64_t>(ini.Sections().size()));
  for (int64_t i = 1; i <= count; ++i) references.push_back(ReadReference(ini, "R" + std::to_string(i)));
  std::erase_if(references, [](const TReference &reference) { return reference.Name.empty(); });
  return references;
}

bool IsOtherVersion(const TIni &ini) { return ini.ReadInteger("General", "Version", -1) != ReferencesVersion; }

void WriteReference(TIni &ini, const std::string &section, const TReference &reference) {
  ini.SetLines(section, {});
  ini.WriteString(section, "RefName_utf8", reference.Name);
  ini.WriteInteger(section, "ContentCount", static_cast<int64_t>(reference.Contents.size()));
  for (size_t i = 0; i < reference.Contents.size(); ++i) {
    const auto &content = reference.Contents[i];
    ini.WriteString(section, "CN_utf8_" + Number(i + 1), content.Name);
    ini.WriteString(section, "CT_utf8_" + Number(i + 1), WithMarks(content.Text));
    ini.WriteInteger(section, "CI" + Number(i + 1), content.Inverted ? 1 : 0);
  }
}

void WriteReferences(TIni &ini, const TReferences &references) {
  ini.WriteInteger("General", "Version", ReferencesVersion);
  ini.WriteInteger("General", "RefCount", static_cast<int64_t>(references.Items.size()));
  for (size_t i = 0; i < references.Items.size(); ++i) WriteReference(ini, "R" + Number(i + 1), references.Items[i]);
}

std::string DecodeRules(std::string_view bytes) {
  if (bytes.starts_with("\xFF\xFE")) return DecodeText(bytes.substr(2), Utf16CodePageOfRules);
  if (bytes.starts_with("\xFE\xFF")) return DecodeText(bytes.substr(2), Utf16BigEndianOfRules);
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
  return DecodeMixed(bytes);
}

std::vector<std::string> LinesOf(std::string_view bytes) {
  std::vector<std::string> lines = StringToList(DecodeRules(bytes), '\n');
  for (auto &line : lines)
    if (line.ends_with('\r')) line.pop_back();
  return lines;
}

ReadState VersionedLinesOf(std::string_view bytes, std::vector<std::string> &lines) {
  lines = LinesOf(bytes);
  if (lines.empty()) return ReadState::Read;
  const bool isKnown = lines.front() == VersionLine;
  if (isKnown) lines.erase(lines.begin());
  else lines.clear();
  return isKnown ? ReadState::Read : ReadState::OtherVersion;
}

ReadState ReadVersionedLines(const std::string &path, std::vector<std::string> &lines) {
  const auto bytes = ReadFileIfExists(path);
  return bytes ? VersionedLinesOf(*bytes, lines) : ReadState::Missing;
}

std::optional<uint8_t> ReadCode(const std::string &text) {
  uint8_t code = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), code);
  return error == std::errc() && end == text.data() + text.size() ? std::optional(code) : std::nullopt;
}

/// The contents by the two fields that name them in a line.
class TContentsOfLines {
public:
  explicit TContentsOfLines(TReferences &references) {
    for (auto &reference : references.Items)
      for (auto &content : reference.Contents) contents_.try_emplace(KeyOf(reference.Name, content.Name), &content);
  }
  TContenu *Find(const std::vector<std::string> &fields) const {
    const auto found = contents_.find(KeyOf(fields[0], fields[1]));
    return found == contents_.end() ? nullptr : found->second;
  }
  static std::string KeyOf(const std::string &reference, const std::string &content) {
    return LowerText(reference + FieldEnd + content);
  }

private:
  std::unordered_map<std::string, TContenu *> contents_;
};

/// Adds the rule that the last four fields of a line hold.
void AddRule(TContenu *content, const std::vector<std::string> &fields) {
  const auto *rule = fields.data() + fields.size() - 4;
  const auto join = ReadCode(rule[0]), kind = ReadCode(rule[2]);
  if (!content || !join || !kind) return;
  content->Rules.push_back({*join != 0, rule[1], static_cast<SeekKind>(*kind), rule[3]});
}

/// The fields of a line. A column of an imported list may have any name: what would break the line is left out.
std::string RuleLine(std::initializer_list<std::string_view> fields) {
  std::string line;
  for (const auto &field : fields) {
    if (&field != fields.begin()) line += FieldEnd;
    for (char c : field)
      if (c != FieldEnd && c != '\r' && c != '\n') line += c;
  }
  return line + "\r\n";
}

std::string RuleLines(const TContenu &content, const std::string &prefix) {
  std::string lines;
  for (const auto &rule : content.Rules)
    lines += prefix + RuleLine({rule.And ? "1" : "0", rule.Field, Number(static_cast<size_t>(rule.Kind)), rule.Value});
  return lines;
}

std::string EncodeRules(const std::string &lines) { return "\xFF\xFE" + EncodeText(lines, Utf16CodePageOfRules); }

} // namespace

EOtherVersion::EOtherVersion(const std::string &path)
    : ETovarelle(LocFormat("qsFileOfOtherVersion", path)), Path(path) {}

ReadState LoadReferenceContentFromFile(TReferences &references, const std::string &path) {
  references.Items.clear();
  if (!FileExists(path)) return ReadState::Missing;
  const TIni ini = TIni::FromFile(path);
  if (IsOtherVersion(ini)) return ReadState::OtherVersion;
  TByName byName(references.Items);
  for (auto &read : ReadReferences(ini)) {
    TReadContents contents(NeedReference(byName, read.Name));
    for (auto &content : read.Contents) contents.Add(std::move(content));
  }
  return ReadState::Read;
}

void SaveReferenceContentIntoFile(const TReferences &references, const std::string &path) {
  TIni ini = TIni::FromFile(path);
  if (!ini.Text().empty() && IsOtherVersion(ini)) throw EOtherVersion(path);
  WriteReferences(ini, references);
  ini.SaveTo(path);
}

std::string ReferencesFileContent(const TReferences &references) {
  TIni ini;
  WriteReferences(ini, references);
  return ini.Text();
}

bool IsReferencesFileOfOtherVersion(const std::string &path) {
  const TIni ini = TIni::FromFile(path);
  return !ini.Text().empty() && IsOtherVersion(ini);
}

void AddDemoReferences(TReferences &references, const std::string &folder) {
  TByName byName(references.Items);
  for (auto &read : ReadReferences(TIni::FromFile(folder + "References.dat"))) {
    auto &reference = NeedReference(byName, read.Name);
    for (auto &content : read.Contents)
      if (!reference.GetContentWithName(content.Name)) reference.Contents.push_back(std::move(content));
  }
}

ReadState LoadRuleFromFile(TReferences &references, const std::string &path) {
  const auto bytes = ReadFileIfExists(path);
  const ReadState state = ReadRules(references, bytes.value_or(""));
  return bytes ? state : ReadState::Missing;
}

ReadState ReadRules(TReferences &references, std::string_view bytes) {
  references.ClearAllRules();
  std::vector<std::string> lines;
  const ReadState state = VersionedLinesOf(bytes, lines);
  const TContentsOfLines contents(references);
  for (const auto &line : lines)
    if (const auto fields = StringToList(line, FieldEnd); fields.size() == 6) {
      if (auto *content = contents.Find(fields)) AddRule(content, fields);
      else references.ForeignRules.push_back(line);
    }
  return state;
}

void TakeForeignRules(TReferences &references) {
  const TContentsOfLines contents(references);
  std::unordered_set<TContenu *> taking; // several rules may be for one content
  std::erase_if(references.ForeignRules, [&](const std::string &line) {
    const auto fields = StringToList(line, FieldEnd);
    TContenu *content = contents.Find(fields);
    if (!content) return false;
    if (content->Rules.empty()) taking.insert(content);
    if (taking.contains(content)) AddRule(content, fields);
    return true;
  });
}

std::string RulesFileContent(const TReferences &references) {
  std::string lines = std::string(VersionLine) + "\r\n";
  std::unordered_set<std::string> present;
  for (const auto &reference : references.Items)
    for (const auto &content : reference.Contents) {
      lines += RuleLines(content, reference.Name + FieldEnd + content.Name + FieldEnd);
      present.insert(TContentsOfLines::KeyOf(reference.Name, content.Name));
    }
  for (const auto &line : references.ForeignRules) // a text that has come since has brought its own readers
    if (const auto fields = StringToList(line, FieldEnd);
        !present.contains(TContentsOfLines::KeyOf(fields[0], fields[1])))
      lines += line + "\r\n";
  return EncodeRules(lines);
}

bool IsRulesFileOfOtherVersion(const std::string &path) {
  std::vector<std::string> lines;
  return ReadVersionedLines(path, lines) == ReadState::OtherVersion;
}

std::string RulesWithNewName(const std::string &bytes, const TNewName &renamed, const TReferences &kept) {
  const size_t part = renamed.Content.empty() ? 0 : 1; // of the line
  const std::string &former = part ? renamed.Content : renamed.Reference;
  const auto isKept = [&](const std::vector<std::string> &fields) {
    const TReference *text = kept.GetReferenceWithName(part ? fields[0] : renamed.Name);
    return text && text->GetContentWithName(part ? renamed.Name : fields[1]);
  };
  std::vector<std::string> lines;
  VersionedLinesOf(bytes, lines);
  std::string own = std::string(VersionLine) + "\r\n", followed;
  bool isChanged = false;
  for (const std::string &line : lines) {
    std::vector<std::string> fields = StringToList(line, FieldEnd);
    const bool isMeant = fields.size() == 6 && (!part || EqualNoCase(fields[0], renamed.Reference)) && !isKept(fields);
    const bool isOfFormer = isMeant && EqualNoCase(fields[part], former);
    const bool isLeft = isMeant && !isOfFormer && EqualNoCase(fields[part], renamed.Name); // of one that is gone
    if (!isLeft) own += line + "\r\n";
    if (isOfFormer) {
      fields[part] = renamed.Name;
      followed += RuleLine({fields[0], fields[1], fields[2], fields[3], fields[4], fields[5]});
    }
    isChanged |= isOfFormer || isLeft;
  }
  return isChanged ? EncodeRules(own + followed) : bytes;
}

void SaveRuleIntoFile(const TReferences &references, const std::string &path) {
  if (IsRulesFileOfOtherVersion(path)) throw EOtherVersion(path);
  WriteFile(path, RulesFileContent(references));
}

void LoadContentRuleFromFile(TContenu &content, const std::string &path) {
  for (const auto &line : LinesOf(ReadFileIfExists(path).value_or("")))
    if (const auto fields = StringToList(line, FieldEnd); fields.size() == 4) AddRule(&content, fields);
}

void SaveContentRuleInFile(const TContenu &content, const std::string &path) {
  WriteFile(path, EncodeRules(RuleLines(content, "")));
}

ReadState LoadReferenceRuleFromFile(TReference &reference, const std::string &path, bool reset) {
  if (reset)
    for (auto &content : reference.Contents) content.Rules.clear();
  std::vector<std::string> lines;
  const ReadState state = ReadVersionedLines(path, lines);
  for (const auto &line : lines)
    if (const auto fields = StringToList(line, FieldEnd); fields.size() == 5)
      AddRule(reference.GetContentWithName(fields[0]), fields);
  return state;
}

void SaveReferenceRuleInFile(const TReference &reference, const std::string &path) {
  std::string lines = std::string(VersionLine) + "\r\n";
  for (const auto &content : reference.Contents) lines += RuleLines(content, content.Name + FieldEnd);
  WriteFile(path, EncodeRules(lines));
}
