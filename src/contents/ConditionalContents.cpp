/*
 * Edits texts whose contents go to different recipients, and keeps three places in step: the
 * references file that all campaigns share, the open campaign's References, and the texts that
 * campaign and template folders keep for themselves. Changes of words go through Change, which
 * rereads the shared file, asks which unsent messages follow, and writes folders and file under a
 * lock. Changes of rules go through ChangeRules and stay with the campaign, apart from folders
 * that were already chosen to follow. What is read passes through Take, which merges it with the
 * campaign; stored_ and stamp_ remember the file as last read or written.
 */
#include "contents/ConditionalContents.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/KeptTexts.h"
#include "contents/TextUsers.h"
#include "editor/IncludedPictures.h"
#include "message/MergeFields.h"
#include "message/ReferenceFiles.h"
#include "recipients/ColumnRules.h"
#include "shared/Acts.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/WhoseVersion.h"
#include <algorithm>
#include <unordered_map>
#include <utility>

namespace {

constexpr size_t LongestName = 40; // of one that the program makes
// Both bound the work of KnownValues on long lists.
constexpr int MostRowsRead = 100'000, MostValues = 500;

/// A name is also a placeholder, which ends with its brace.
std::string NameOf(std::string_view text) {
  std::string name;
  // Braces go wherever they stand: in {ref_a}b} the field would end after the a.
  for (char c : CorrectReferenceName(TrimView(text)))
    if (c != '{' && c != '}') name += c;
  return name;
}

/// The stored files need these characters for themselves.
std::string Storable(std::string_view text) { return Replace(Replace(text, "\xC2\xA4", ""), "\x1F", ""); }

std::string ShortNameOf(std::string_view text) {
  std::string name = NameOf(Storable(text));
  if (name.size() <= LongestName) return name;
  // The limit counts bytes, so the cut may fall inside a UTF-8 character. It moves back over
  // continuation bytes: if bytes 39 and 40 form an é, the end goes from 40 to 39 and the é is
  // dropped whole.
  size_t end = LongestName;
  while (end > 0 && (static_cast<unsigned char>(name[end]) & 0xC0) == 0x80) --end;
  return name.substr(0, end);
}

} // namespace

TConditionalContents::TConditionalContents(TSession &session) : session_(session) {
  // An answer about other campaigns holds only for the open campaign, and only until its changes
  // are saved or otherwise no longer pending.
  connect(&session.Campaign, &TCampaign::Opened, this, [this] { decided_.clear(); });
  connect(&session.Campaign, &TCampaign::DirtyChanged, this, [this](bool isDirty) {
    if (!isDirty) decided_.clear();
  });
}

// Null if the text or the content is missing. The pointer leads into the campaign's References,
// which Take, Change and ChangeRules replace, so it must not be used after any of these.
const TContenu *TConditionalContents::Content(const std::string &reference, const std::string &content) const {
  const TReference *owner = References().GetReferenceWithName(reference);
  return owner ? owner->GetContentWithName(content) : nullptr;
}

void TConditionalContents::LoadReferences() {
  const std::string file = session_.Folders.Sub + ReferencesFile;
  TReferences read;
  // Taken before the file is read: if somebody writes meanwhile, the stamp is older than the file
  // and the next ReadOthers reads it again.
  const TFileStamp stamp = TFileStamp::Of(file);
  LoadReferenceContentFromFile(read, file);
  FindPictures(read, PicturesFolder() + CampaignFolder::Included);
  // The stamp and, through Take, stored_ must be up to date before TakePictures, as that may call
  // Change, which looks for news in the file and compares with stored_.
  stamp_ = stamp;
  Take(std::move(read));
  TakePictures();
  TellChange();
}

/// The rules are those of the open campaign, and so are its own words and the names of columns in texts that it shows to some.
/// A text that has changed for others stays here as the campaign keeps it.
void TConditionalContents::Take(TReferences read) {
  TCampaign &campaign = session_.Campaign;
  // Starts as a copy of the campaign's References to keep what they hold besides Items, such as
  // Renamed.
  TReferences taken = campaign.References;
  taken.Items = read.Items;
  const auto put = [&taken](const TReference &own) {
    TReference *known = taken.GetReferenceWithName(own.Name);
    known ? *known = own : taken.Items.emplace_back(own);
  };
  // Compares the file as it was last known with the file as it is now. A text that is missing from
  // either counts as changed, so the version kept by the campaign wins for it.
  const auto hasChanged = [&](const std::string &name) {
    const TReference *before = stored_.GetReferenceWithName(name), *now = read.GetReferenceWithName(name);
    return !before || !now || !HasSameWords(*before, *now);
  };
  if (campaign.IsOpen()) {
    TReferences kept = read;
    TakeKeptTexts(kept, campaign.Folder);
    for (const TReference &text : kept.Items) // those that were deleted here stay in its folder until the next save
      if (text.Own && campaign.References.GetReferenceWithName(text.Name) && hasChanged(text.Name)) put(text);
  }
  // The rules come after the items, because put replaces whole texts and would overwrite them. The
  // campaign's own texts come last for the same reason: they already have their words and rules as
  // they should be and take precedence over all that was read.
  ReadRules(taken, RulesFileContent(campaign.References));
  for (TReference &reference : taken.Items)
    for (TContenu &content : reference.Contents)
      if (!content.Rules.empty()) content.Text = taken.WithNewNames(content.Text);
  for (const TReference &own : campaign.References.Items)
    if (own.Own) put(own);
  // Remembers the file as read, without what the campaign added to it. It comes this late because
  // hasChanged needs the former stored_ and read itself.
  stored_ = std::move(read);
  campaign.References = std::move(taken);
}

// For callers outside of an edit, whose listeners must hear of the news. Change and AskName call
// ReadOthers directly.
bool TConditionalContents::TakeOthers() {
  const bool isNew = ReadOthers();
  if (isNew) TellChange();
  return isNew;
}

/// A file that is missing, or of another version, tells nothing.
bool TConditionalContents::ReadOthers() {
  const std::string file = session_.Folders.Sub + ReferencesFile;
  const TFileStamp stamp = TFileStamp::Of(file);
  TReferences read;
  // Neither a missing file nor the one already known is read. Change renews stamp_ after it
  // writes, so its own work isn't taken for that of others.
  if (!stamp || stamp == stamp_) return false;
  const ReadState state = LoadReferenceContentFromFile(read, file);
  FindPictures(read, PicturesFolder() + CampaignFolder::Included);
  // Kept even if the reading fails, so that an unreadable file isn't tried again until it changes.
  stamp_ = stamp;
  if (state != ReadState::Read || read.Items == stored_.Items) return false;
  Take(std::move(read));
  return true;
}

/// Contents of earlier versions show pictures of the campaign in which they were written.
void TConditionalContents::TakePictures() {
  bool isNew = false;
  TReferences taken = References();
  for (TReference &reference : taken.Items)
    for (TContenu &content : reference.Contents) {
      if (reference.Own) continue; // the campaign has them
      const std::string text = WithOwnPictures(content.Text);
      isNew |= text != content.Text;
      content.Text = text;
    }
  // Without a new address there is no need to go through Change and write the shared file.
  if (isNew) Change([&](TReferences &references) { references = taken; });
}

std::string TConditionalContents::WithOwnPictures(const std::string &text) const {
  if (PosFromNoCase("file:/", text) == std::string::npos) return text;
  return TIncludedPictures(PicturesFolder()).TakeObjects(text);
}

void TConditionalContents::AddExamples(const std::string &folder) {
  Change([&](TReferences &references) { AddDemoReferences(references, folder); });
}

/// With the names that columns had before the open campaign gave them others, and without its own words.
TReferences TConditionalContents::ForEverybody(TReferences references) const {
  for (TReference &reference : references.Items)
    for (TContenu &content : reference.Contents) {
      // Suppose the campaign calls the column City Town. A content that equals the stored one
      // after this renaming gets the stored words back exactly, so it doesn't count as changed.
      // One that was edited gets City again through WithFormerNames before it is stored.
      const TReference *stored = stored_.GetReferenceWithName(reference.Name);
      const TContenu *same = stored ? stored->GetContentWithName(content.Name) : nullptr;
      if (same && references.WithNewNames(same->Text) == content.Text) content.Text = same->Text;
      else if (!same || same->Text != content.Text) content.Text = references.WithFormerNames(content.Text);
    }
  // Tells whether the campaign covers a shared text with its own. It needs a copy of the edited
  // texts, as the own ones are erased below. The state before the edit counts too: deleting or
  // renaming an own text must not delete the shared one of that name for everybody.
  const auto isHidden = [&, edited = references](const TReference &stored) {
    const TReference *now = edited.GetReferenceWithName(stored.Name),
                     *before = References().GetReferenceWithName(stored.Name);
    return (now && now->Own) || (before && before->Own);
  };
  std::erase_if(references.Items, [](const TReference &reference) { return reference.Own; });
  // A covered text returns to its old place, so that the order of the file stays. With A, B and C
  // stored and B covered, A and C remain and B goes in at index 1. If the list has become shorter
  // than the index, it goes to the end.
  for (size_t i = 0; i < stored_.Items.size(); ++i)
    if (const TReference &stored = stored_.Items[i]; isHidden(stored) && !references.GetReferenceWithName(stored.Name))
      references.Items.insert(references.Items.begin() + std::ptrdiff_t(std::min(i, references.Items.size())), stored);
  // The shared file holds no rules; they belong to each campaign.
  references.ClearAllRules();
  return references;
}

void TConditionalContents::StoreTexts() {
  // Once Renamed is empty, ForEverybody has no former names to return to, and the texts are stored
  // with the names that the columns have now.
  if (!References().Renamed.empty()) Change([](TReferences &references) { references.Renamed.clear(); });
}

std::vector<const TReference *> TConditionalContents::Listed() const {
  const TCampaign &campaign = session_.Campaign;
  // Read once and kept while the program runs, with the examples of each language, since a text
  // may have been added in another one.
  static const TReferences examples = [] {
    TReferences all;
    for (const std::string_view language : Languages)
      AddDemoReferences(all, AssetsFolder() + "Demo/" + std::string(language) + "/");
    return all;
  }();
  const bool isExample = campaign.Preferences.CampaignId == TCampaignPreferences::SampleId;
  // An example that the message uses is listed even if nobody has changed it.
  const auto isNamed = [&](const TReference &reference) {
    const std::string field = "{ref_" + reference.Name + "}";
    return campaign.Content.GetSource().find(field) != std::string::npos ||
           campaign.Content.GetText().find(field) != std::string::npos;
  };
  // Only an untouched example is left out: it must have as many contents as the original, with the
  // same names and words. In the sample campaign itself nothing counts as one, so its texts are
  // all listed.
  const auto isOfExample = [&](const TReference &reference) {
    const TReference *example = isExample ? nullptr : examples.GetReferenceWithName(reference.Name);
    return example && reference.Contents.size() == example->Contents.size() &&
           std::ranges::all_of(reference.Contents, [&](const TContenu &content) {
             const TContenu *same = example->GetContentWithName(content.Name);
             return same && same->Text == content.Text;
           });
  };
  std::vector<const TReference *> listed;
  for (const TReference &reference : References().Items)
    if (!isOfExample(reference) || isNamed(reference)) listed.push_back(&reference);
  return listed;
}

/// What the person has said in this campaign. Those that were sent since keep what they have.
TConditionalContents::TDecision *TConditionalContents::DecidedFor(const std::string &name) {
  const auto known = decided_.find(name);
  if (known == decided_.end()) return nullptr;
  // The binding goes by the order in which TDecision declares its members, so a new or moved
  // member has to be followed here.
  auto &[isOnlyHere, isForOpen, isForReaders, following, keeping, given] = known->second;
  // Partition puts those still to be sent in front and returns the rest. These are copied to the
  // keeping ones before they are erased, as the range points into the same vector.
  const auto sent = std::ranges::partition(following, [](const TTextUser &user) { return IsToBeSent(user.Folder); });
  keeping.insert(keeping.end(), sent.begin(), sent.end());
  following.erase(sent.begin(), sent.end());
  return &known->second;
}

/// A text that goes there with its readers takes it from these.
std::string TConditionalContents::OtherReadersIn(const TTextUser &user, const std::string &name) const {
  const TReference *here = References().GetReferenceWithName(name);
  const TReferences texts = TextsIn(user.Folder, stored_);
  const TReference *there = texts.GetReferenceWithName(name);
  // There is nothing to point out unless both sides have readers and these differ.
  if (!here || !there || !HasReaders(*here) || !HasReaders(*there) || HasSameReaders(*here, *there)) return "";
  const auto differs = [&](const TContenu &content) {
    const TContenu *same = here->GetContentWithName(content.Name);
    return !same || SentenceOf(*same) != SentenceOf(content);
  };
  const auto other = std::ranges::find_if(there->Contents, differs);
  // Shows the first condition there that the open campaign lacks. If it only has more contents
  // than the other one, nothing is found and the result is empty.
  return other == there->Contents.end() ? "" : " (" + SentenceOf(*other) + ")";
}

/// None when the person gave up.
std::optional<TConditionalContents::TDecision> TConditionalContents::Decide(const std::vector<std::string> &names,
                                                                            Others others) {
  constexpr size_t shown = 10;
  TDecision decision{.IsForOpen = others == Others::Ask};
  if (names.empty()) return decision;
  // Spares the person the same question at each further edit of a text. EndEditing ends this for
  // the words by setting IsForReaders.
  if (const TDecision *known = DecidedFor(names.front()); known && !known->IsForReaders && others == Others::Ask)
    return *known;
  // Only messages that are still to be sent can follow, and only if the person is to be asked. The
  // rest keep their present words.
  for (const std::string &letters : {session_.Folders.Campaigns, GetMyTemplatesFolder()})
    for (TTextUser &user : UsersOfTexts(names, stored_, letters, session_.Campaign.Folder))
      (others == Others::Ask && user.IsToBeSent ? decision.Following : decision.Keeping).push_back(std::move(user));
  if (decision.Following.empty()) return decision;
  std::string campaigns;
  // The question names ten campaigns at most: of twelve it shows ten and then a line of dots.
  for (size_t i = 0; i < std::min(shown, decision.Following.size()); ++i)
    campaigns +=
        "\n\t" + LastFolder(decision.Following[i].Folder) + OtherReadersIn(decision.Following[i], names.front());
  if (decision.Following.size() > shown) campaigns += "\n\t...";
  const TAct act = AskAct(session_.Ask, {.text = LocFormat("qsSUBAlsoUsedBy", names.front(), campaigns),
                                         .caption = Loc("qsDialogCaptionAttention"),
                                         .acts = {"qsSUBChangeHere", "qsSUBChangeEverywhere"}});
  // This is an empty optional, not a default decision; Change takes it as giving up and alters no
  // text.
  if (!act) return {};
  decided_.erase(names.front());
  // Not remembered, and it needn't be: Change makes the text the campaign's own, ForEverybody then
  // hides it, and later edits find no shared text changed.
  if (act == "qsSUBChangeHere") return TDecision{.OnlyHere = true};
  // An answer about several texts at once isn't remembered, since each later lookup is for a
  // single name.
  if (names.size() == 1) decided_[names.front()] = decision;
  return decision;
}

/// A colleague has given the open campaign other words since they were read: which of both hold is asked as for all its texts.
bool TConditionalContents::IsDisputed(const std::string &name) const {
  // Compares the words in the campaign's folder with those last read from the shared file. Change
  // makes a disputed text that it edits the campaign's own, so the edit doesn't reach the shared
  // file.
  if (!session_.Campaign.IsOpen()) return false;
  const TReferences texts = KeptTexts(session_.Campaign.Folder);
  const TReference *kept = texts.GetReferenceWithName(name), *read = stored_.GetReferenceWithName(name);
  return kept && read && !HasSameWords(*kept, *read);
}

// Returns false only if the person gives up. The edit is first tried on a copy to learn which
// shared texts it alters, and after the question it runs again on the newest state. It must
// therefore be repeatable, look up texts by name in its argument, and cope with their absence.
bool TConditionalContents::Change(const std::function<void(TReferences &)> &edit, Others others) {
  ReadOthers(); // the file is written whole
  const auto edited = [&] {
    TReferences references = References();
    edit(references);
    return references;
  };
  // Texts of all campaigns that have other words afterwards, or none.
  const auto changedTexts = [this](const TReferences &changed) {
    std::vector<std::string> names;
    // Goes through the stored texts, so a new one raises no question, while a deleted one counts
    // as changed.
    for (const TReference &stored : stored_.Items) {
      const TReference *now = changed.GetReferenceWithName(stored.Name);
      if (!now || !HasSameWords(*now, stored)) names.push_back(stored.Name);
    }
    return names;
  };
  const std::vector<std::string> names = changedTexts(ForEverybody(edited()));
  std::optional<TDecision> decision = Decide(names, others);
  if (!decision) return false;

  // Taken only after the question, so that colleagues aren't held up while the person thinks.
  // AddForSome calls Change while it holds a lock on the same folder, so the lock has to allow
  // this.
  const TFolderLock lock(session_.Folders.Sub);
  // Somebody may have written while the question was open. This renews References and stored_,
  // which is why the edit is repeated below rather than its first result used.
  ReadOthers();
  const std::string file = session_.Folders.Sub + ReferencesFile;
  TReferences changed = edited();
  for (const std::string &name : names)
    if (TReference *text = changed.GetReferenceWithName(name); text && (decision->OnlyHere || IsDisputed(name)))
      text->Own = true;
  // Compared before References is replaced. Own texts are saved with the campaign, so a change in
  // them leaves it unsaved, whereas shared ones are written right here.
  const bool isOfCampaign = OwnTexts(changed) != OwnTexts(References());
  TakeForeignRules(changed);
  TReferences stored = ForEverybody(changed);
  if (stored.Items != stored_.Items || !FileExists(file)) {
    // The folders come before the file, and stored_ still has the former words that GiveWords has
    // to preserve. If that throws for a message still to be sent, the shared file stays as it was.
    WriteIntoFolders([&] {
      GiveWords(*decision, names, stored);
      for (const std::string &name : names)
        if (const TReference *text = changed.GetReferenceWithName(name)) GiveReaders(*decision, *text, stored);
    });
    SaveReferenceContentIntoFile(stored, file);
    stamp_ = TFileStamp::Of(file);
    stored_.Items = std::move(stored.Items);
    // Replaces the answer with what remains to be done at the next edit. Given goes along because
    // GiveReaders needs to know which readers it handed out last.
    if (others == Others::Ask && names.size() == 1)
      decided_[names.front()] = {.IsForOpen = true, // the others keep theirs by now
                                 .Following = decision->Following,
                                 .Given = decision->Given};
  }
  for (const TReference &all : stored_.Items) // one that the campaign's own words have hidden
    if (!changed.GetReferenceWithName(all.Name)) changed.Items.push_back(all);
  session_.Campaign.References = std::move(changed);
  if (isOfCampaign) session_.Campaign.SetDirty(true);
  TellChange();
  return true;
}

/// What it writes into that of the open campaign is no news from others.
void TConditionalContents::WriteIntoFolders(const std::function<void()> &write) {
  TCampaign &campaign = session_.Campaign;
  // If others had already touched the folder, Seen stays as it is, so that their changes are still
  // noticed; renewing it would hide them behind these writes.
  const bool isKnown = campaign.IsOpen() && !campaign.Seen.AreTouched(campaign.Folder);
  write();
  if (isKnown) campaign.Seen = TSeenFiles::In(campaign.Folder);
}

/// In each campaign other people may read it.
void TConditionalContents::FollowNewName(const TNewName &renamed) {
  WriteIntoFolders([&] {
    GiveNewName(renamed, session_.Folders.Sub, LastRulesFile);
    for (const std::string &letters : {session_.Folders.Campaigns, GetMyTemplatesFolder()})
      GiveNewNameToAll(renamed, letters);
  });
}

/// First of all: whoever reads the new texts looks at what his campaign keeps.
void TConditionalContents::GiveWords(const TDecision &decision, const std::vector<std::string> &names,
                                     const TReferences &stored) const {
  std::vector<const TReference *> changed;
  // A deleted text isn't found in stored and so has no new words to hand on.
  for (const std::string &name : names)
    if (const TReference *text = stored.GetReferenceWithName(name)) changed.push_back(text);
  for (const TTextUser &user : decision.Keeping) {
    // A folder with this file already has its own copy of the texts and doesn't depend on the
    // shared ones.
    if (FileExists(user.Folder + CampaignFile::TextsForSome)) continue;
    try {
      KeepPresentTexts(user.Folder, stored_);
    } catch (const EFileError &) {
      // For a message that isn't waiting to be sent, a folder that can't be written doesn't stop
      // the edit.
      if (user.IsToBeSent) throw; // it would leave with other words
    }
  }
  for (const TTextUser &user : decision.Following) ReplaceKeptTexts(user.Folder, changed, stored_);
  if (decision.IsForOpen && session_.Campaign.IsOpen()) ReplaceKeptTexts(session_.Campaign.Folder, changed, stored_);
}

/// New words for other people must not reach those who read the text there. The open campaign has them at once as well: who
/// leaves it without a save keeps the words, too.
void TConditionalContents::GiveReaders(TDecision &decision, const TReference &text, const TReferences &all) const {
  // Nothing is handed on for a text of the campaign's own, for one without readers, or when no
  // other campaign follows.
  if (!session_.Campaign.IsOpen() || text.Own || decision.Following.empty() || !HasReaders(text)) return;
  for (const TTextUser &user : decision.Following) ReplaceReaders(user.Folder, text, decision.Given, all);
  ReplaceReaders(session_.Campaign.Folder, text, {}, all);
  // Kept for the next call, which passes it to ReplaceReaders as the readers given before.
  decision.Given = text;
}

void TConditionalContents::EndEditing(const std::string &reference) {
  // From now on a change of words asks again, since Decide passes over such an answer. ChangeRules
  // still uses it, so changes of readers go on reaching the campaigns that follow.
  if (const auto decided = decided_.find(reference); decided != decided_.end()) decided->second.IsForReaders = true;
}

void TConditionalContents::TellChange() {
  emit Changed();
  emit session_.Campaign.ContentChanged(0); // what is sent is another message now
}

// Rules aren't in the shared file, so this neither asks nor writes that file. The edit works on a
// copy, and the campaign is marked as unsaved. If the person has chosen campaigns to follow this
// text, they get the new readers at once. An unknown content leaves all as it is.
void TConditionalContents::ChangeRules(const std::string &reference, const std::string &content,
                                       const std::function<void(TContenu &)> &edit) {
  TReferences changed = References();
  TContenu *found = changed.GetContentWithName(reference, content);
  if (!found) return;
  edit(*found);
  if (TDecision *decision = DecidedFor(reference))
    WriteIntoFolders([&] { GiveReaders(*decision, *changed.GetReferenceWithName(reference), stored_); });
  session_.Campaign.References = std::move(changed);
  session_.Campaign.SetDirty(true);
  TellChange();
}

// Names

/// A text of the example that isn't listed gives way: nobody could tell why its name is refused.
bool TConditionalContents::IsTaken(const std::string &name) const {
  // A name that isn't taken may still belong to an unlisted example. Callers therefore delete it
  // inside their edit before they give the name to another text. Case doesn't matter.
  return std::ranges::any_of(Listed(), [&](const TReference *listed) { return EqualNoCase(listed->Name, name); });
}

std::string TConditionalContents::FreeName(const std::string &wish) const {
  std::string name = wish;
  // If Paris and Paris_2 are taken, the result is Paris_3.
  for (int number = 2; IsTaken(name); ++number) name = wish + "_" + std::to_string(number);
  return name;
}

std::string TConditionalContents::AskName(const char *caption, const char *label, const std::string &name,
                                          const char *takenKey,
                                          const std::function<bool(const std::string &)> &isTaken) {
  // What was typed stays in the field for the next attempt when a name is refused. The result is
  // empty if the person gives up, and also if nothing is left of the name once NameOf has cleaned
  // it.
  std::string typed = name;
  for (;;) {
    const TTextAnswer answer = session_.Ask.AskText({.text = Loc(label), .value = typed, .caption = Loc(caption)});
    typed = answer.value;
    const std::string wanted = NameOf(typed);
    if (!answer.confirmed || wanted.empty()) return "";
    ReadOthers(); // their names are taken
    if (!IsStorableReferenceText(wanted)) session_.Ask.Tell(Loc("qsSUBRefusedCharacter"), Picture::Stopped);
    else if (isTaken(wanted)) session_.Ask.Tell(Loc(takenKey), Picture::Stopped);
    else return wanted;
  }
}

bool TConditionalContents::MayDelete(const char *text, const char *caption) const {
  return AskAct(session_.Ask, {.text = Loc(text), .caption = Loc(caption), .acts = {"qsdestroy"}, .destroys = true})
      .has_value();
}

// References

std::string TConditionalContents::AddForSome(const TTextForSome &text) {
  // The value names both the text and its content; without one the name of the field has to do.
  const std::string value = ShortNameOf(text.Rule.Value), field = ShortNameOf(text.Rule.Field);
  const TFolderLock lock(session_.Folders.Sub); // nobody else takes the name meanwhile
  ReadOthers();
  const std::string name = FreeName(value.empty() ? field : value), content = value.empty() ? field : value;
  const std::string others = NameOf(Loc("qsSUBEverybodyElse"));
  // Every list keeps its column of addresses.
  const int email = session_.Campaign.Recipients.GetFieldByContent(ContentKind::Email);
  const std::string everybody = email < 0 ? text.Rule.Field : session_.Campaign.Recipients.getFieldCaption(email);
  const std::string words = WithOwnPictures(Storable(text.Text)), otherwise = WithOwnPictures(Storable(text.Otherwise));
  Change([&](TReferences &references) {
    references.DeleteReferenceWithName(name); // see IsTaken
    references.AddReference(name);
    references.AddContentReference(name, content, words, false);
    references.GetContentWithName(name, content)->AddRule(text.Rule);
    // Without other words the text has one content, and whoever doesn't meet its rule gets none.
    if (otherwise.empty()) return;
    // This content must stand second, as nothing behind a content for everybody is ever reached.
    // Its rule has no value to begin with, so it is meant to fit every address.
    references.AddContentReference(name, others, otherwise, false);
    references.GetContentWithName(name, others)->AddRule({.Field = everybody, .Kind = SeekKind::BeginsWith});
  });
  session_.Campaign.SetDirty(true);
  return name;
}

void TConditionalContents::ForgetForSome(const std::string &name) {
  // Unlike DeleteReferences it asks for no confirmation.
  Change([&](TReferences &references) { references.DeleteReferenceWithName(name); });
}

std::string TConditionalContents::AddReference() {
  const std::string name = AskName("qsUFSNewReference", "qsUFSLabel", "", "qsUFSReferenceAlreadyPresents",
                                   [this](const std::string &wanted) { return IsTaken(wanted); });
  if (name.empty()) return "";
  Change([&](TReferences &references) {
    references.DeleteReferenceWithName(name); // see IsTaken
    references.AddReference(name);
  });
  return name;
}

std::string TConditionalContents::RenameReference(const std::string &name) {
  const std::string newName =
      AskName("qsUFSRenameReference", "qsUFSLabel", name, "qsUFSReferenceAlreadyPresents",
              [&](const std::string &wanted) { return !EqualNoCase(wanted, name) && IsTaken(wanted); });
  // Another spelling in capitals alone counts as the same name, so nothing is renamed.
  if (newName.empty() || EqualNoCase(newName, name)) return "";
  const std::string from = "ref_" + name, to = "ref_" + newName;
  // Text that an editor still holds must reach the campaign first, or ReplaceEverywhere would miss
  // the placeholders in it.
  emit session_.Campaign.FlushEdits();
  FollowNewName({.Reference = name, .Content = "", .Name = newName});
  Change([&](TReferences &references) {
    references.DeleteReferenceWithName(newName); // see IsTaken
    references.RenameReference(name, newName);
    // Texts can contain each other's placeholders: when Offer becomes News, a content with
    // {ref_Offer} has to say {ref_News}.
    for (TReference &reference : references.Items)
      for (TContenu &content : reference.Contents) content.Text = RenameField(content.Text, from, to, true);
  });
  session_.Campaign.ReplaceEverywhere("{" + from + "}", "{" + to + "}");
  session_.Campaign.SetDirty(true);
  return newName;
}

bool TConditionalContents::DeleteReferences(const std::vector<std::string> &names) {
  if (names.empty() ||
      !MayDelete(names.size() == 1 ? "qsUFSDeleteSelectedReferenceMsg" : "qsUFSDeleteSelectedReferencesMsg",
                 "qsUFSDeleteSelectedReferenceTitle"))
    return false;
  // One edit for all names, so the shared file is written once.
  Change([&](TReferences &references) {
    for (const std::string &name : names) references.DeleteReferenceWithName(name);
  });
  session_.Campaign.SetDirty(true);
  return true;
}

// Contents

std::string TConditionalContents::AddContent(const std::string &reference) {
  if (!References().GetReferenceWithName(reference)) return "";
  const std::string name = AskName("qsSUBNewContent", "qsSUBLabelContent", "", "qsSUBContentAlreadyPresents",
                                   [&](const std::string &wanted) { return Content(reference, wanted) != nullptr; });
  if (name.empty()) return "";
  const auto add = [&](TReferences &references) {
    if (!references.AddContentReference(reference, name, "", false)) return; // somebody has deleted it
    // Behind a content for everybody nobody would ever get it.
    TReference &changed = *references.GetReferenceWithName(reference);
    const auto &contents = changed.Contents;
    const auto isForAll = [](const TContenu &content) {
      return !content.Inverted && content.Rules.size() == 1 && IsForEverybody(content.Rules[0]);
    };
    // The new content was added at the end, so the former last one is at size minus 2. With Paris,
    // Others and the new one, index 1 is for everybody, and moving up gives Paris, the new one,
    // Others.
    if (contents.size() > 1 && isForAll(contents[contents.size() - 2])) changed.MoveUpContent(name);
  };
  return Change(add, Others::Ask) ? name : "";
}

std::string TConditionalContents::RenameContent(const std::string &reference, const std::string &content) {
  if (!Content(reference, content)) return "";
  const std::string name = AskName("qsUFSRenameContent", "qsUFSLabel", content, "qsSUBContentAlreadyPresents",
                                   [&](const std::string &wanted) {
                                     // The present name isn't refused as taken, so confirming it
                                     // unchanged simply ends without a result.
                                     return !EqualNoCase(wanted, content) && Content(reference, wanted) != nullptr;
                                   });
  if (name.empty() || EqualNoCase(name, content)) return "";
  FollowNewName({.Reference = reference, .Content = content, .Name = name});
  Change([&](TReferences &references) { references.UpdateContentName(reference, content, name); });
  session_.Campaign.SetDirty(true);
  return name;
}

bool TConditionalContents::DeleteContent(const std::string &reference, const std::string &content) {
  if (!Content(reference, content) || !MayDelete("qsSUBDeleteContentMsg", "qsSUBDeleteContentTitle")) return false;
  // Looks the text up again, because the edit gets a copy that may be newer than what was checked
  // above; somebody may have deleted the text since.
  const auto erase = [&](TReferences &references) {
    if (TReference *owner = references.GetReferenceWithName(reference)) owner->DeleteContent(content);
  };
  if (!Change(erase, Others::Ask)) return false;
  session_.Campaign.SetDirty(true);
  return true;
}

bool TConditionalContents::DeleteAllContent(const std::string &reference) {
  const TReference *owner = References().GetReferenceWithName(reference);
  if (!owner || owner->Contents.empty() || !MayDelete("qsSUBDeleteAllContentMsg", "qsSUBDeleteAllContentTitle"))
    return false;
  const auto clear = [&](TReferences &references) {
    if (TReference *emptied = references.GetReferenceWithName(reference)) emptied->Contents.clear();
  };
  if (!Change(clear, Others::Ask)) return false;
  session_.Campaign.SetDirty(true);
  return true;
}

// Former is the text that the editor started from; if the campaign now has another, somebody else
// has written it. False means that the person gave up and the text is still unsaved. True also
// covers cases with nothing to save: the content is gone, already has these words, or the other
// version was preferred.
bool TConditionalContents::SaveContentText(const std::string &reference, const std::string &content,
                                           const std::string &text, const std::string &former) {
  TakeOthers();
  const TContenu *found = Content(reference, content);
  if (!found || found->Text == text) return true;
  // Seen is a copy, since found points into References, which Change replaces.
  const std::string own = WithOwnPictures(text), seen = found->Text;
  if (seen != former) {
    try {
      if (!DoesMineHold(&session_.Ask, content)) return true;
    } catch (const EAbort &) {
      return false;
    }
  }
  bool isSeen = true; // others go on writing while the person is asked
  const auto save = [&](TReferences &references) {
    const TContenu *present = references.GetContentWithName(reference, content);
    // Change may have read newer words before this runs. Say the editor started from A, and a
    // colleague writes C during the question: C isn't the A that was seen, so nothing is saved
    // here. The method then calls itself with A as the former text, finds C and asks whose version
    // holds.
    isSeen = !present || present->Text == seen;
    if (isSeen) references.SaveContentText(reference, content, own);
  };
  return Change(save, Others::Ask) && (isSeen || SaveContentText(reference, content, text, seen));
}

// The order matters to readers, as a content behind one for everybody is never reached.
void TConditionalContents::MoveContent(const std::string &reference, const std::string &content, bool up) {
  const auto move = [&](TReferences &references) {
    if (TReference *owner = references.GetReferenceWithName(reference))
      up ? owner->MoveUpContent(content) : owner->MoveDownContent(content);
  };
  Change(move, Others::Ask);
}

void TConditionalContents::InvertContent(const std::string &reference, const std::string &content) {
  if (!Content(reference, content)) return;
  const auto invert = [&](TReferences &references) {
    if (TContenu *found = references.GetContentWithName(reference, content)) found->Inverted = !found->Inverted;
  };
  // Inverting goes through Change as words do, not through ChangeRules, so the campaign has to be
  // marked as unsaved here, unless the person gave up.
  if (Change(invert, Others::Ask)) session_.Campaign.SetDirty(true);
}

// Rules

void TConditionalContents::AddRule(const std::string &reference, const std::string &content, const TRegle &rule) {
  ChangeRules(reference, content, [&](TContenu &changed) { changed.AddRule(rule); });
}

void TConditionalContents::SetRule(const std::string &reference, const std::string &content, size_t index,
                                   const TRegle &rule) {
  ChangeRules(reference, content, [&](TContenu &changed) { changed.SetRule(index, rule); });
}

void TConditionalContents::ChangeRuleJointure(const std::string &reference, const std::string &content, size_t index) {
  ChangeRules(reference, content, [&](TContenu &changed) {
    // An index beyond the rules changes nothing.
    if (index < changed.Rules.size()) changed.Rules[index].And = !changed.Rules[index].And;
  });
}

void TConditionalContents::MoveRule(const std::string &reference, const std::string &content, size_t index, bool up) {
  ChangeRules(reference, content,
              [&](TContenu &changed) { up ? changed.MoveUpRule(index) : changed.MoveDownRule(index); });
}

bool TConditionalContents::DeleteRules(const std::string &reference, const std::string &content, size_t first,
                                       size_t last) {
  if (!MayDelete(first == last ? "qsUFSDeleteSelectedRuleMsg" : "qsUFSDeleteSelectedRulesMsg",
                 "qsUFSDeleteSelectedRuleTitle"))
    return false;
  ChangeRules(reference, content, [&](TContenu &changed) {
    // Last is included and may lie beyond the end. Of five rules, 1 to 2 gives an end of 3 and
    // erases two; 3 to 9 gives an end of 5 and erases the last two. If first lies beyond the end,
    // nothing is erased.
    const size_t end = std::min(last + 1, changed.Rules.size());
    if (first < end)
      changed.Rules.erase(changed.Rules.begin() + std::ptrdiff_t(first), changed.Rules.begin() + std::ptrdiff_t(end));
  });
  return true;
}

bool TConditionalContents::DeleteAllRules(const std::string &reference, const std::string &content) {
  const TContenu *found = Content(reference, content);
  if (!found || !MayDelete(found->Rules.size() == 1 ? "qsUFSDeleteAllRuleMsg" : "qsUFSDeleteAllRulesMsg",
                           "qsUFSDeleteAllRulesTitle"))
    return false;
  ChangeRules(reference, content, [](TContenu &changed) { changed.Rules.clear(); });
  return true;
}

bool TConditionalContents::SaveRules(const std::string &reference, const std::string &content) {
  const TContenu *found = Content(reference, content);
  if (!found) return false;
  const auto file = session_.Ask.AskFile(
      {.kinds = "rul", .start = session_.Campaign.Folder, .save = true, .caption = Loc("qsSUBSaveRuleFile")});
  if (file) SaveContentRuleInFile(*found, *file);
  // False if the content is missing or no file was chosen.
  return file.has_value();
}

bool TConditionalContents::OpenRules(const std::string &reference, const std::string &content) {
  if (!Content(reference, content)) return false;
  const auto file =
      session_.Ask.AskFile({.kinds = "rul", .start = session_.Campaign.Folder, .caption = Loc("qsSUBOpenRuleFile")});
  if (!file) return false;
  // The file is read into the copy that ChangeRules makes, so an exception while reading would
  // leave the campaign's rules untouched.
  ChangeRules(reference, content, [&](TContenu &changed) { LoadContentRuleFromFile(changed, *file); });
  return true;
}

// Recipients

std::vector<std::string> TConditionalContents::GetListOfRecipientField() const {
  const TDataList &list = session_.Campaign.Recipients;
  std::vector<std::string> captions;
  for (const int column : PlaceholderColumns(list)) captions.push_back(list.getFieldCaption(column));
  return captions;
}

std::string TConditionalContents::LikelyField() const {
  const TDataList &list = session_.Campaign.Recipients;
  const int city = list.GetFieldByContent(ContentKind::City);
  // Empty if the list has no column of cities.
  return city < 0 ? "" : list.getFieldCaption(city);
}

std::vector<std::string> TConditionalContents::KnownValues(const std::string &field) const {
  const TDataList &list = session_.Campaign.Recipients;
  const std::vector<std::string> captions = session_.Campaign.Captions();
  // The position among the captions serves as the column number below, so Captions must follow the
  // order of the columns.
  const auto column =
      std::ranges::find_if(captions, [&](const std::string &caption) { return EqualNoCase(caption, field); });
  if (column == captions.end()) return {};
  std::unordered_map<std::string, int> counts;
  int read = 0;
  for (const TRow row : list.Rows()) {
    // Counts empty values too, so the limit is on rows, not on values found.
    if (++read > MostRowsRead) break;
    if (const std::string_view value = TrimView(row.GetField(int(column - captions.begin()))); !value.empty())
      ++counts[std::string(value)];
  }
  std::vector<std::pair<int, std::string>> sorted;
  // Negative counts let an ascending sort put the most frequent value first and order equal ones
  // by name: Paris three times, Lyon once and Bonn once give Paris, Bonn, Lyon.
  for (const auto &[value, count] : counts) sorted.emplace_back(-count, value);
  std::ranges::sort(sorted);
  std::vector<std::string> values;
  for (const auto &[count, value] : sorted)
    if (values.size() < MostValues) values.push_back(value);
  return values;
}
