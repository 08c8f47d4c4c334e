/*
 * Finds a free name for a new campaign or archive and turns the person's answer into a path;
 * nothing is created here. The proposal starts from a base name or a translated default text and
 * counts upwards until neither a campaign nor an archive has it. The question then repeats until a
 * usable name comes, or the person gives up where that is allowed. Typed names go through the same
 * fitting and the same test of being taken.
 */
#include "workspace/CampaignNames.h"
#include "base/Disks.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Acts.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>

namespace {

bool IsTaken(const std::string &name, const TFolders &folders) {
  const auto exists = [](const std::string &path) {
    const std::string found = FindWhateverCase(path);
    // A plain file of that name blocks it as much as a folder does.
    return FileExists(found) || DirectoryExists(found);
  };
  return exists(folders.Campaigns + name) || exists(folders.Archives + name + ".tvz");
}

std::string WithNumber(const std::string &name, int number) { return name + " (" + std::to_string(number) + ")"; }

/// "Spring (3)" becomes "Spring", and the next number is 4.
void TakeNumber(std::string &base, int &number, const std::string &openCampaign) {
  const size_t open = base.rfind('(');
  if (!base.ends_with(')') || open == base.npos) return;
  const std::string_view digits = TrimView(std::string_view(base).substr(open + 1, base.size() - open - 2));
  int read = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), read);
  // Only a whole number from 0 to 999999 counts: "(3a)" stops before the end, "(-3)" is negative,
  // and "()" or a number too long for an int gives an error.
  if (error == std::errc() && end == digits.data() + digits.size() && read >= 0 && read < 1'000'000) {
    base = Trim(base.substr(0, open));
    number = read + 1;
  } else {
    base = LastFolder(openCampaign);
  }
}

/// Folder names end at 255 bytes, and a number or an extension may follow.
std::string Shortened(std::string name) {
  constexpr size_t longest = 200;
  if (name.size() <= longest) return name;
  // Byte 200 is the first to go. If a two-byte character fills bytes 199 and 200, the cut moves
  // back to 199 and drops it whole.
  size_t end = longest;
  while (end > 0 && (static_cast<unsigned char>(name[end]) & 0xC0) == 0x80) --end; // not within a character
  return Trim(name.substr(0, end));
}

} // namespace

std::string ProposeCampaignName(const TNameRequest &request, const TFolders &folders) {
  std::string base = !request.ArchiveName.empty()  ? request.ArchiveName
                     : !request.SourceName.empty() ? request.SourceName
                                                   : LastFolder(request.OpenCampaign);
  int first = 1;
  if (request.Numbered) TakeNumber(base, first, request.OpenCampaign);
  // Cut only after the number was read, or a long name would lose its "(3)" and the count would
  // begin at 1 again.
  base = Shortened(base);
  const auto proposal = [&](int number) {
    if (request.ImportFirstGeneration) return LocFormat("qsImportDefaultName", number);
    if (!request.Numbered && EqualNoCase(request.HandOverMode, "-QM"))
      return LocFormat("qsQuillametDefaultName", number);
    if (!request.Numbered && EqualNoCase(request.HandOverMode, "-QN")) {
      const TFormatValue value(number);
      return Loc("qsCampaign") + " " + Shortened(request.HandedList) + FormatText(" %.4d", &value, 1);
    }
    if (!request.Numbered) return LocFormat("qsProjectDefaultName", number);
    // A source "Spring (3)" gives base "Spring" and first 4. If neither "Spring (3)" nor "Spring"
    // is taken, plain "Spring" is proposed, otherwise "Spring (4)". Later rounds always carry a
    // number.
    const bool isFree =
        number == first && !request.SourceName.empty() && !IsTaken(WithNumber(base, number - 1), folders);
    return isFree && !IsTaken(base, folders) ? base : WithNumber(base, number);
  };
  // The name is tested as it will be written. Each default text has to contain the number, since a
  // taken name that stayed the same would never end this loop.
  for (int number = first;; ++number)
    if (std::string name = AsFolderName(proposal(number)); !IsTaken(name, folders)) return name;
}

bool AreCampaignsThere(const TFolders &folders, TAsk &ask) {
  if (DirectoryExists(folders.Campaigns) && !IsDiskAway(folders.Campaigns)) return true;
  ask.Tell(LocFormat("qsFolderDiskAway", Loc("qsOfCampaigns"), folders.Campaigns), Picture::Stopped);
  return false;
}

std::string SelectCampaignFolder(const TNameRequest &request, const TFolders &folders, TAsk &ask) {
  // Comes first, because with the folder away no campaign would be found there and its names would
  // seem free.
  if (!AreCampaignsThere(folders, ask)) return "";
  if (request.ImportFirstGeneration && !request.MustName) {
    const auto choice =
        ask.AskChoice({.text = Loc("qsImportTovarelle1Msg"),
                       .choices = {Loc("qsImportTovarelle1NewCampaign"), Loc("qsImportTovarelle1SameCampaign")},
                       .caption = Loc("qsImportTovarelle1Title"),
                       .picture = Picture::Question});
    if (!choice) return "";
    // The index follows the order of the choices above. The open campaign's folder is returned as
    // it is, with no name asked.
    if (*choice == 1) return request.OpenCampaign;
  }
  const bool archive = !request.ArchiveName.empty();
  const std::string proposal = ProposeCampaignName(request, folders);
  std::string value = proposal;
  for (;;) {
    const TTextAnswer answer = ask.AskText({.text = Loc(archive ? "qsNewArchiveNameWhat" : request.TextKey),
                                            .value = value,
                                            .caption = Loc(archive ? "qsNewArchiveName" : "qsNewProjectName"),
                                            .picture = Picture::Question,
                                            .mustAnswer = request.MustName,
                                            .buttonCaptions = "OkBut=" + request.OkKey});
    if (!answer.confirmed && !request.MustName) return "";
    // Where a name is a must, closing the question accepts the proposal. It is tested again below,
    // as it may have been taken meanwhile.
    const std::string name = answer.confirmed ? Shortened(AsFolderName(answer.value)) : proposal;
    if (name.empty()) continue;
    // Keeps what was typed, not the fitted name, so that the next question shows the person's own
    // words.
    value = answer.confirmed ? answer.value : proposal;
    if (!IsTaken(name, folders)) {
      if (answer.confirmed && name != Trim(answer.value)) ask.Tell(LocFormat("qsNameFitted", name));
      // An archive's path also ends in a slash here, without ".tvz".
      return (request.ArchiveName.empty() ? folders.Campaigns : folders.Archives) + name + "/";
    }

    if (request.MustName || !request.HandOverMode.empty()) {
      ask.Ask({.text = Loc("qsFolderExistsQuillamet"),
               .caption = Loc("qsDialogCaptionAttention"),
               .picture = Picture::Stopped});
      continue;
    }
    // Choosing another name asks again; anything else gives up, and only this way out says the
    // text of CanceledKey.
    if (AskAct(ask, {.text = Loc("qsFolderExists"),
                     .caption = Loc("qsDialogCaptionAttention"),
                     .picture = Picture::Stopped,
                     .acts = {"qsChooseOtherName"}}))
      continue;
    if (!request.CanceledKey.empty()) ask.Tell(Loc(request.CanceledKey));
    return "";
  }
}
