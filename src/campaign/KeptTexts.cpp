/*
 * Reads the texts for some recipients that a campaign keeps, compares them with those already
 * known, and prepares them for storing together with their pictures. ChangeShownFiles does the
 * walk through the pictures for nearly all of it: its callback gives a new address, or none to
 * leave the old one. Pictures are copied into the campaign before the content that names them is
 * returned.
 */
#include "campaign/KeptTexts.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "message/ByName.h"
#include "message/HtmlReferences.h"
#include "message/ReferenceFiles.h"
#include "shared/OwnFiles.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <functional>

namespace {

/// `change` gets the path of each file that the text shows, and gives its new address; none when it stays.
std::string ChangeShownFiles(const std::string &text,
                             const std::function<std::optional<std::string>(const std::string &path)> &change) {
  if (text.find('<') == std::string::npos) return text;
  return ChangeAddressesOf(text, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    // A link only leads somewhere and shows nothing, so its address stays. So does one that
    // PathOfReference finds no file for.
    const auto path = IsLink(place) ? std::nullopt : PathOfReference(address);
    return path ? change(*path) : std::nullopt;
  });
}

/// As people read it, whatever file it was read from.
std::string WordsOf(const TContenu &content) {
  std::string words = ChangeShownFiles(content.Text, [](const std::string &path) {
    const auto picture = ReadFileIfExists(FindWhateverCase(path));
    // The picture's content stands in for its address, so the same picture in two folders counts
    // as equal. One that can't be found is compared by its file name. Such hashes hold only within
    // one run of the program and are not for storing.
    return picture ? std::to_string(std::hash<std::string>()(*picture)) : FileNameOf(path);
  });
  std::erase(words, '\r');
  return Trim(words);
}

} // namespace

bool HasSameWords(const TReference &one, const TReference &other) {
  // Number and order of the contents have to agree as well. The plain comparison of texts comes
  // before WordsOf, which reads pictures from the disk.
  return std::ranges::equal(one.Contents, other.Contents, [](const TContenu &content, const TContenu &same) {
    return EqualNoCase(content.Name, same.Name) && content.Inverted == same.Inverted &&
           (content.Text == same.Text || WordsOf(content) == WordsOf(same));
  });
}

std::vector<TReference> OwnTexts(const TReferences &references) {
  std::vector<TReference> own;
  std::ranges::copy_if(references.Items, std::back_inserter(own), &TReference::Own);
  return own;
}

TReferences KeptTexts(const std::string &campaignFolder) {
  const std::string pictures = campaignFolder + CampaignFolder::TextsForSome + CampaignFolder::Included;
  TReferences kept;
  LoadReferenceContentFromFile(kept, campaignFolder + CampaignFile::TextsForSome);
  // No person writes more. A stranger's campaign may have any number, which are looked up by name again and again.
  constexpr size_t most = 2000, longestName = 250;
  // The limits come before the addresses are changed, so that the loops below have no more than
  // 2000 texts with 2000 contents each.
  std::erase_if(kept.Items, [](const TReference &text) { return text.Name.size() > longestName; });
  if (kept.Items.size() > most) kept.Items.resize(most);
  for (TReference &text : kept.Items)
    if (text.Contents.size() > most) text.Contents.resize(most);
  for (TReference &text : kept.Items)
    for (TContenu &content : text.Contents)
      content.Text =
          ChangeShownFiles(content.Text, [&](const std::string &path) { return FileUrl(pictures + FileNameOf(path)); });
  return kept;
}

void TakeKeptTexts(TReferences &references, const std::string &campaignFolder) {
  TByName byName(references.Items);
  for (TReference &text : KeptTexts(campaignFolder).Items) {
    TReference *known = byName.Find(text.Name);
    // A text with the same words leaves the known one as it is, and it isn't marked as the
    // campaign's own.
    if (known && HasSameWords(*known, text)) continue;
    text.Own = true;
    if (known) *known = std::move(text);
    else byName.Add(std::move(text));
  }
}

void BringPictures(TReference &text, const std::string &campaignFolder) {
  const std::string place = campaignFolder + CampaignFolder::TextsForSome;
  // Only a picture that lies directly in a folder named as those of a message is copied. For
  // others the address stays as it is.
  const auto keep = [&](const std::string &path) -> std::optional<std::string> {
    const std::string found = FindWhateverCase(path), folder = FolderOf(found);
    const bool isOfMessage = folder.ends_with(CampaignFolder::Included) || folder.ends_with(CampaignFolder::Cache);
    const std::string file = isOfMessage ? FileInside(folder, found) : "";
    if (file.empty()) return {}; // stops the message
    // Made only when there is a picture to copy, so a text without any leaves no empty folder
    // behind.
    MakeFolderIn(campaignFolder, CampaignFolder::TextsForSome);
    return FileUrl(CopyFile2Campaign(place, CampaignPart::Included, file));
  };
  for (TContenu &content : text.Contents) content.Text = ChangeShownFiles(content.Text, keep);
}

void FindPictures(TReferences &references, const std::string &folder) {
  const auto find = [&](const std::string &path) -> std::optional<std::string> {
    const std::string here = folder + FileNameOf(path);
    // An address changes only if its own file is gone and one of that name lies in `folder`. While
    // the old file exists, it stays.
    const bool isOfOther = FolderOf(path).ends_with(CampaignFolder::Included) && !FileExists(path) && FileExists(here);
    return isOfOther ? std::optional(FileUrl(here)) : std::nullopt;
  };
  for (TReference &text : references.Items)
    for (TContenu &content : text.Contents) content.Text = ChangeShownFiles(content.Text, find);
}

std::vector<std::string> ShownFiles(const TReference &text) {
  std::vector<std::string> files;
  for (const TContenu &content : text.Contents)
    ChangeShownFiles(content.Text, [&](const std::string &path) -> std::optional<std::string> {
      files.push_back(path);
      return {};
    });
  return files;
}

void MovePictures(TReference &text, const std::string &formerFolder, const std::string &campaignFolder) {
  // If the former folder still exists, its pictures are copied and get their new addresses here.
  // If it was renamed, they have moved along, and the loop below only exchanges the beginning of
  // the path: "/a/Old/Included/x.png" becomes "/a/New/Included/x.png". Both folders have to end
  // with "/", or "/a/Old" would also fit "/a/Old2/".
  if (DirectoryExists(formerFolder)) BringPictures(text, campaignFolder); // the new one may have others of these names
  for (TContenu &content : text.Contents)
    content.Text = ChangeShownFiles(content.Text, [&](const std::string &path) -> std::optional<std::string> {
      if (!path.starts_with(formerFolder)) return {};
      return FileUrl(campaignFolder + path.substr(formerFolder.size()));
    });
}

std::string KeepTexts(const std::vector<const TReference *> &texts, const std::string &campaignFolder) {
  TReferences kept;
  for (const TReference *text : texts) {
    // Works on a copy, as BringPictures changes addresses and the caller's text must keep its own.
    kept.Items.push_back(*text);
    BringPictures(kept.Items.back(), campaignFolder);
  }
  // Without any texts the result is empty, not the content of a file with none in it.
  return kept.Items.empty() ? "" : ReferencesFileContent(kept);
}
