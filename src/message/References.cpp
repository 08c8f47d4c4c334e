#include "message/References.h"
#include "message/MergeFields.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

/// Tells most names apart at once: a stranger's campaign may have tens of thousands. Zero when it says nothing.
char EndOf(std::string_view name) {
  const char last = name.empty() ? '\0' : name.back();
  return last >= 'A' && last <= 'Z' ? static_cast<char>(last - 'A' + 'a') : std::max(last, '\0');
}

template <class TItems> auto FindNamed(TItems &items, std::string_view name) {
  const char end = EndOf(name);
  return name.empty() ? items.end() : std::find_if(items.begin(), items.end(), [&](const auto &item) {
    const char itsEnd = EndOf(item.Name);
    return (itsEnd == end || !itsEnd || !end) && EqualNoCase(item.Name, name);
  });
}

template <class TItems> auto *PointerToNamed(TItems &items, std::string_view name) {
  const auto found = FindNamed(items, name);
  return found == items.end() ? nullptr : &*found;
}

bool IsStorable(const TRegle &rule) {
  const std::string both = rule.Field + rule.Value;
  return IsStorableReferenceText(both) && both.find_first_of("\r\n") == std::string::npos;
}

bool IsNewName(std::string_view name) { return !name.empty() && IsStorableReferenceText(name); }

} // namespace

bool TContenu::AddRule(TRegle rule) {
  Rules.emplace_back();
  if (SetRule(Rules.size() - 1, std::move(rule))) return true;
  Rules.pop_back();
  return false;
}

bool TContenu::SetRule(size_t index, TRegle rule) {
  if (index >= Rules.size() || !IsStorable(rule)) return false;
  Rules[index] = std::move(rule);
  return true;
}

bool IsColumnGone(const TRegle &rule, const std::vector<std::string> &captions) {
  const auto isIt = [&](const std::string &caption) { return EqualNoCase(caption, rule.Field); };
  return rule.Field.empty() || (!captions.empty() && std::ranges::none_of(captions, isIt));
}

int TContenu::GetCountInvalidRuleOfContent(const std::vector<std::string> &captions) const {
  return static_cast<int>(
      std::ranges::count_if(Rules, [&](const TRegle &rule) { return IsColumnGone(rule, captions); }));
}

void TContenu::MoveUpRule(size_t index) {
  if (index == 0 || index >= Rules.size()) return;
  if (index == 1) Rules[0].And = Rules[1].And;
  std::swap(Rules[index - 1], Rules[index]);
}

TContenu *TReference::GetContentWithName(std::string_view name) { return PointerToNamed(Contents, name); }
const TContenu *TReference::GetContentWithName(std::string_view name) const { return PointerToNamed(Contents, name); }

bool TReference::DeleteContent(std::string_view name) {
  const auto found = FindNamed(Contents, name);
  if (found == Contents.end()) return false;
  Contents.erase(found);
  return true;
}

bool TReference::MoveUpContent(std::string_view name) {
  const auto found = FindNamed(Contents, name);
  if (found == Contents.end() || found == Contents.begin()) return false;
  std::iter_swap(found, found - 1);
  return true;
}

bool TReference::MoveDownContent(std::string_view name) {
  const auto found = FindNamed(Contents, name);
  if (found == Contents.end() || found + 1 == Contents.end()) return false;
  std::iter_swap(found, found + 1);
  return true;
}

TReference *TReferences::GetReferenceWithName(std::string_view name) { return PointerToNamed(Items, name); }
const TReference *TReferences::GetReferenceWithName(std::string_view name) const { return PointerToNamed(Items, name); }

const TReference *TReferences::GetReferenceWithID(std::string_view id) const {
  constexpr std::string_view Prefix = "ref_";
  return EqualNoCase(id.substr(0, Prefix.size()), Prefix) ? GetReferenceWithName(id.substr(Prefix.size())) : nullptr;
}

TContenu *TReferences::GetContentWithName(std::string_view reference, std::string_view content) {
  auto *found = GetReferenceWithName(reference);
  return found ? found->GetContentWithName(content) : nullptr;
}

bool TReferences::AddReference(std::string_view name) {
  if (!IsNewName(name) || GetReferenceWithName(name)) return false;
  Items.push_back({std::string(name), {}});
  return true;
}

bool TReferences::RenameReference(std::string_view oldName, std::string_view newName) {
  auto *reference = GetReferenceWithName(oldName);
  const auto *taken = GetReferenceWithName(newName);
  if (!reference || !IsNewName(newName) || (taken && taken != reference)) return false;
  reference->Name = newName;
  return true;
}

bool TReferences::DeleteReferenceWithName(std::string_view name) {
  const auto found = FindNamed(Items, name);
  if (found == Items.end()) return false;
  Items.erase(found);
  return true;
}

bool TReferences::AddContentReference(std::string_view reference, std::string_view content, std::string_view text,
                                      bool inverted) {
  auto *owner = GetReferenceWithName(reference);
  if (!owner || !IsNewName(content) || !IsStorableReferenceText(text) || owner->GetContentWithName(content))
    return false;
  owner->Contents.push_back({std::string(content), std::string(text), inverted, {}});
  return true;
}

bool TReferences::SaveContentText(std::string_view reference, std::string_view content, std::string_view text) {
  auto *found = GetContentWithName(reference, content);
  if (!found || !IsStorableReferenceText(text)) return false;
  found->Text = text;
  return true;
}

bool TReferences::UpdateContentName(std::string_view reference, std::string_view oldName, std::string_view newName) {
  auto *content = GetContentWithName(reference, oldName);
  const auto *taken = GetContentWithName(reference, newName);
  if (!content || !IsNewName(newName) || (taken && taken != content)) return false;
  content->Name = newName;
  return true;
}

void TReferences::ClearAllRules() {
  ForeignRules.clear();
  for (auto &reference : Items)
    for (auto &content : reference.Contents) content.Rules.clear();
}

std::string TReferences::WithNewNames(std::string text) const {
  for (const auto &[former, present] : Renamed) text = RenameField(text, former, present, true);
  return text;
}

std::string TReferences::WithFormerNames(std::string text) const {
  for (auto name = Renamed.rbegin(); name != Renamed.rend(); ++name)
    text = RenameField(text, name->second, name->first, true);
  return text;
}

void TReferences::RenameDatabaseFieldInAllRules(std::string_view oldCaption, std::string_view newCaption,
                                                const std::vector<const TReference *> &shown) {
  const auto bare = [](std::string_view text) {
    return text.size() > 1 && text[0] == '{' ? text.substr(1, text.size() - 2) : text;
  };
  oldCaption = bare(oldCaption);
  newCaption = bare(newCaption);
  if (oldCaption.empty() || newCaption.empty()) return;
  Renamed.emplace_back(oldCaption, newCaption);
  for (auto &reference : Items)
    for (auto &content : reference.Contents) {
      if (std::ranges::find(shown, &reference) != shown.end())
        content.Text = RenameField(content.Text, oldCaption, newCaption, true);
      for (auto &rule : content.Rules)
        if (EqualNoCase(rule.Field, oldCaption)) rule.Field = newCaption;
    }
}

std::string CorrectReferenceName(std::string_view name) {
  std::string corrected(name);
  std::replace(corrected.begin(), corrected.end(), ' ', '_');
  return corrected;
}

bool IsStorableReferenceText(std::string_view text) {
  return text.find("\xC2\xA4") == std::string_view::npos && text.find('\x1F') == std::string_view::npos;
}
