/*
 * Tells which campaigns show a shared text, and gives a campaign folder its own copy of the words
 * or of those who read them. A campaign with a file of kept texts is judged by that file; one
 * without it by the names found in its message and preferences. UsersOfTexts finds the campaigns,
 * then KeepPresentTexts freezes their words or ReplaceKeptTexts and ReplaceReaders pass on the new
 * ones. The functions that rewrite the kept texts or the rules hold a TFolderLock on the folder
 * while they do so.
 */
#include "contents/TextUsers.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/CampaignPreferences.h"
#include "campaign/KeptTexts.h"
#include "campaign/LateFiles.h"
#include "message/HtmlCharacters.h"
#include "message/MergeFields.h"
#include "message/ReferenceFiles.h"
#include "message/TextOfHtml.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/EachAtOnce.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr size_t ThreadsOfShare = 16; // each waits for the server: they wait together

/// All files of a campaign in which a text may be named, whatever their charset.
std::vector<const TReference *> TextsNamedIn(const std::string &folder, const TReferences &all) {
  // The line feed after each file keeps a name at the end of one from running into the start of
  // the next. A file that isn't there counts as empty.
  std::string written;
  for (const char *file : {CampaignFile::Html, CampaignFile::Text, CampaignFile::Header, CampaignFile::Preferences})
    written += DecodeMixed(ReadFileIfExists(FindWhateverCase(folder + file)).value_or("")) + "\n";
  // A cheap test before the search: most of the work is spared when no "ref_" occurs, in whatever
  // case or written with entities. The decoded form serves this test alone, the search gets the
  // text as it was written.
  if (PosFromNoCase("ref_", DecodeEntities(written)) == std::string::npos) return {};
  return ReferencesIn({WithWholeFields(written)}, all);
}

} // namespace

// Both have to hold: nothing is noted under StartSendCmp, and the campaign isn't the sample.
bool IsToBeSent(const std::string &campaignFolder) {
  const TIni settings = TIni::FromFile(FindWhateverCase(campaignFolder + CampaignFile::Preferences));
  return settings.ReadString("Others", "StartSendCmp").empty() &&
         settings.ReadString("Others", "CampaignID") != TCampaignPreferences::SampleId;
}

std::vector<TTextUser> UsersOfTexts(const std::vector<std::string> &names, const TReferences &all,
                                    const std::string &campaignsFolder, const std::string &excluded) {
  // Names are compared without regard to case, as a message may write them differently.
  const auto isMeant = [&](const TReference &text) {
    return std::ranges::any_of(names, [&](const std::string &name) { return EqualNoCase(name, text.Name); });
  };
  std::vector<TTextUser> users;
  // The path ends with a slash, so `excluded` has to be written in the same way, with
  // `campaignsFolder` in front, or it isn't left out.
  for (const TSubFolder &folder : GetFolders(campaignsFolder))
    if (const std::string path = campaignsFolder + folder.name + "/"; !folder.name.starts_with('.') && path != excluded)
      users.push_back({.Folder = path});
  // Not vector<bool>: that packs eight flags into one byte, and threads that write neighbours
  // would disturb each other. Each task writes just its own uses[i] and users[i], and neither
  // vector grows meanwhile.
  std::vector<char> uses(users.size());
  EachAtOnce(users.size(), ThreadsOfShare, [&](size_t i) {
    TTextUser &user = users[i];
    try {
      if (FileExists(user.Folder + CampaignFile::TextsForSome)) {
        // Kept words count when they are still those of `all`. With "Hello" in `all`, a campaign
        // that keeps "Hello" is a user, one that keeps "Hi" isn't. One match is enough.
        for (const TReference &kept : KeptTexts(user.Folder).Items)
          if (const TReference *text = isMeant(kept) ? all.GetReferenceWithName(kept.Name) : nullptr)
            uses[i] |= HasSameWords(kept, *text);
      } else {
        // Without kept texts the campaign shows the words of `all`, so naming the text makes it a
        // user.
        uses[i] = std::ranges::any_of(TextsNamedIn(user.Folder, all), [&](const auto *text) { return isMeant(*text); });
      }
      if (uses[i]) user.IsToBeSent = IsToBeSent(user.Folder);
    } catch (const EFileError &) {
      // Nobody can open it either.
    }
  });
  // `at` walks along with the users and is captured by reference, so that copies of the predicate
  // share it: with uses {1, 0, 1} the second user goes.
  size_t at = 0;
  std::erase_if(users, [&](const TTextUser &) { return !uses[at++]; });
  return users;
}

// Writes the file anew with the texts that the message names now, in the words of `all`; what was
// kept before isn't merged. When KeepTexts returns nothing, a file from before stays as it is.
void KeepPresentTexts(const std::string &campaignFolder, const TReferences &all) {
  const TFolderLock lock(campaignFolder);
  const std::string kept = KeepTexts(TextsNamedIn(campaignFolder, all), campaignFolder);
  if (kept.empty()) return;
  MakeFolderIn(campaignFolder, CampaignFolder::TextsForSome);
  WriteFile(campaignFolder + CampaignFile::TextsForSome, kept);
}

// The file is the sign that the words are kept already, so a second call changes nothing.
void KeepTextsOfOld(const std::string &campaignFolder, const std::string &textsFolder) {
  if (FileExists(campaignFolder + CampaignFile::TextsForSome)) return;
  TReferences all;
  LoadReferenceContentFromFile(all, textsFolder + ReferencesFile);
  KeepPresentTexts(campaignFolder, all);
}

bool AreTextsGiven(const std::string &campaignFolder) {
  return TIni::FromFile(campaignFolder + CampaignFile::Preferences).ReadBool("Others", "TextsGiven");
}

// Asks once for a campaign: TextsGiven is erased at the end, and without it the function returns
// at once. When the person gives up, the flag stays and the next call asks again.
bool AskAboutMissingTexts(TAsk &ask, const std::string &campaignFolder, const std::string &name,
                          const TReferences &here) {
  const std::string file = campaignFolder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(file);
  if (!settings.ReadBool("Others", "TextsGiven")) return true;
  // `brought` holds just what came with the campaign, `all` the texts from here overlaid with
  // those. A text that the message names and `brought` lacks would therefore show words from here.
  const TReferences brought = KeptTexts(campaignFolder);
  TReferences all = here;
  TakeKeptTexts(all, campaignFolder);
  std::vector<std::string> missing;
  std::string list;
  for (const TReference *text : TextsNamedIn(campaignFolder, all)) {
    if (brought.GetReferenceWithName(text->Name)) continue;
    missing.push_back(text->Name);
    std::string words;
    // The contents of a text stand in one line, parted by slashes: "Dear Ann" and "Hello" give "
    // Dear Ann / Hello".
    for (const TContenu &content : text->Contents)
      words += (words.empty() ? " " : " / ") + ShownName(Trim(TextOfContent(content.Text)));
    list += "|\t" + ShownName(text->Name) + ":" + words;
  }
  if (!missing.empty()) {
    const TAct act = AskAct(ask, {.text = LocFormat("qsMissingTexts", name, list),
                                  .caption = Loc("qsDialogCaptionAttention"),
                                  .acts = {"qsMissingTextsTake", "qsMissingTextsLeave"},
                                  .enterLeaves = true});
    if (!act) return false;
    // The text itself stays in `all` without contents, so that its name is still found and it is
    // kept as an empty one.
    if (act == "qsMissingTextsLeave")
      for (const std::string &text : missing) all.GetReferenceWithName(text)->Contents.clear();
    // This gets `all`, not `here`: the file is written anew, and the words that the campaign
    // brought would be lost otherwise.
    KeepPresentTexts(campaignFolder, all);
  }
  // Erased after the texts are kept: if writing them throws, the question comes again.
  settings.EraseKey("Others", "TextsGiven");
  settings.SaveTo(file);
  return true;
}

void ReplaceKeptTexts(const std::string &campaignFolder, const std::vector<const TReference *> &texts,
                      const TReferences &former) {
  if (!FileExists(campaignFolder + CampaignFile::TextsForSome)) return;
  const TFolderLock lock(campaignFolder);
  TReferences kept = KeptTexts(campaignFolder);
  bool isChanged = false;
  for (const TReference *text : texts) {
    TReference *old = kept.GetReferenceWithName(text->Name);
    const TReference *before = former.GetReferenceWithName(text->Name);
    // Texts that the campaign doesn't keep, that are new, or that it keeps in other words than
    // `former` are passed over. If "Hello" becomes "Good day", a kept "Hello" follows and a kept
    // "Hi" stays.
    if (!old || !before || !HasSameWords(*old, *before)) continue;
    *old = *text;
    isChanged = true;
  }
  if (!isChanged) return;
  // The file is replaced as a whole, so the unchanged texts go into it too. The pointers lead into
  // kept.Items, which mustn't change before KeepTexts has run.
  std::vector<const TReference *> all;
  for (const TReference &text : kept.Items) all.push_back(&text);
  TFileSet files(campaignFolder);
  files.Put(CampaignFile::TextsForSome, KeepTexts(all, campaignFolder));
  NoteChangedFiles(files, campaignFolder);
  files.Commit();
}

void GiveNewName(const TNewName &renamed, const std::string &folder, const char *rulesFile) {
  const std::string file = FindWhateverCase(folder + rulesFile);
  // Runs twice: first without the lock, so that folders the name doesn't concern are never locked,
  // then on bytes read afresh under it, since the file may have changed in between.
  const auto renew = [&](const std::string &bytes) { return RulesWithNewName(bytes, renamed, KeptTexts(folder)); };
  try {
    const auto seen = ReadFileIfExists(file);
    if (!seen || renew(*seen) == *seen) return;
    const TFolderLock lock(folder);
    WriteFile(file, renew(ReadFile(file)));
  } catch (const EFileError &) {
    // Nobody can change it either.
  }
}

// GiveNewName catches EFileError itself, so a folder that can't be opened doesn't keep the others
// from their new name.
void GiveNewNameToAll(const TNewName &renamed, const std::string &campaignsFolder) {
  const std::vector<TSubFolder> folders = GetFolders(campaignsFolder);
  EachAtOnce(folders.size(), ThreadsOfShare,
             [&](size_t i) { GiveNewName(renamed, campaignsFolder + folders[i].name + "/", CampaignFile::Rules); });
}

bool HasReaders(const TReference &text) {
  return std::ranges::any_of(text.Contents, [](const TContenu &content) { return !content.Rules.empty(); });
}

// Goes by position: the same rules in another order, or one content more, make the readers differ.
// The names of the contents aren't compared.
bool HasSameReaders(const TReference &one, const TReference &other) {
  const auto isSame = [](const TRegle &rule, const TRegle &same) {
    return rule.And == same.And && rule.Kind == same.Kind && rule.Value == same.Value;
  };
  return std::ranges::equal(one.Contents, other.Contents, [&](const TContenu &content, const TContenu &same) {
    return std::ranges::equal(content.Rules, same.Rules, isSame);
  });
}

// Works on a copy of the items, so `all` stays as it is. The rules come last, to be applied to the
// texts as this campaign has them.
TReferences TextsIn(const std::string &campaignFolder, const TReferences &all) {
  TReferences texts{all.Items};
  TakeKeptTexts(texts, campaignFolder);
  LoadRuleFromFile(texts, campaignFolder + CampaignFile::Rules);
  return texts;
}

void ReplaceReaders(const std::string &campaignFolder, const TReference &text, const TReference &former,
                    const TReferences &all) {
  const std::string file = campaignFolder + CampaignFile::Rules;
  const TFolderLock lock(campaignFolder);
  TReferences texts = TextsIn(campaignFolder, all);
  TReference *known = texts.GetReferenceWithName(text.Name);
  if (!known || known->Own || HasSameReaders(*known, text) || IsRulesFileOfOtherVersion(file)) return;
  // If `former` had readers and the campaign has others, it chose them itself and keeps them. A
  // `former` without readers sets no such bar.
  if (HasReaders(former) && !HasSameReaders(*known, former)) return;
  // Contents are matched by name; one that `text` doesn't have keeps its rules.
  for (TContenu &content : known->Contents)
    if (const TContenu *same = text.GetContentWithName(content.Name)) content.Rules = same->Rules;
  SaveRuleIntoFile(texts, file);
}
